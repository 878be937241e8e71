import { type GuardedFetchResult, guardedFetch, type WebDeps } from "./guarded-fetch.ts";
import type { PackageFiles } from "./package-files.ts";
import type { SkillPage } from "./page-limits.ts";
import type { ExtractedLink } from "./page-links.ts";
import type { SkillCollection } from "./select-skill.ts";
import { SkillSourceError } from "./skill-source-error.ts";

export const MAX_RAW_MD_FETCH_BYTES = 256 * 1024;
export const MAX_ARCHIVE_FETCH_BYTES = 10 * 1024 * 1024;

/** What the place where a skill was found has to say of it. */
export type UpstreamAudit = {
  provider: string;
  checkedAt: string;
  verdict: "pass" | "warn" | "fail" | "unknown";
  clawhubSuspicious?: boolean;
  auditUrl?: string;
};

export type SkillSourceDeps = WebDeps & {
  now?: () => number;
  readLocalFile?: (path: string, maxBytes: number) => Promise<Uint8Array>;
  extractPage?: (address: string, signal?: AbortSignal) => Promise<SkillPage>;
};

/** One skill's files as they were found, and where that was. */
export type FetchedSkillFiles = {
  kind: "files";
  files: PackageFiles;
  sourceType: "github" | "skills-sh" | "gist" | "clawhub" | "well-known" | "archive";
  canonicalUrl: string | null;
  /** Where it came from, in a few words. */
  originLabel: string;
  repo: string | null;
  subpath: string | null;
  ref: string | null;
  commitSha: string | null;
  /** The same address may give something else tomorrow. */
  unpinnedRef: boolean;
  trustTier: "registry-audited" | "open-source" | "archive-import";
  /** For a skill that doesn't name itself. */
  fallbackName: string;
  upstreamAudit: UpstreamAudit;
  ignoredShellTail?: boolean;
};

export type SkillSourceResult =
  | FetchedSkillFiles
  | SkillCollection
  | { kind: "social"; page: SkillPage }
  | { kind: "pasted-prose"; text: string; extractedLinks: ExtractedLink[] };

/** Of a place that says nothing of its skills. */
export const noAudit = ({ now = Date.now }: SkillSourceDeps, provider = "none"): UpstreamAudit => ({
  provider,
  checkedAt: new Date(now()).toISOString(),
  verdict: "unknown",
});

/** What most places don't tell. */
export const UNTOLD = {
  repo: null,
  subpath: null,
  ref: null,
  commitSha: null,
  unpinnedRef: true,
  trustTier: "open-source",
} as const;

export const isOk = ({ status }: Pick<GuardedFetchResult, "status">) =>
  status >= 200 && status <= 299;

/** A file that has to be there. `missing` says that it isn't, by the status that came instead. */
export async function fetchFile(
  address: string,
  { maxBytes, missing }: { maxBytes: number; missing: (status: number) => string },
  deps: SkillSourceDeps,
  signal?: AbortSignal,
): Promise<GuardedFetchResult> {
  const fetched = await guardedFetch(address, { maxBytes, signal }, deps);
  if (!isOk(fetched)) throw new SkillSourceError("not_found", missing(fetched.status));
  return fetched;
}

export function fetchArchiveBuffer(address: string, deps: SkillSourceDeps, signal?: AbortSignal) {
  const missing = (status: number) => `Could not download archive (HTTP ${status}).`;
  return fetchFile(address, { maxBytes: MAX_ARCHIVE_FETCH_BYTES, missing }, deps, signal);
}
