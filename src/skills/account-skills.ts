/*
 * Fetches the signed-in creator's skills from the site and turns its loosely shaped answers into
 * strict ones. Both calls go through the same steps: check the status, take the JSON apart, then
 * pass each skill through one schema that drops what can't be used. Nothing is kept between calls.
 */
import { z } from "zod";
import { isAccountSkillId } from "../core/skill-names.ts";
import type { SiteGet } from "./site-get.ts";

export type AccountSkill = {
  id: string;
  title: string;
  description: string;
  body: string;
  summary?: string;
  defaultPrompt?: string;
};
export type AccountSkillRow = { id: string; title: string; line: string; defaultPrompt?: string };

/**
 * A missing or wrongly typed text becomes empty instead of failing the skill; the fields that must
 * not be blank are refined afterwards.
 */
const text = z.string().catch("");
const trimmed = text.transform((value) => value.trim());
/**
 * The title is trimmed before its check, so a title of spaces is refused. The body is trimmed just
 * for the check and keeps its own white space.
 */
const SentSkill = z.object({
  id: z.string().refine(isAccountSkillId),
  status: z.literal("active"),
  title: trimmed.refine(Boolean),
  body: text.refine((body) => body.trim()),
  description: trimmed,
  summary: trimmed,
  defaultPrompt: trimmed,
});
type SentSkill = z.infer<typeof SentSkill>;

/** The skills that the creator keeps in their account at the site. They are asked for each time. */
export class AccountSkills {
  #get: SiteGet;

  constructor({ get }: { get: SiteGet }) {
    this.#get = get;
  }

  /** None while nobody is signed in. */
  async list(): Promise<AccountSkillRow[]> {
    const answer = await this.#get("/api/me/skills");
    // Signed out counts as an empty list here, whereas read throws on the same status.
    if (answer.status === 401) return [];
    if (!answer.ok) {
      throw new Error(`the account's skills could not be listed (${answer.status})`);
    }
    const { skills } = await bodyOf(answer);
    if (!Array.isArray(skills)) return [];
    // Each entry is judged alone, so one malformed skill doesn't cost the others.
    return skills
      .map(usable)
      .filter((skill) => skill !== null)
      .map(asRow);
  }

  async read(id: string): Promise<AccountSkill | null> {
    // The id becomes part of the request path, so it must be checked before the request is built.
    if (!isAccountSkillId(id)) return null;
    const answer = await this.#get(`/api/me/skills/${id}`);
    if (answer.status === 404) return null;
    if (!answer.ok) {
      throw new Error(`the skill could not be read from the Tavren account (${answer.status})`);
    }
    const skill = usable((await bodyOf(answer)).skill);
    if (!skill) return null;
    const { title, description, body, summary, defaultPrompt } = skill;
    // An empty summary or prompt is left out, so callers can test for its presence.
    return {
      id: skill.id,
      title,
      description,
      body,
      ...(summary && { summary }),
      ...(defaultPrompt && { defaultPrompt }),
    };
  }
}

async function bodyOf(answer: Response): Promise<{ skills?: unknown; skill?: unknown }> {
  const body = await answer.json();
  // Object(null) would give an empty object and pass for an empty list, so null must fail first.
  // Other plain values are wrapped and simply lack the fields.
  if (body === null) throw new Error("the site answered without the account's skills");
  return Object(body);
}

function usable(sent: unknown): SentSkill | null {
  return SentSkill.safeParse(sent).data ?? null;
}

function asRow({ id, title, summary, description, defaultPrompt }: SentSkill): AccountSkillRow {
  return { id, title, line: summary || description, ...(defaultPrompt && { defaultPrompt }) };
}
