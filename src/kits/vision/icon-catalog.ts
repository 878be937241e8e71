/*
 * Turns icon names into SVG text, and answers each name it can't find with the closest names of
 * the same set. A lookup first loads the set of its kind, which stays in memory for later lookups,
 * then resolves each name directly or through an alias. Names that lead nowhere are scored against
 * the names of the whole set.
 */
import { readFile } from "node:fs/promises";
import { fileURLToPath } from "node:url";

/**
 * Stands in for the width or height of a set that doesn't give its own.
 */
const SIZE = 24;
const SUGGESTIONS = 6;

type Kind = "icon" | "brand";
/** A published set, as far as it is used here. */
export type IconSet = {
  icons: Record<string, { body: string }>;
  aliases?: Record<string, { parent: string }>;
  width?: number;
  height?: number;
};
/**
 * The names are split at their hyphens once per load, so that suggestions needn't split a whole
 * set again for each miss.
 */
type LoadedSet = IconSet & { parts: [name: string, parts: string[]][] };

export type FoundIcons = {
  icons: { name: string; svg: string }[];
  misses: { name: string; suggestions: string[] }[];
};

/** Finds icons by their names in sets that are large, and so read when first asked for. */
export function iconCatalog(read: (kind: Kind) => Promise<IconSet>) {
  // Holds promises rather than loaded sets, so that lookups that come while a set is being read
  // share that one read.
  const sets = new Map<Kind, Promise<LoadedSet>>();

  function loadSet(kind: Kind): Promise<LoadedSet> {
    const known = sets.get(kind);
    if (known) return known;
    const loading = read(kind).then((set) => {
      const names = Object.keys(set.icons);
      return { ...set, parts: names.map((name): [string, string[]] => [name, name.split("-")]) };
    });
    sets.set(kind, loading);
    // A failed read is forgotten, so the next lookup tries again. The callers that waited for it
    // still get the error, since they hold the promise itself.
    loading.catch(() => sets.delete(kind));
    return loading;
  }

  return async function lookupIcons(names: unknown[], kind?: unknown): Promise<FoundIcons> {
    const set = await loadSet(kind === "brand" ? "brand" : "icon");
    const found: FoundIcons = { icons: [], misses: [] };
    for (const given of names) {
      const asked = String(given).trim().toLowerCase();
      if (!asked) continue;
      const name = resolveName(set, asked);
      const icon = name === undefined ? undefined : set.icons[name];
      // An icon found through an alias carries its parent's name: "activity-square" comes back as
      // "square-activity".
      if (name && icon) found.icons.push({ name, svg: toSvg(set, icon.body) });
      else found.misses.push({ name: asked, suggestions: suggest(set, asked) });
    }
    return found;
  };
}

export const lookupIcons = iconCatalog(async (kind) => {
  const name = kind === "brand" ? "simple-icons" : "lucide";
  const file = fileURLToPath(import.meta.resolve(`@iconify-json/${name}/icons.json`));
  return JSON.parse(await readFile(file, "utf8"));
});

/**
 * Looks at own keys only, so that "constructor" doesn't find an inherited member. An alias is
 * followed for one step: its parent has to be an icon, not another alias.
 */
function resolveName({ icons, aliases = {} }: IconSet, name: string): string | undefined {
  if (Object.hasOwn(icons, name)) return name;
  const parent = Object.hasOwn(aliases, name) ? aliases[name]?.parent : undefined;
  return parent !== undefined && Object.hasOwn(icons, parent) ? parent : undefined;
}

/** As large as the text around it, and of its colour. */
function toSvg({ width = SIZE, height = SIZE }: IconSet, body: string): string {
  const box = `viewBox="0 0 ${width} ${height}" width="1em" height="1em"`;
  return `<svg xmlns="http://www.w3.org/2000/svg" ${box} aria-hidden="true">${body}</svg>`;
}

function suggest({ parts }: LoadedSet, asked: string): string[] {
  // Runs of other characters become one hyphen, and a hyphen at either end goes: "arrow right!"
  // turns into "arrow-right". What is then empty, as "?!" is, gets no suggestions.
  const query = asked.replace(/[^a-z0-9]+/g, "-").replace(/^-|-$/g, "");
  if (!query) return [];
  const tokens = query.split("-");

  function scoreOf(name: string, parts: string[]): number {
    // A name that begins with the query comes before one that contains it, and then come names
    // that share the beginnings of words. Shorter names win within each way of matching.
    if (name.startsWith(query)) return 100 - name.length;
    if (name.includes(query)) return 60 - name.length;
    const hits = tokens.filter((token) => parts.some((part) => part.startsWith(token))).length;
    return hits > 0 ? 10 * hits - 0.1 * name.length : 0;
  }

  return parts
    .map(([name, parts]) => ({ name, score: scoreOf(name, parts) }))
    .filter(({ score }) => score > 0)
    .sort((a, b) => b.score - a.score || a.name.localeCompare(b.name))
    .slice(0, SUGGESTIONS)
    .map(({ name }) => name);
}
