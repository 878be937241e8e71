import { asList, asRecord, asText } from "../../agents/runtimes/loosely.ts";
import { messageOf } from "../../platform/because.ts";
import { isOk, noAudit, type SkillSourceDeps, type UpstreamAudit } from "./fetched-skill.ts";
import { isOfficialOwner } from "./github-repo.ts";
import { guardedFetch } from "./guarded-fetch.ts";
import { SkillSourceError } from "./skill-source-error.ts";
import { HOSTS, isHost, pageAt } from "./source-hosts.ts";

const SEARCH_TIMEOUT_MS = 5000;
const MAX_SEARCH_BYTES = 512 * 1024;
const USUAL_LIMIT = 8;
const MAX_LIMIT = 20;
/** When the registries know fewer, repositories are looked through as well. */
const ENOUGH_HITS = 5;

export type SkillRegistry = "skills-sh" | "clawhub" | "github";
export type ExternalSkillHit = {
  /** By this it can be inspected. */
  ref: string;
  slug: string;
  name: string;
  description: string;
  registry: SkillRegistry;
  repo?: string;
  canonicalUrl: string;
  installs?: number;
  upstreamAudit: UpstreamAudit;
};
type Item = Record<string, unknown>;
type Registry = {
  /** As a failure names it. */
  label: string;
  address(query: string): string;
  accept?: string;
  /** What its answer calls the list. */
  list: string;
  hitOf(item: Item, deps: SkillSourceDeps): ExternalSkillHit | null;
};

const plain = (value: unknown) => asText(value).trim();
const countOf = (value: unknown) => (typeof value === "number" ? { installs: value } : {});

const REGISTRIES: Record<SkillRegistry, Registry> = {
  "skills-sh": {
    label: HOSTS.skillsSh,
    address: (query) =>
      `https://${HOSTS.skillsSh}/api/search?q=${encodeURIComponent(query)}&limit=15`,
    list: "skills",
    hitOf(item, deps) {
      const repo = plain(item.source);
      const slug = plain(item.skillId) || plain(item.name);
      if (!repo || !slug) return null;
      const canonicalUrl = pageAt(HOSTS.skillsSh, repo, slug);
      return {
        ref: `${repo}@${slug}`,
        slug,
        name: plain(item.name) || slug,
        description: plain(item.description),
        registry: "skills-sh",
        repo,
        canonicalUrl,
        ...countOf(item.installs),
        upstreamAudit: { ...noAudit(deps, HOSTS.skillsSh), auditUrl: canonicalUrl },
      };
    },
  },
  clawhub: {
    label: "clawhub",
    address: (query) =>
      `https://${HOSTS.clawhub}/api/v1/search?q=${encodeURIComponent(query)}&limit=15`,
    list: "results",
    hitOf(item, deps) {
      const native = asRecord(item.nativeSkill);
      const install = asRecord(item.install);
      const reference = plain(install.reference);
      if (native.isSuspicious === true || !reference) return null;
      const slug = reference.split("/").at(-1) ?? reference;
      const repo = repoOf(plain(install.sourceUrl));
      const page = plain(item.canonicalUrl);
      const site = `https://${HOSTS.clawhub}`;
      const canonicalUrl = page.startsWith("http")
        ? page
        : ((page && URL.parse(page, site)) || new URL(`/skills/${slug}`, site)).href;
      return {
        ref: repo ? `${repo}@${slug}` : `clawhub:${reference}`,
        slug,
        name: plain(item.displayName) || slug,
        description: plain(native.summary) || plain(native.description),
        registry: "clawhub",
        ...(repo && { repo }),
        canonicalUrl,
        ...countOf(item.downloads),
        upstreamAudit: {
          ...noAudit(deps, "clawhub"),
          clawhubSuspicious: false,
          auditUrl: canonicalUrl,
        },
      };
    },
  },
  github: {
    label: "github",
    address(query) {
      const asked = `${encodeURIComponent(`${query} SKILL.md`)}+in:readme,description,topics`;
      return `https://${HOSTS.githubApi}/search/repositories?q=${asked}&sort=stars&per_page=10`;
    },
    accept: "application/vnd.github+json",
    list: "items",
    hitOf(item, deps) {
      const repo = plain(item.full_name);
      const name = plain(item.name);
      if (!repo || !name) return null;
      return {
        ref: repo,
        slug: name.toLowerCase(),
        name,
        description: plain(item.description),
        registry: "github",
        repo,
        canonicalUrl: plain(item.html_url) || pageAt(HOSTS.github, repo),
        ...countOf(item.stargazers_count),
        upstreamAudit: noAudit(deps),
      };
    },
  },
};

/** The repository that an address leads to, if it leads to one. */
function repoOf(address: string): string | null {
  const url = URL.parse(address);
  if (!url || !isHost(url.hostname, HOSTS.github)) return null;
  const [owner, repo] = url.pathname.split("/").filter(Boolean);
  return owner && repo ? `${owner}/${repo.replace(/\.git$/, "")}` : null;
}

/** Looks for skills in public registries. Those that can't be asked are named beside the others' hits. */
export async function searchExternalSkills(
  given: string,
  options: { source?: SkillRegistry | "all"; limit?: number; signal?: AbortSignal } = {},
  deps: SkillSourceDeps = {},
) {
  const query = given.trim();
  if (!query) throw new SkillSourceError("invalid_input", "Search query is required.");
  const { source = "all", limit = USUAL_LIMIT, signal } = options;
  const hits: ExternalSkillHit[] = [];
  const partialErrors: string[] = [];

  async function ask(names: SkillRegistry[]) {
    const asked = names.map((name) => askRegistry(REGISTRIES[name], query, deps, signal));
    for (const [at, answer] of (await Promise.allSettled(asked)).entries()) {
      if (answer.status === "fulfilled") hits.push(...answer.value);
      else
        partialErrors.push(
          `${REGISTRIES[names[at] ?? "github"].label}: ${messageOf(answer.reason)}`,
        );
    }
  }
  await ask(source === "all" ? ["skills-sh", "clawhub"] : [source]);
  if (source === "all" && hits.length < ENOUGH_HITS) await ask(["github"]);

  const scored = onceEach(hits).map((hit) => ({ hit, score: hitScore(query, hit) }));
  const most = Math.min(Math.max(Math.floor(limit), 1), MAX_LIMIT);
  const results = scored.sort((a, b) => b.score - a.score).slice(0, most);
  return { query, results: results.map(({ hit }) => hit), partialErrors };
}

async function askRegistry(
  { address, accept, list, hitOf }: Registry,
  query: string,
  deps: SkillSourceDeps,
  signal?: AbortSignal,
): Promise<ExternalSkillHit[]> {
  const limits = { maxBytes: MAX_SEARCH_BYTES, timeoutMs: SEARCH_TIMEOUT_MS };
  const asked = { ...limits, signal, ...(accept && { headers: { accept } }) };
  const answer = await guardedFetch(address(query), asked, deps);
  if (!isOk(answer)) throw new Error(`HTTP ${answer.status}`);
  const items = asList(asRecord(JSON.parse(answer.body.toString()))[list]);
  return items.flatMap((item) => hitOf(asRecord(item), deps) ?? []);
}

/** One skill may be known to several registries: the first speaks for all of them. */
function onceEach(hits: ExternalSkillHit[]): ExternalSkillHit[] {
  const found = new Map<string, ExternalSkillHit>();
  for (const hit of hits) {
    const key = dedupKeyForHit(hit);
    const known = found.get(key);
    const installs = Math.max(known?.installs ?? 0, hit.installs ?? 0);
    found.set(
      key,
      known
        ? {
            ...known,
            description: known.description || hit.description,
            installs: installs || undefined,
          }
        : hit,
    );
  }
  return [...found.values()];
}

export const dedupKeyForHit = ({ repo, slug, registry, ref }: ExternalSkillHit) =>
  (repo ? `github:${repo}#${slug}` : `${registry}:${ref}`).toLowerCase();

type Named = Pick<ExternalSkillHit, "slug" | "name" | "description">;

export function lexicalScore(query: string, { slug, name, description }: Named): number {
  const wanted = query.trim().toLowerCase();
  const names = [slug.toLowerCase(), name.toLowerCase()];
  const texts = [...names, description.toLowerCase()];
  const words = wanted.split(/\s+/).filter(Boolean);
  const isIn = (some: string[]) => (word: string) => some.some((text) => text.includes(word));
  if (names.includes(wanted)) return 1;
  if (names.some((one) => one.startsWith(wanted))) return 0.8;
  if (words.length > 0 && words.every(isIn(names))) return 0.7;
  return words.some(isIn(texts)) ? 0.45 : 0.25;
}

/** How likely it is the skill that was looked for, and a good one. */
export function hitScore(query: string, hit: ExternalSkillHit): number {
  const { installs = 0, description } = hit;
  const popularity = Math.min(1, Math.log10(1 + Math.max(0, installs)) / 6);
  const completeness = description.trim().length > 10 ? 0.1 : 0.04;
  return 0.45 * lexicalScore(query, hit) + 0.25 * popularity + trustIn(hit) + completeness;
}

function trustIn({ repo = "", upstreamAudit }: ExternalSkillHit): number {
  const { verdict, clawhubSuspicious } = upstreamAudit;
  if (verdict === "pass") return 0.2;
  if (isOfficialOwner(repo.split("/")[0] ?? "")) return 0.15;
  if (verdict === "warn") return -0.25;
  return verdict === "fail" || clawhubSuspicious ? -1 : 0;
}
