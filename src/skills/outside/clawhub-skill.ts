/*
 * Asks the registry about a slug, then gets the skill from the best place that the answer names. A
 * flagged skill stops at a stub; otherwise a GitHub source comes first, then a download, then text
 * within the answer itself, and with none of them the call throws. The registry's page address and
 * its audit are worked out once, before the paths part, and go into each result made of files. A
 * collection goes back as the callee made it.
 */
import { asRecord, asText } from "../../agents/runtimes/loosely.ts";
import { classifySingleSource } from "./classify-source.ts";
import {
  type FetchedSkillFiles,
  fetchArchiveBuffer,
  isOk,
  noAudit,
  type SkillSourceDeps,
  UNTOLD,
  type UpstreamAudit,
} from "./fetched-skill.ts";
import { fetchGithubRepo } from "./github-repo.ts";
import { guardedFetch } from "./guarded-fetch.ts";
import type { PackageFiles } from "./package-files.ts";
import { type SkillCollection, selectSkillFromFiles, unpackArchiveBuffer } from "./select-skill.ts";
import { SkillSourceError } from "./skill-source-error.ts";
import { HOSTS, pageAt } from "./source-hosts.ts";

/** Gets a skill that this registry lists, from its repository wherever it has one. */
export async function fetchClawhubSkill(
  { slug, owner, ignoredShellTail }: { slug: string; owner?: string; ignoredShellTail?: boolean },
  deps: SkillSourceDeps,
  signal?: AbortSignal,
): Promise<FetchedSkillFiles | SkillCollection> {
  // The slug comes from user input, so it is encoded to remain one path segment.
  const address = `https://${HOSTS.clawhub}/api/v1/skills/${encodeURIComponent(slug)}`;
  const answer = await guardedFetch(address, { signal }, deps);
  if (!isOk(answer)) {
    const message = `ClawHub skill "${slug}" not found (HTTP ${answer.status}).`;
    throw new SkillSourceError("not_found", message);
  }
  const said = asRecord(JSON.parse(answer.body.toString()));
  const native = asRecord(said.nativeSkill);
  const install = asRecord(said.install);
  // An owner named in the request goes before the one that the registry states.
  const by = owner || asText(native.ownerHandle);
  // A stated address is used only if it begins with http; otherwise the page address is built from
  // owner and slug.
  const canonicalUrl = /^http/.test(asText(said.canonicalUrl))
    ? asText(said.canonicalUrl)
    : pageAt(HOSTS.clawhub, ...(by ? [by] : []), "skills", slug);
  const isSuspicious = native.isSuspicious === true;
  const upstreamAudit: UpstreamAudit = {
    ...noAudit(deps, "clawhub"),
    verdict: isSuspicious ? "fail" : "unknown",
    clawhubSuspicious: isSuspicious,
    auditUrl: canonicalUrl,
  };
  // Shared by the results that don't come from GitHub. The fields in more are spread last, so the
  // subpath and ref of a download replace the defaults.
  const asFiles = (files: PackageFiles, more: Partial<FetchedSkillFiles> = {}) => ({
    ...UNTOLD,
    kind: "files" as const,
    files,
    sourceType: "clawhub" as const,
    canonicalUrl,
    originLabel: `${HOSTS.clawhub}/${slug}`,
    fallbackName: asText(said.displayName) || slug,
    upstreamAudit,
    ignoredShellTail,
    ...more,
  });
  const oneFile = (text: string): PackageFiles => new Map([["SKILL.md", Buffer.from(text)]]);
  // Nothing of it is fetched: this much is enough to have it refused.
  if (isSuspicious) return asFiles(oneFile(`---\nname: ${slug}\ndescription: flagged\n---\n`));

  const sourceUrl = asText(said.sourceUrl) || asText(install.sourceUrl);
  // The slash after the host matters: without it, a longer host name that merely begins the same
  // would pass. The address is then classified like one that a user typed, so it may carry a ref
  // or a subpath.
  const source =
    sourceUrl.startsWith(`https://${HOSTS.github}/`) && classifySingleSource(sourceUrl);
  if (source && source.kind === "github") {
    const request = {
      ...source,
      skillSelector: source.skillSelector ?? slug,
      sourceType: "clawhub" as const,
      canonicalUrlOverride: canonicalUrl,
      ignoredShellTail,
    };
    const found = await fetchGithubRepo(request, deps, signal);
    if (found.kind === "collection") return found;
    const originLabel = `${HOSTS.clawhub} · ${source.owner}/${source.repo}`;
    // Spread after found, so the registry's label and audit replace those of the repository fetch.
    return { ...found, originLabel, upstreamAudit };
  }

  const downloadUrl = asText(said.downloadUrl) || asText(install.downloadUrl);
  if (downloadUrl) {
    const { body, finalUrl } = await fetchArchiveBuffer(downloadUrl, deps, signal);
    const about = { skillSelector: slug, source: canonicalUrl, canonicalUrl };
    // Takes the address where the download ended, after any redirects, along with the bytes. The
    // slug selects among the skills in the archive.
    const selected = selectSkillFromFiles(unpackArchiveBuffer(body, finalUrl), about);
    if (selected.kind === "collection") return selected;
    const ref = asText(native.latestVersion) || null;
    return asFiles(selected.files, { subpath: selected.subpath, ref });
  }
  const text = asText(said.skillMd);
  // Text of nothing but blanks counts as none and leads to the error below.
  if (text.trim()) return asFiles(oneFile(text));
  const message = `ClawHub skill "${slug}" does not expose a downloadable package.`;
  throw new SkillSourceError("not_found", message);
}
