/*
 * Fetches a skill that a site lists in an index under its own /.well-known/ path. findIndex tries
 * the known places and turns what it finds into plain entries, of which tryFetchWellKnown picks
 * one, or hands back the list when there are several and none was asked for. The chosen file is
 * held to the digest of its entry before it is unpacked or taken as a lone SKILL.md.
 */
import { createHash } from "node:crypto";
import { asList, asRecord, asText } from "../../agents/runtimes/loosely.ts";
import { parse } from "../../platform/files/read-files.ts";
import {
  type FetchedSkillFiles,
  fetchFile,
  isOk,
  MAX_ARCHIVE_FETCH_BYTES,
  MAX_RAW_MD_FETCH_BYTES,
  noAudit,
  type SkillSourceDeps,
  UNTOLD,
} from "./fetched-skill.ts";
import { guardedFetch } from "./guarded-fetch.ts";
import { ARCHIVE_PATH } from "./page-links.ts";
import { type SkillCollection, selectSkillFromFiles, unpackArchiveBuffer } from "./select-skill.ts";
import { SkillSourceError } from "./skill-source-error.ts";

const MAX_INDEX_BYTES = 512 * 1024;
const INDEX_TIMEOUT_MS = 6000;
/**
 * In the order they are tried: the first that lists something is used, and the two are not merged.
 */
const INDEXES = ["/.well-known/agent-skills/index.json", "/.well-known/skills/index.json"];
/**
 * SHA-256 has 256 bits, which makes 64 hex digits. Capitals pass too, so checkDigest lowers them
 * before it compares.
 */
const DIGEST = /^sha256:([0-9a-f]{64})$/i;

type Entry = { name: string; description: string; url: string; type: string; digest: string };
/**
 * `address` is where the index was found after redirects, and relative urls of entries are
 * resolved against it.
 */
type Index = { address: string; entries: Entry[] };

/** Gets a skill that a site offers by an index of its own. Null when it has none. */
export async function tryFetchWellKnown(
  {
    origin,
    skillSelector,
    ignoredShellTail,
  }: { origin: string; skillSelector?: string; ignoredShellTail?: boolean },
  deps: SkillSourceDeps,
  signal?: AbortSignal,
): Promise<FetchedSkillFiles | SkillCollection | null> {
  const index = await findIndex(origin, deps, signal);
  if (!index || index.entries.length === 0) return null;
  const { address, entries } = index;
  const wanted = skillSelector?.toLowerCase();
  const [first, second] = entries;
  // A second entry is enough to know that there is a choice to make. A sole entry is taken without
  // asking.
  if (!wanted && second) {
    const skills = entries.map(({ name, description }) => ({
      slug: name.toLowerCase(),
      name,
      description,
      subpath: name,
    }));
    return { kind: "collection", source: origin, canonicalUrl: address, skills };
  }
  // Case doesn't count, and of two entries with the same name the earlier one wins.
  const entry = wanted ? entries.find(({ name }) => name.toLowerCase() === wanted) : first;
  // An index without the wanted skill is an error, unlike a site without an index, which gives
  // null.
  if (!entry) {
    const missing = `Skill "${skillSelector}" not found in ${address}.`;
    throw new SkillSourceError("not_found", missing);
  }

  const { name } = entry;
  // Encoding keeps the name one segment: a/b becomes a%2Fb.
  const usual = `${origin}/.well-known/skills/${encodeURIComponent(name)}/SKILL.md`;
  // For an index at /.well-known/skills/index.json, the url x/SKILL.md leads to
  // /.well-known/skills/x/SKILL.md. URL.parse gives null instead of throwing, so an entry whose
  // url can't be parsed falls back to the usual place, as does one without a url.
  const url = URL.parse(entry.url || usual, address)?.href ?? usual;
  const isArchive = entry.type === "archive";
  const maxBytes = isArchive ? MAX_ARCHIVE_FETCH_BYTES : MAX_RAW_MD_FETCH_BYTES;
  const missing = (status: number) =>
    `Could not fetch well-known skill from ${url} (HTTP ${status}).`;
  const { body } = await fetchFile(url, { maxBytes, missing }, deps, signal);
  // Must come before unpacking, as the digest is taken over the bytes as they were fetched.
  checkDigest(entry, body);

  const about = { skillSelector: name, source: origin, canonicalUrl: url };
  // An archive is known by the entry's type or by the path of its url; a query after the path
  // plays no part.
  const selected =
    isArchive || ARCHIVE_PATH.test(new URL(url).pathname)
      ? selectSkillFromFiles(unpackArchiveBuffer(body, url), about)
      : { kind: "selected" as const, files: new Map([["SKILL.md", body]]) };
  if (selected.kind === "collection") return selected;
  return {
    ...UNTOLD,
    kind: "files",
    files: selected.files,
    sourceType: "well-known",
    canonicalUrl: url,
    originLabel: new URL(origin).hostname,
    unpinnedRef: !entry.digest,
    fallbackName: name,
    upstreamAudit: noAudit(deps),
    ignoredShellTail,
  };
}

async function findIndex(
  origin: string,
  deps: SkillSourceDeps,
  signal?: AbortSignal,
): Promise<Index | null> {
  for (const path of INDEXES) {
    const asked = { maxBytes: MAX_INDEX_BYTES, timeoutMs: INDEX_TIMEOUT_MS, signal };
    // A refused address ends the search. Another failure counts as no index here, and the next
    // place is tried.
    const answer = await guardedFetch(origin + path, asked, deps).catch((error) => {
      if (error instanceof SkillSourceError && error.code === "ssrf_blocked") throw error;
      return null;
    });
    const skills = answer && isOk(answer) && asRecord(parse(answer.body.toString())).skills;
    const listed = asList(skills).map(asRecord);
    if (!answer || listed.length === 0) continue;
    const entries = listed.map(({ name, description, url, type, digest }) => ({
      name: asText(name).trim(),
      description: asText(description),
      url: asText(url),
      type: asText(type),
      digest: asText(digest).trim(),
    }));
    // Nameless entries go only after this index has been chosen. If none is left, the other place
    // isn't tried, and the caller takes the empty list for no index.
    return { address: answer.finalUrl, entries: entries.filter(({ name }) => name !== "") };
  }
  return null;
}

function checkDigest({ name, digest }: Entry, body: Buffer) {
  if (!digest) return;
  const [, expected] = DIGEST.exec(digest) ?? [];
  const fault = (message: string) => new SkillSourceError("digest_mismatch", message);
  // A digest that can't be understood stops the skill; only an empty one means that there is
  // nothing to compare.
  if (!expected) {
    throw fault(`Unsupported or invalid digest format in well-known index: ${digest}`);
  }
  if (createHash("sha256").update(body).digest("hex") !== expected.toLowerCase()) {
    throw fault(`SHA-256 digest mismatch for well-known skill "${name}".`);
  }
}
