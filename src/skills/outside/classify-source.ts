/*
 * Sorts a text into one kind of source by its form alone, with no request made. classifyInput
 * first settles permitted local paths, then one-line commands, then prose; whatever is left goes
 * to classifySingleSource as one path, address or reference. A command's source mostly takes that
 * same route, with its flags handed along so that they override what the reference says. Order
 * matters throughout, since the later patterns are looser and a search is what remains when
 * nothing fits. Optional fields are left out rather than set to undefined.
 */
import { type CliCommand, parseCliCommand } from "./cli-command.ts";
import { ARCHIVE_PATH, type ExtractedLink, extractLinksAndSnippets } from "./page-links.ts";
import { SkillSourceError } from "./skill-source-error.ts";
import { detectSocialPlatform, HOSTS, isHost, type SocialPlatform } from "./source-hosts.ts";

/**
 * A longer text is read as prose, unless it is a permitted local path or a command.
 */
const LONGEST_NAME = 160;

const LOCAL_PATH_RE = /^(?:file:\/\/|\/|~\/|\.\.?\/|[a-z]:[\\/]|\\\\)/i;
/**
 * Admits "..", so fromGithub tests for that separately.
 */
export const GITHUB_SEGMENT_RE = /^[A-Za-z0-9_.-]{1,100}$/;
const GIST_ID = /^[0-9a-f]{8,64}$/i;
const SHORTHAND = /^([\w.-]+)\/([\w.-]+)(?:@([\w./-]+))?$/;
const HOST_ENDING = /\.(?:com|org|io|dev|sh|ai|cn|net)$/i;
/**
 * Tells a ref from a skill's name behind "@": a full hash, "v1.2" or "1.2.0-beta.1" is a ref,
 * while "v1" or "video-notes" is a skill.
 */
const PINNED_REF = /^(?:[0-9a-f]{40}|v?\d+\.\d+(?:\.\d+)?(?:-[A-Za-z0-9.-]+)?)$/i;
const BARE_DOMAIN = /^[A-Za-z0-9-]+(?:\.[A-Za-z0-9-]+)+(?:#@[\w.-]+)?$/;
const FRAGMENT_SKILL = "#@";
const ANTHROPIC_MARKETS = new Set(["anthropic-agent-skills", "anthropics/skills"]);

/** What a source that came as an installer's command keeps of it. */
type FromCli = { fromCliSnippet?: string; ignoredShellTail?: boolean };
/**
 * A subpath and a rawFileUrl exclude each other here: the first names a folder, the second a
 * single file.
 */
export type GithubSource = {
  kind: "github";
  owner: string;
  repo: string;
  ref?: string;
  subpath?: string;
  skillSelector?: string;
  rawFileUrl?: string;
} & FromCli;

/** What somebody named as a skill, as one kind of place to get it from. */
export type ClassifiedSource =
  | { kind: "local-archive"; localPath: string }
  | ({ kind: "clawhub"; slug: string; owner?: string } & FromCli)
  | ({ kind: "skills-sh"; owner: string; repo: string; skillSelector?: string } & FromCli)
  | GithubSource
  | ({ kind: "gist"; gistId: string; owner?: string } & FromCli)
  | ({ kind: "raw-markdown-url"; url: string } & FromCli)
  | ({ kind: "archive-url"; url: string } & FromCli)
  | ({
      kind: "well-known-or-web";
      url: string;
      origin: string;
      platform: SocialPlatform;
      skillSelector?: string;
    } & FromCli)
  | { kind: "pasted-prose"; text: string; extractedLinks: ExtractedLink[] }
  | { kind: "search"; query: string };

export type ClassifyOptions = {
  /** The creator picked the file. */
  allowLocalFile?: boolean;
  allowHttp?: boolean;
};
type Cli = Required<FromCli> & Pick<CliCommand, "skill" | "ref">;

/** Tells what a text names, without asking anybody and without running anything. */
export function classifyInput(raw: string, options: ClassifyOptions = {}): ClassifiedSource {
  const text = raw.trim();
  if (!text) throw new SkillSourceError("invalid_input", "Input is required.");
  // However long it is, and whatever its folders are called.
  if (options.allowLocalFile && LOCAL_PATH_RE.test(text))
    return classifySingleSource(text, options);
  // Comes before the length check, so that a long command is still a command. With a line break
  // the text is prose, and commands in it are found among its links.
  const command = text.includes("\n") ? null : parseCliCommand(text);
  if (command) return sourceOf(command, text, options);
  // A Markdown heading counts as prose even when it is the whole text.
  if (text.includes("\n") || text.length > LONGEST_NAME || /^#\s/.test(text)) {
    return { kind: "pasted-prose", text, extractedLinks: extractLinksAndSnippets(text) };
  }
  return classifySingleSource(text, options);
}

function sourceOf(command: CliCommand, text: string, options: ClassifyOptions): ClassifiedSource {
  const { tool, source, skill, ref, ignoredShellTail } = command;
  const cli = { fromCliSnippet: text, ignoredShellTail };
  if (tool === "skills") return classifySingleSource(source, options, { ...cli, skill, ref });
  if (tool === "clawhub") return { ...clawhubSource(source), ...cli };

  // "pdf@anthropic-agent-skills" gives the skill pdf in anthropics/skills. Another market must
  // itself be an owner/repo pair, or only a search for the plugin's name remains.
  const [plugin = "", market = ""] = source.split("@");
  const [owner, repo] = ANTHROPIC_MARKETS.has(market)
    ? ["anthropics", "skills"]
    : market.split("/");
  if (!owner || !repo) return { kind: "search", query: plugin };
  return { kind: "github", owner, repo, skillSelector: plugin, ...cli };
}

function clawhubSource(named: string): { kind: "clawhub"; slug: string; owner?: string } {
  const [owner, slug, more] = named.split("/").filter(Boolean);
  // Exactly two parts make an owner and a slug, as in "ann/grain". Anything else is kept whole as
  // the slug.
  const isPair = owner && slug && more === undefined;
  return isPair ? { kind: "clawhub", slug, owner } : { kind: "clawhub", slug: named };
}

/** The same for one address, reference or path. */
export function classifySingleSource(
  raw: string,
  options: ClassifyOptions = {},
  cli?: Cli,
): ClassifiedSource {
  const text = raw.trim();
  // Spread into the results below; empty without a command, so the keys don't appear at all.
  const from: FromCli = cli
    ? { fromCliSnippet: cli.fromCliSnippet, ignoredShellTail: cli.ignoredShellTail }
    : {};
  // Tested before all else, so that a path that isn't permitted ends in an error and never becomes
  // a search or a reference.
  if (LOCAL_PATH_RE.test(text)) {
    if (options.allowLocalFile && !/^file:\/\//i.test(text) && ARCHIVE_PATH.test(text)) {
      return { kind: "local-archive", localPath: text };
    }
    throw new SkillSourceError(
      "local_path_forbidden",
      "Local filesystem paths and file:// URLs are not allowed.",
    );
  }
  if (/^clawhub:/i.test(text)) {
    const pieces = text.slice("clawhub:".length).split("/").filter(Boolean);
    // With no piece or more than two, the text falls through and ends as a search.
    if (pieces.length === 1 || pieces.length === 2) {
      return { ...clawhubSource(pieces.join("/")), ...from };
    }
  }
  if (/^https?:\/\//i.test(text)) return { ...fromAddress(text, options, cli), ...from };

  const shorthand = fromShorthand(text, cli);
  if (shorthand) return { ...shorthand, ...from };
  // Only behind an install command is a lone domain surely meant as an address; typed alone, it is
  // a search. The added scheme sends the second call to fromAddress, so this goes one level deep.
  if (cli && BARE_DOMAIN.test(text)) return classifySingleSource(`https://${text}`, options, cli);
  return { kind: "search", query: text };
}

function fromShorthand(text: string, cli?: Cli): GithubSource | null {
  const [, owner, repo, suffix] = SHORTHAND.exec(text) ?? [];
  if (!owner || !repo || text.includes("..") || HOST_ENDING.test(owner)) return null;
  const isRef = suffix !== undefined && PINNED_REF.test(suffix);
  const ref = cli?.ref || (isRef ? suffix : undefined);
  const skillSelector = cli?.skill || (isRef ? undefined : suffix);
  return {
    kind: "github",
    owner,
    repo: withoutGit(repo),
    ...(ref && { ref }),
    ...(skillSelector && { skillSelector }),
  };
}

const withoutGit = (repo: string) => repo.replace(/\.git$/i, "");

/**
 * Known hosts are tried before file endings, and a plain web page comes last. A branch that lacks
 * the path segments it needs falls through to the next instead of failing.
 */
function fromAddress(text: string, { allowHttp }: ClassifyOptions, cli?: Cli): ClassifiedSource {
  const address = URL.parse(text);
  if (!address) throw new SkillSourceError("invalid_input", `Invalid URL: ${text}`);
  if (!allowHttp && address.protocol !== "https:") {
    const message = `Only https URLs are allowed: ${address.protocol}`;
    throw new SkillSourceError("ssrf_blocked", message);
  }
  const { href: url, origin, pathname, hash } = address;
  const host = address.hostname.toLowerCase();
  const segments = pathname.split("/").filter(Boolean);
  const [first = "", second, third] = segments;

  if (isHost(host, HOSTS.skillsSh) && second) {
    const skillSelector = cli?.skill || third;
    const named = { owner: first, repo: second };
    return { kind: "skills-sh", ...named, ...(skillSelector && { skillSelector }) };
  }
  if (isHost(host, HOSTS.clawhub)) {
    // The slug follows "skills". In /ann/skills/grain that word is at index 1, so ann is the
    // owner; in /skills/grain it is at 0 and no owner is named.
    const at = segments.indexOf("skills");
    const slug = at < 0 ? undefined : segments[at + 1];
    if (slug) return { kind: "clawhub", slug, ...(at === 1 && { owner: first }) };
  }
  if (isHost(host, HOSTS.github)) {
    const found = fromGithub(segments, cli);
    if (found) return found;
  }
  // Owner, repository and ref take three segments, so a file needs at least a fourth.
  if (host === HOSTS.githubRaw && second && third && segments.length >= 4) {
    return { kind: "github", owner: first, repo: second, ref: third, rawFileUrl: url };
  }
  if (host === HOSTS.gist) {
    // The path is either owner and ID or the ID alone.
    const gistId = second ?? first;
    if (GIST_ID.test(gistId)) return { kind: "gist", gistId, ...(second && { owner: first }) };
  }
  if (host === HOSTS.gistRaw) return { kind: "raw-markdown-url", url };
  if (ARCHIVE_PATH.test(pathname)) return { kind: "archive-url", url };
  if (/\.md$/i.test(pathname)) return { kind: "raw-markdown-url", url };

  const inFragment = hash.startsWith(FRAGMENT_SKILL) ? hash.slice(FRAGMENT_SKILL.length) : "";
  const skillSelector = cli?.skill || inFragment;
  return {
    kind: "well-known-or-web",
    url,
    origin,
    platform: detectSocialPlatform(host),
    ...(skillSelector && { skillSelector }),
  };
}

function fromGithub(segments: string[], cli?: Cli): GithubSource | null {
  const [owner = "", name = "", view, branch, ...path] = segments;
  const repo = withoutGit(name);
  if (![owner, repo].every((one) => GITHUB_SEGMENT_RE.test(one) && one !== "..")) return null;
  const isTree = view === "tree" && branch !== undefined;
  const isFile = view === "blob" && branch !== undefined && path.length > 0;
  const ref = isTree || isFile ? branch : cli?.ref;
  const isSkill = isFile && /skill\.md$/i.test(path.join("/"));
  // For blob/main/a/b/SKILL.md the subpath is a/b, the folder that holds the skill. At the
  // repository's root it is empty and left out.
  const subpath = (isSkill ? path.slice(0, -1) : isTree ? path : []).join("/");
  const rawFile = isFile && !isSkill ? [owner, repo, ref, ...path].join("/") : "";
  return {
    kind: "github",
    owner,
    repo,
    ...(ref && { ref }),
    ...(subpath && { subpath }),
    ...(cli?.skill && { skillSelector: cli.skill }),
    ...(rawFile && { rawFileUrl: `https://${HOSTS.githubRaw}/${rawFile}` }),
  };
}
