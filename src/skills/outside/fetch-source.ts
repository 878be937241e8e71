/*
 * Turns what somebody typed or pasted into skill files, a collection to choose from, a web page or
 * the pasted text itself. classifyInput decides the kind once, and the switch hands the narrowed
 * source to one fetcher for it. Archives, local or remote, are unpacked and then go through
 * selectSkillFromFiles, which may give back a collection instead of files. Results built here
 * start from UNTOLD and override what the source can tell. The deps carry the abilities that
 * depend on the host program, such as reading local files or extracting pages.
 */
import { basename } from "node:path";
import { plainLink } from "../../platform/plain-link.ts";
import { type ClassifiedSource, classifyInput } from "./classify-source.ts";
import { fetchClawhubSkill } from "./clawhub-skill.ts";
import {
  type FetchedSkillFiles,
  fetchArchiveBuffer,
  fetchFile,
  MAX_ARCHIVE_FETCH_BYTES,
  MAX_RAW_MD_FETCH_BYTES,
  noAudit,
  type SkillSourceDeps,
  type SkillSourceResult,
  UNTOLD,
} from "./fetched-skill.ts";
import { fetchGithubGist } from "./github-gist.ts";
import { fetchGithubRepo } from "./github-repo.ts";
import { ARCHIVE_PATH } from "./page-links.ts";
import { type SkillCollection, selectSkillFromFiles, unpackArchiveBuffer } from "./select-skill.ts";
import { SkillSourceError } from "./skill-source-error.ts";
import { HOSTS } from "./source-hosts.ts";
import { tryFetchWellKnown } from "./well-known-skills.ts";

type Options = {
  /** One skill of a source that offers several. */
  skill?: string;
  /** A branch, tag or commit. */
  ref?: string;
  /** The creator picked the file. */
  allowLocalFile?: boolean;
  /**
   * Handed on to the fetchers that use the network; reading a local archive doesn't take it.
   */
  signal?: AbortSignal;
};
/**
 * Picks the member of the union by its kind, so each fetcher can destructure the fields that only
 * its own kind has.
 */
type Source<Kind extends ClassifiedSource["kind"]> = Extract<ClassifiedSource, { kind: Kind }>;

const withoutArchiveExtension = (name: string) => name.replace(ARCHIVE_PATH, "");

/** Gets the skill that a text names, or what there is to choose from, or a page that tells of one. */
export async function fetchExternalSource(
  input: string,
  { skill, ref, allowLocalFile = false, signal }: Options,
  deps: SkillSourceDeps,
): Promise<SkillSourceResult> {
  // Both permissions take effect here already: allowLocalFile is off unless the caller sets it,
  // and a local path such as /etc/a.zip is then refused before anything is read.
  const source = classifyInput(input, { allowLocalFile, allowHttp: deps.allowHttp });
  switch (source.kind) {
    case "local-archive":
      return readLocalArchive(source, skill, deps);
    case "skills-sh":
    case "github": {
      // The address of a single file holds its own.
      const isOneFile = source.kind === "github" && source.rawFileUrl !== undefined;
      // False for skills-sh and possibly undefined for github; spreading either below adds
      // nothing.
      const subpath = source.kind === "github" && source.subpath;
      // The order of the spreads matters: source comes first, so a ref from the options replaces
      // the one in the address, and without one the address keeps its own. An explicit skill
      // likewise wins over the selector in the text, and an empty one falls back to it.
      const request = {
        ...source,
        sourceType: source.kind,
        ...(ref && !isOneFile && { ref }),
        ...(subpath && { subpath: plainLink(subpath) }),
        skillSelector: skill || source.skillSelector,
      };
      return fetchGithubRepo(request, deps, signal);
    }
    case "gist":
      return fetchGithubGist(source, deps, signal);
    case "clawhub":
      return fetchClawhubSkill(source, deps, signal);
    case "archive-url":
      return fetchArchive(source, skill, deps, signal);
    case "raw-markdown-url":
      return fetchMarkdown(source, deps, signal);
    case "well-known-or-web":
      return fetchFromSite(source, skill, deps, signal);
    // Nothing is fetched for prose: the classified source is itself a valid result.
    case "pasted-prose":
      return source;
    // A query names no single source, so it ends in an error that points to the search step.
    case "search": {
      const fix = `Input "${source.query}" is a search query; use searchExternalSkills first.`;
      throw new SkillSourceError("invalid_input", fix);
    }
  }
}

async function readLocalArchive(
  { localPath }: Source<"local-archive">,
  skillSelector: string | undefined,
  deps: SkillSourceDeps,
): Promise<FetchedSkillFiles | SkillCollection> {
  // A second gate besides allowLocalFile: without a readLocalFile in deps the optional call gives
  // undefined, and the check below throws. The size limit is passed along for the reader to apply.
  const bytes = await deps.readLocalFile?.(localPath, MAX_ARCHIVE_FETCH_BYTES);
  if (!bytes) {
    throw new SkillSourceError("local_path_forbidden", "Reading local archives is not enabled.");
  }
  // Splits at both kinds of slash, so C:\x\grain.zip gives grain.zip on any platform, before the
  // extension is taken off.
  const name = withoutArchiveExtension(localPath.split(/[/\\]/).at(-1) ?? "");
  const files = unpackArchiveBuffer(bytes, localPath);
  // The bare name serves as source and canonicalUrl, so the full local path doesn't go into the
  // selection.
  const selected = selectSkillFromFiles(files, { skillSelector, source: name, canonicalUrl: name });
  if (selected.kind === "collection") return selected;
  // UNTOLD has to come first, or its defaults would overwrite the fields set after it.
  return {
    ...UNTOLD,
    kind: "files",
    files: selected.files,
    sourceType: "archive",
    canonicalUrl: null,
    originLabel: name,
    subpath: selected.subpath,
    unpinnedRef: false,
    trustTier: "archive-import",
    fallbackName: selected.slug || name,
    upstreamAudit: noAudit(deps),
  };
}

async function fetchArchive(
  { url, ignoredShellTail }: Source<"archive-url">,
  skillSelector: string | undefined,
  deps: SkillSourceDeps,
  signal?: AbortSignal,
): Promise<FetchedSkillFiles | SkillCollection> {
  // From here on finalUrl counts and not the given url: the label, the canonical address and the
  // fallback name all describe the place that the bytes came from.
  const { body, finalUrl } = await fetchArchiveBuffer(url, deps, signal);
  const about = { skillSelector, source: finalUrl, canonicalUrl: finalUrl };
  const selected = selectSkillFromFiles(unpackArchiveBuffer(body, finalUrl), about);
  if (selected.kind === "collection") return selected;
  // The pathname leaves out query and hash, so /x.zip?v=2 still yields x.zip as the basis of the
  // fallback name.
  const { hostname, pathname } = new URL(finalUrl);
  return {
    ...UNTOLD,
    kind: "files",
    files: selected.files,
    sourceType: "archive",
    canonicalUrl: finalUrl,
    originLabel: hostname,
    subpath: selected.subpath,
    trustTier: "archive-import",
    fallbackName: selected.slug || withoutArchiveExtension(basename(pathname)),
    upstreamAudit: noAudit(deps),
    ignoredShellTail,
  };
}

async function fetchMarkdown(
  { url, ignoredShellTail }: Source<"raw-markdown-url">,
  deps: SkillSourceDeps,
  signal?: AbortSignal,
): Promise<FetchedSkillFiles> {
  // Builds the message from the HTTP status that fetchFile passes in.
  const missing = (status: number) => `Could not fetch markdown (HTTP ${status}).`;
  const limits = { maxBytes: MAX_RAW_MD_FETCH_BYTES, missing };
  const { body, finalUrl } = await fetchFile(url, limits, deps, signal);
  const { hostname, pathname } = new URL(finalUrl);
  // For /skills/grain.md this is grain. For /SKILL.md it is SKILL, which says nothing about the
  // skill, and for / it is empty; in both cases the hostname becomes the fallback name below.
  const name = basename(pathname).replace(/\.md$/i, "");
  // The page is stored as SKILL.md whatever it was called, since that is the name under which a
  // package's main text is looked up. The host decides the sourceType, with "well-known" for those
  // that are neither of the two raw hosts.
  return {
    ...UNTOLD,
    kind: "files",
    files: new Map([["SKILL.md", body]]),
    sourceType:
      hostname === HOSTS.gistRaw ? "gist" : hostname === HOSTS.githubRaw ? "github" : "well-known",
    canonicalUrl: finalUrl,
    originLabel: hostname,
    fallbackName: !name || name.toLowerCase() === "skill" ? hostname : name,
    upstreamAudit: noAudit(deps),
    ignoredShellTail,
  };
}

async function fetchFromSite(
  { url, origin, platform, skillSelector, ignoredShellTail }: Source<"well-known-or-web">,
  skill: string | undefined,
  deps: SkillSourceDeps,
  signal?: AbortSignal,
): Promise<SkillSourceResult> {
  // Only this platform is asked for an index of skills. Finding none leads on to the page
  // extractor, but an error such as a digest mismatch passes through and doesn't fall back to the
  // page.
  if (platform === "blog") {
    const asked = { origin, skillSelector: skill || skillSelector, ignoredShellTail };
    const found = await tryFetchWellKnown(asked, deps, signal);
    if (found) return found;
  }
  // Checked only now, so a site with its own index works without an extractor.
  if (!deps.extractPage) {
    throw new SkillSourceError("fetch_failed", "Web page extractor is not configured.");
  }
  try {
    // The await has to stay inside the try: returning the bare promise would let a rejection get
    // past the catch.
    return { kind: "social", page: await deps.extractPage(url, signal) };
  } catch (error) {
    // Gives a blocked address the same error class as the other refusals here, with code and
    // message kept. Other errors are thrown on unchanged.
    const { code, message } = error as Error & { code?: string };
    throw code === "ssrf_blocked" ? new SkillSourceError(code, message) : error;
  }
}
