/*
 * Gets a skill out of a GitHub repository, either from one raw file or from a zip of the whole.
 * For a zip the wanted branch is first resolved to a commit, then the archive of that commit is
 * downloaded, unpacked within limits and searched for the skill. That order makes the reported
 * commit the one the files came from. Where the commit can't be learnt, a branch archive is used
 * and the result says that it is unpinned.
 */
import { asRecord, asText } from "../../agents/runtimes/loosely.ts";
import { parse } from "../../platform/files/read-files.ts";
import { GITHUB_SEGMENT_RE } from "./classify-source.ts";
import {
  type FetchedSkillFiles,
  fetchFile,
  isOk,
  MAX_RAW_MD_FETCH_BYTES,
  noAudit,
  type SkillSourceDeps,
  UNTOLD,
} from "./fetched-skill.ts";
import { guardedFetch } from "./guarded-fetch.ts";
import { extractSafeZip } from "./safe-archives.ts";
import { type SkillCollection, selectSkillFromFiles, stripCommonTopDir } from "./select-skill.ts";
import { SkillSourceError } from "./skill-source-error.ts";
import { HOSTS, pageAt } from "./source-hosts.ts";

const MAX_GITHUB_REPO_ZIP_BYTES = 25 * 1024 * 1024;
/**
 * The limit for the unpacked files together, apart from that of the download above.
 */
const MAX_GITHUB_UNCOMPRESSED_BYTES = 30 * 1024 * 1024;
const MAX_GITHUB_FILES = 2000;
const MAX_REPO_BYTES = 512 * 1024;
const MAX_COMMIT_BYTES = 64 * 1024;
/**
 * Shorter than the 15 seconds guardedFetch allows by default: a slow answer here costs only the
 * pin, not the skill.
 */
const PIN_TIMEOUT_MS = 8000;

/**
 * Only a full SHA counts as pinned. A shortened one is treated like a branch name and has to be
 * looked up.
 */
const COMMIT_SHA_RE = /^[0-9a-f]{40}$/i;
const OFFICIAL_GITHUB_ORGS = new Set([
  "anthropics",
  "vercel-labs",
  "openai",
  "cloudflare",
  "modelcontextprotocol",
]);

/**
 * The names in the set are in lower case, so an entry added with capitals would not be found.
 */
export const isOfficialOwner = (owner: string) => OFFICIAL_GITHUB_ORGS.has(owner.toLowerCase());

type RepoRequest = {
  owner: string;
  repo: string;
  ref?: string | null;
  /** Null is the top folder itself. */
  subpath?: string | null;
  skillSelector?: string;
  /** One file that is to be the whole skill. */
  rawFileUrl?: string;
  sourceType: "github" | "skills-sh" | "clawhub";
  canonicalUrlOverride?: string;
  ignoredShellTail?: boolean;
};
/** A branch, tag or commit, and the commit that it was when it was read. */
type Pinned = { ref: string | null; commitSha: string | null };

const notFound = (message: string) => new SkillSourceError("not_found", message);

/** Gets a skill out of a repository, at one certain commit where the host tells which. */
export async function fetchGithubRepo(
  request: RepoRequest,
  deps: SkillSourceDeps,
  signal?: AbortSignal,
): Promise<FetchedSkillFiles | SkillCollection> {
  const { owner, repo, sourceType, skillSelector, canonicalUrlOverride, ignoredShellTail } =
    request;
  const name = `${owner}/${repo}`;
  // `.` and `..` are refused separately, because in an address they would be steps between folders
  // and lead away from the repository.
  if (![owner, repo].every((one) => GITHUB_SEGMENT_RE.test(one) && !/^\.\.?$/.test(one))) {
    throw new SkillSourceError("invalid_input", `Invalid GitHub repository: ${name}`);
  }
  // An empty ref counts as none, so the default branch is looked up.
  const given = request.ref || null;
  if (given && !isPlainRef(given)) {
    throw new SkillSourceError("invalid_input", `Invalid Git ref: ${given}`);
  }
  const trustTier = isOfficialOwner(owner) ? "registry-audited" : "open-source";
  if (request.rawFileUrl) {
    // The file's own address is taken out of the rest, so that an override can come before it
    // below.
    const { canonicalUrl, ...file } = await fetchOneFile(request.rawFileUrl, deps, signal);
    // No request is made to find the commit. Only a ref that is itself a full SHA pins the result.
    const isPinned = given !== null && COMMIT_SHA_RE.test(given);
    return {
      ...file,
      sourceType,
      canonicalUrl: canonicalUrlOverride ?? canonicalUrl,
      originLabel: `${HOSTS.github}/${name}`,
      ref: given,
      commitSha: isPinned ? given.toLowerCase() : null,
      unpinnedRef: !isPinned,
      trustTier,
      fallbackName: skillSelector || repo,
      ignoredShellTail,
    };
  }

  // Has to come before the download: the archive is then asked for by commit, and a push in
  // between can't change what is fetched.
  const pinned = await pin(name, given, deps, signal);
  const { zip, ref } = await download(name, pinned, deps, signal);
  const { commitSha } = pinned;
  const limits = { maxTotalBytes: MAX_GITHUB_UNCOMPRESSED_BYTES, maxFiles: MAX_GITHUB_FILES };
  // Without a subpath the address is that of the repository itself and `at` plays no part.
  const page = (at: string, subpath?: string | null) =>
    subpath ? pageAt(HOSTS.github, name, "tree", at, subpath) : pageAt(HOSTS.github, name);
  const selected = selectSkillFromFiles(stripCommonTopDir(extractSafeZip(zip, limits)), {
    subpath: request.subpath,
    skillSelector,
    source: name,
    canonicalUrl: canonicalUrlOverride ?? page(ref ?? "main", request.subpath),
  });
  // Several skills to choose from go back as they are; the details below belong to a single one.
  if (selected.kind === "collection") return selected;

  const { files, subpath, slug } = selected;
  // False or an address: the one value decides the canonical address, the label and the audit
  // together.
  const listed = sourceType === "skills-sh" && pageAt(HOSTS.skillsSh, name, slug);
  return {
    kind: "files",
    files,
    sourceType,
    canonicalUrl: listed || page(commitSha ?? ref ?? "main", subpath),
    originLabel: listed ? `${HOSTS.skillsSh} · ${name}` : `${HOSTS.github}/${name}`,
    repo: name,
    subpath,
    ref,
    commitSha,
    unpinnedRef: commitSha === null,
    trustTier,
    fallbackName: slug || repo,
    upstreamAudit: listed ? { ...noAudit(deps, HOSTS.skillsSh), auditUrl: listed } : noAudit(deps),
    ignoredShellTail,
  };
}

/** With others the address of an archive would lead to another repository. */
const isPlainRef = (ref: string) =>
  ref.split("/").every((segment) => !["", ".", ".."].includes(segment)) && !/[\\\p{Cc}]/u.test(ref);

/**
 * Whatever the file is called at its address, it becomes the SKILL.md and the only file of the
 * package.
 */
async function fetchOneFile(address: string, deps: SkillSourceDeps, signal?: AbortSignal) {
  const missing = (status: number) => `Could not fetch file (HTTP ${status}).`;
  const limits = { maxBytes: MAX_RAW_MD_FETCH_BYTES, missing };
  const { body } = await fetchFile(address, limits, deps, signal);
  return {
    ...UNTOLD,
    kind: "files" as const,
    files: new Map([["SKILL.md", body]]),
    canonicalUrl: address,
    upstreamAudit: noAudit(deps),
  };
}

/** Finds out which commit is meant. When that can't be told now, the branch is taken as it is. */
async function pin(
  name: string,
  given: string | null,
  deps: SkillSourceDeps,
  signal?: AbortSignal,
): Promise<Pinned> {
  if (given && COMMIT_SHA_RE.test(given)) {
    // Nothing is asked here. Whether the commit exists shows when its archive is downloaded.
    return { ref: given.toLowerCase(), commitSha: given.toLowerCase() };
  }
  const ask = (path: string, accept: string, maxBytes: number) => {
    const asked = { headers: { accept }, maxBytes, timeoutMs: PIN_TIMEOUT_MS, signal };
    return guardedFetch(`https://${HOSTS.githubApi}/repos/${name}${path}`, asked, deps);
  };
  let ref = given;
  try {
    if (!ref) {
      const { status, body } = await ask("", "application/vnd.github+json", MAX_REPO_BYTES);
      if (status === 404) throw notFound(`GitHub repository not found: ${name}`);
      // With no ref known, download goes on to try "main" and then "master".
      if (status !== 200) return { ref, commitSha: null };
      const branch = asText(asRecord(JSON.parse(body.toString())).default_branch) || "main";
      // The branch name comes from the answer and will be part of an address, so it has to pass
      // the same test as a ref that was given.
      if (!isPlainRef(branch)) return { ref, commitSha: null };
      ref = branch;
    }
    // The encoding keeps a branch with a slash in one segment: `feature/x` becomes `feature%2Fx`.
    const path = `/commits/${encodeURIComponent(ref)}`;
    const { status, body } = await ask(path, "application/vnd.github.sha", MAX_COMMIT_BYTES);
    if (status === 404 || status === 422) throw notFound(`Ref "${ref}" not found in ${name}`);
    if (status !== 200) return { ref, commitSha: null };
    const text = body.toString().trim();
    // The answer may be the bare SHA or an object with a `sha` field; anything else leaves the
    // commit unknown.
    const sha = COMMIT_SHA_RE.test(text) ? text : asText(asRecord(parse(text)).sha);
    return { ref, commitSha: COMMIT_SHA_RE.test(sha) ? sha.toLowerCase() : null };
  } catch (error) {
    // A missing repository or ref and a refused address end the import. Other failures, such as a
    // timeout, only cost the pin, and a default branch that was already found is kept.
    const isFinal =
      error instanceof SkillSourceError && ["not_found", "ssrf_blocked"].includes(error.code);
    if (isFinal) throw error;
    return { ref, commitSha: null };
  }
}

async function download(
  name: string,
  { ref, commitSha }: Pinned,
  deps: SkillSourceDeps,
  signal?: AbortSignal,
): Promise<{ zip: Buffer; ref: string | null }> {
  const ask = (...path: string[]) => {
    const asked = { maxBytes: MAX_GITHUB_REPO_ZIP_BYTES, signal };
    return guardedFetch(pageAt(HOSTS.githubArchive, name, "zip", ...path), asked, deps);
  };
  // There is no falling back to a branch here: its files might not be those of the commit that is
  // reported.
  if (commitSha) {
    const answer = await ask(commitSha);
    if (isOk(answer)) return { zip: answer.body, ref };
    throw notFound(`Could not download ${name}@${commitSha} (HTTP ${answer.status}).`);
  }
  // Only a bad status leads on to the next name. A request that fails outright throws at once, so
  // "master" is not tried then.
  for (const branch of ref ? [ref] : ["main", "master"]) {
    const answer = await ask("refs", "heads", branch);
    if (isOk(answer)) return { zip: answer.body, ref: branch };
  }
  throw notFound(`Could not download archive for ${name}.`);
}
