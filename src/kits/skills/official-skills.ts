/*
 * Looks up a built-in skill by id and returns its text with title, description and topics. A
 * package's own SKILL.md comes first; an ability folded into another package is read from that
 * parent's reference pages.
 */
import { BASE_PACKAGE, FOLDED_ABILITIES, TAVREN_PACKAGES } from "../../core/skill-names.ts";
import { frontmatter, splitFrontmatter, withoutMark } from "../../skills/front-matter.ts";
import type { SkillStore } from "../../skills/skill-store.ts";

export type OfficialSkill = {
  id: string;
  title: string;
  description: string;
  body: string;
  /** The topics of its further pages. */
  references: string[];
};

/**
 * The first line that begins with "# ", wherever it stands in the body.
 */
const headingOf = (body: string) => /^# (.+)$/m.exec(body)?.[1]?.trim();

/** One of the product's own skills; null for what is none or isn't here. */
export async function builtIn(
  store: Pick<SkillStore, "read" | "files">,
  id: string,
): Promise<OfficialSkill | null> {
  const parent = FOLDED_ABILITIES.get(id);
  if (!parent && (id === BASE_PACKAGE || !TAVREN_PACKAGES.includes(id))) return null;
  const own = await store.read(`${id}/SKILL.md`);
  if (own) {
    const text = String(own);
    const { body } = splitFrontmatter(text);
    const { description } = frontmatter(text);
    // Only pages directly in references count: "x/references/cuts.md" gives "cuts", while
    // "x/references/old/cuts.md" is left out.
    const pages = (await store.files(id)).map((path) => path.split("/"));
    const references = pages.flatMap(([, folder, page = "", deeper]) =>
      folder === "references" && deeper === undefined && page.endsWith(".md")
        ? [page.slice(0, -".md".length)]
        : [],
    );
    return { id, title: headingOf(body) ?? id, description, body, references };
  }
  // A reference page has no description taken from front matter here, so its title serves as both.
  const page = parent && (await store.read(referencePath(parent, id)));
  if (!page) return null;
  const body = withoutMark(String(page)).trim();
  const title = headingOf(body) ?? id;
  return { id, title, description: title, body, references: [] };
}

export const referencePath = (id: string, topic: string) => `${id}/references/${topic}.md`;
