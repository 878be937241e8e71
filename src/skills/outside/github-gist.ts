/*
 * Asks the GitHub API for one gist and turns its listed files into the package of a skill. Each
 * file comes from the answer itself or, when it was cut there, from a second request. After that
 * at most one page is renamed, so that a gist without a SKILL.md can still have one, and the newly
 * built result is marked as pinned only if the answer names a revision.
 */
import { asList, asRecord, asText } from "../../agents/runtimes/loosely.ts";
import {
  type FetchedSkillFiles,
  isOk,
  MAX_RAW_MD_FETCH_BYTES,
  noAudit,
  type SkillSourceDeps,
  UNTOLD,
} from "./fetched-skill.ts";
import { guardedFetch } from "./guarded-fetch.ts";
import type { PackageFiles } from "./package-files.ts";
import { SkillSourceError } from "./skill-source-error.ts";
import { HOSTS, pageAt } from "./source-hosts.ts";

const notFound = (message: string) => new SkillSourceError("not_found", message);

/** Takes a gist for a skill. Its first page of Markdown stands in for a missing SKILL.md. */
export async function fetchGithubGist(
  {
    gistId,
    owner,
    ignoredShellTail,
  }: { gistId: string; owner?: string; ignoredShellTail?: boolean },
  deps: SkillSourceDeps,
  signal?: AbortSignal,
): Promise<FetchedSkillFiles> {
  const address = pageAt(HOSTS.githubApi, "gists", gistId);
  const headers = { accept: "application/vnd.github+json" };
  // No size is given here, so the default of guardedFetch, MAX_JSON_FETCH_BYTES, bounds the
  // answer.
  const answer = await guardedFetch(address, { headers, signal }, deps);
  if (!isOk(answer)) throw notFound(`Gist not found (HTTP ${answer.status}).`);
  const gist = asRecord(JSON.parse(answer.body.toString()));
  const listed = Object.entries(asRecord(gist.files));
  if (listed.length === 0) throw notFound("Gist contains no files.");

  const found: PackageFiles = new Map();
  for (const [given, file] of listed) {
    const name = given.trim();
    // What remains are plain names without folders. A name such as `a..b.md` is passed over too.
    if (!name || /[/\\]|\.\./.test(name)) continue;
    const content = await contentOf(asRecord(file), deps, signal);
    found.set(name.toLowerCase() === "skill.md" ? "SKILL.md" : name, content);
  }
  // The first in the order of the list, with the ending in lower case. Without one nothing is
  // renamed: `README.md` and `a.py` become `SKILL.md` and `a.py`, while `a.py` alone stays as it
  // is.
  const page = found.keys().find((name) => name.endsWith(".md"));
  const files: PackageFiles = found.has("SKILL.md")
    ? found
    : new Map([...found].map(([name, bytes]) => [name === page ? "SKILL.md" : name, bytes]));

  const login = asText(asRecord(gist.owner).login) || owner || "gist";
  // The version of the first history entry; without it the result stays unpinned.
  const revision = asText(asRecord(asList(gist.history)[0]).version) || null;
  return {
    ...UNTOLD,
    kind: "files",
    files,
    sourceType: "gist",
    canonicalUrl: asText(gist.html_url) || pageAt(HOSTS.gist, gistId),
    originLabel: `${HOSTS.gist}/${login}`,
    commitSha: revision,
    unpinnedRef: revision === null,
    fallbackName: asText(gist.description) || `gist-${gistId.slice(0, 8)}`,
    upstreamAudit: noAudit(deps),
    ignoredShellTail,
  };
}

/** A long file comes cut, with the address of the whole one. */
async function contentOf(
  { content, truncated, raw_url: whole }: Record<string, unknown>,
  deps: SkillSourceDeps,
  signal?: AbortSignal,
): Promise<Uint8Array> {
  if (truncated && asText(whole)) {
    const asked = { maxBytes: MAX_RAW_MD_FETCH_BYTES, signal };
    const answer = await guardedFetch(asText(whole), asked, deps);
    // A bad status falls back to the cut text below, but a file above the limit makes guardedFetch
    // throw and ends the whole import.
    if (isOk(answer)) return answer.body;
  }
  return Buffer.from(asText(content));
}
