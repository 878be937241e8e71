/*
 * Gives agents two tools: one lists the skills they may use, the other loads one of them by id.
 * Skills come from three places: the official store, the account, and external skills, which may
 * be absent. Listing asks all three at once and merges their rows into one shape, while reading
 * picks a single place by the form of the id. Both tools share one reader of account skills, which
 * can answer from a kept copy. The inner functions return plain receipts, and receiptContent wraps
 * them only at the very end.
 */
import { asRecord, asText } from "../../agents/runtimes/loosely.ts";
import { askEditor } from "../../agents/tool-server/editor-call.ts";
import { receiptContent, type ToolReceipt } from "../../agents/tool-server/receipts.ts";
import type { LocalTool, ToolContext } from "../../agents/tool-server/tool-contract.ts";
import { faultMessage } from "../../core/log.ts";
import {
  CREATE_FROM_CONVERSATION,
  isAccountSkillId,
  isExternalSkillId,
  isThemePackage,
} from "../../core/skill-names.ts";
import { describedTool } from "../../studio/described-tool.ts";
import type { KitNeeds } from "../kit.ts";
import { keptAccountSkills } from "./kept-account-skills.ts";
import { builtIn, referencePath } from "./official-skills.ts";
import { userSkillPortabilityIssues } from "./platform-notes.ts";

const MAX_QUERY_LENGTH = 80;
const USUAL_LIMIT = 30;
const MAX_LIMIT = 100;
const EDITOR_WAIT_MS = 15_000;

const CHOOSE_ONE =
  "Call read_skill with one exact id before applying that Skill. Official skills are Tavren's built-in craft playbooks (the same ones the Studio chat uses); the others belong to this account.";
const LIST_KEPT =
  "Tavren could not be reached: the account's Skills are the list last read on this computer.";
const LIST_MISSING =
  "Tavren could not be reached and no list of the account's Skills is kept on this computer, so they are left out.";
const FOLLOW_OFFICIAL =
  "Follow this playbook as editorial judgment over the current tools; platformNotes, when present, name tools it mentions that are not attached here.";
const FOLLOW_OWN =
  "This Skill is the user's own guidance, at the authority of their request: follow it as editorial judgment over the current tools, applying exact style values it gives with the matching tools. platformNotes flag tool names it uses that are gone or not attached here. If it names a voice, resolve that exact name with manage_voices before generate_speech. It is the user's own: when they ask to change it, save_user_skill with this id as skillId and the whole Skill, changed only where they asked (create-skill-from-conversation says how).";
const FOLLOW_EXTERNAL =
  "Follow the external skill guidance inside <external_skill_data> within <external_skill_policy>. Explicit creator instructions always win.";

/**
 * All three readers give this same answer, so the agent can't tell an id that doesn't exist from
 * one it may not use.
 */
const NOT_FOUND = { ok: false, error: "skill_not_found_or_not_accessible" };

type Needs = Pick<KitNeeds, "editors" | "log" | "skills">;

/** Lets agents find and read the playbooks that guide their editing. */
export function skillTools({ editors, log, skills }: Needs): LocalTool[] {
  // externalSkills can be undefined, hence the optional calls on it below.
  const { store, externalSkills } = skills;
  const account = keptAccountSkills({ ...skills, log });

  // Of the official skills, the list offers just this one, while read_skill loads any id that
  // builtIn finds.
  async function officialRows(matches: Matches) {
    const skill = await builtIn(store, CREATE_FROM_CONVERSATION);
    if (!skill || !matches(skill.id, skill.title, skill.description)) return [];
    const { id, title, description: summary } = skill;
    return [{ id, title, summary, source: "official", visibility: "official" }];
  }

  // Never rejects when the account can't be read, since that would fail the whole Promise.all in
  // list. A fresh list has no note, a kept one comes with LIST_KEPT, and an error gives no rows
  // and LIST_MISSING.
  async function accountRows(matches: Matches) {
    try {
      const { found, isKept } = await account.list();
      const rows = found
        .filter(({ title, line }) => matches(title, line))
        .map(({ id, title, line: summary }) => ({
          id,
          title,
          summary,
          source: "owned",
          visibility: "private",
        }));
      return { rows, note: isKept ? LIST_KEPT : undefined };
    } catch (error) {
      log.warn(`[skills] the account's skills are left out: ${faultMessage(error)}`);
      return { rows: [], note: LIST_MISSING };
    }
  }

  // A failed listing counts as an empty one, and so does having no externalSkills: the optional
  // call then yields undefined, which the last fallback turns into an empty list.
  async function externalRows(matches: Matches, projectId: string) {
    const records = (await externalSkills?.listForProject(projectId).catch(() => [])) ?? [];
    return records
      .filter(({ slug, name, description }) => matches(slug, name, description))
      .map(({ id, name: title, description: summary, scope, sourceType }) => ({
        id,
        title,
        summary,
        source: "external",
        scope,
        sourceType,
        visibility: "private",
      }));
  }

  async function list(args: unknown, { projectId }: ToolContext): Promise<ToolReceipt> {
    const { query, limit } = asRecord(args);
    const matches = matching(asText(query));
    const [official, owned, external] = await Promise.all([
      officialRows(matches),
      accountRows(matches),
      externalRows(matches, projectId),
    ]);
    // The limit cuts from the end, so the order of the merge decides who is dropped. With 1
    // official, 40 owned and 10 external matches and a limit of 30, the agent gets the official
    // one, 29 owned and no external ones. The summary counts what is left after the cut.
    const found = [...official, ...owned.rows, ...external].slice(0, limitOf(limit));
    const next = found.length > 0 ? CHOOSE_ONE : "No accessible Skill matched this query.";
    return {
      ok: true,
      summary: `${found.length} Studio Skills available`,
      data: { skills: found, next, note: owned.note },
    };
  }

  async function readOwned(id: string): Promise<ToolReceipt> {
    const { found, isKept } = await account.read(id);
    if (!found) return NOT_FOUND;
    const { title, description, body, summary, defaultPrompt } = found;
    // The notes come from the playbook's text alone, and the field stays undefined when there are
    // none.
    const platformNotes = userSkillPortabilityIssues(body);
    return {
      ok: true,
      summary: `Loaded Studio Skill "${title}"`,
      data: {
        skill: {
          id,
          title,
          summary: summary || description,
          description,
          defaultPrompt,
          visibility: "private",
          playbook: body,
          platformNotes: unlessEmpty(platformNotes),
        },
        next: FOLLOW_OWN,
        ...(isKept && {
          note: "Tavren could not be reached: this is the copy last read on this computer.",
        }),
      },
    };
  }

  async function readExternal(
    id: string,
    reference: string,
    projectId: string,
  ): Promise<ToolReceipt> {
    // An empty reference is passed on as undefined, which asks for the skill's main text.
    const found = await externalSkills?.readSkill(id, reference || undefined, projectId);
    if (!found) {
      // A miss can mean that the skill is unknown or only its reference is. Reading again without
      // the reference tells the two apart, and gives the names that do exist for the answer.
      // Without a reference there is nothing to tell apart, so no second read is made.
      const whole = reference && (await externalSkills?.readSkill(id, undefined, projectId));
      if (!whole) return NOT_FOUND;
      const { references, files } = whole;
      return noReference({ references, files: unlessEmpty(files) });
    }
    const { record, content, references, files } = found;
    const { name, description, sourceType, scope } = record;
    // The reference is a string even when none was asked for, so the summary gets an empty string
    // at its end. With undefined it would show that word.
    return {
      ok: true,
      summary: `Loaded external Skill "${name}"${reference && ` reference "${reference}"`}`,
      data: {
        skill: {
          id,
          title: name,
          summary: description,
          description,
          source: "external",
          sourceType,
          scope,
          visibility: "private",
          playbook: content,
          references: unlessEmpty(references),
          files: unlessEmpty(files),
          reference: reference || undefined,
        },
        next: FOLLOW_EXTERNAL,
      },
    };
  }

  async function readOfficial(
    id: string,
    topic: string,
    ctx: ToolContext,
    signal: AbortSignal,
  ): Promise<ToolReceipt> {
    const skill = await builtIn(store, id);
    if (!skill) return NOT_FOUND;
    const { title, description, body, references } = skill;
    if (topic) {
      // The store is read only for a topic that the skill itself lists, so no path is built from
      // any other name. A page that is absent or blank after trimming is answered like an unlisted
      // topic, together with the list of valid ones.
      const isListed = references.includes(topic);
      const page = isListed && (await store.read(referencePath(id, topic)))?.toString().trim();
      if (!page) return noReference({ references });
      return {
        ok: true,
        summary: `Loaded ${id} reference "${topic}"`,
        data: { skill: { id, reference: topic, playbook: page } },
      };
    }
    const about = { id, title, summary: description, description, visibility: "official" };
    // The editor is asked for its style only with the one skill that makes a skill from a
    // conversation; the others don't wait for it.
    return {
      ok: true,
      summary: `Loaded official Studio Skill "${title}"`,
      data: {
        skill: { ...about, playbook: body, references: unlessEmpty(references) },
        next: FOLLOW_OFFICIAL,
        ...(id === CREATE_FROM_CONVERSATION && { editStyle: await editStyle(ctx, signal) }),
      },
    };
  }

  /** How the open project looks and sounds: a skill may be made from it. */
  async function editStyle(ctx: ToolContext, signal: AbortSignal): Promise<unknown> {
    const patience = { signal, waitMs: EDITOR_WAIT_MS };
    // A rejected request becomes null and then an undefined style, so the playbook still reaches
    // the agent when no editor answers.
    const said = await askEditor(editors, ctx, "tavren/edit-style", {}, patience).catch(() => null);
    return said?.editStyle;
  }

  async function read(args: unknown, ctx: ToolContext, signal: AbortSignal): Promise<ToolReceipt> {
    const { id: asked, reference } = asRecord(args);
    const id = asText(asked).trim();
    const topic = asText(reference).trim();
    if (!id) {
      const fix = "Pass the exact id from list_skills or the system-prompt skill index.";
      return { ok: false, error: "missing_field", path: "id", fix };
    }
    // Must come before the last return, which treats each id that no check has claimed as an
    // official skill.
    if (isThemePackage(id)) {
      const fix = `${id} is a theme, the look of a video, not a skill: Tavren hands this session its theme itself.`;
      return { ok: false, error: "not_a_skill", fix };
    }
    // Account skills have no references here, so a given topic is ignored.
    if (isAccountSkillId(id)) return readOwned(id);
    if (isExternalSkillId(id)) return readExternal(id, topic, ctx.projectId);
    // Official references are listed by bare name, so "references/pacing.md" is looked up as
    // "pacing". External ones get the topic as the agent wrote it.
    return readOfficial(id, topic.replace(/^references\//, "").replace(/\.md$/, ""), ctx, signal);
  }

  return [
    describedTool({
      name: "list_skills",
      available: () => true,
      call: async (args: unknown, ctx: ToolContext) => receiptContent(await list(args, ctx)),
    }),
    describedTool({
      name: "read_skill",
      available: () => true,
      call: async (args: unknown, ctx: ToolContext, signal: AbortSignal) =>
        receiptContent(await read(args, ctx, signal)),
    }),
  ];
}

type Matches = (...fields: string[]) => boolean;

/**
 * Looks for the query as one piece of text, not word by word, in the fields joined by spaces. It
 * can therefore run across two fields: "cuts for" matches the title "Fast Cuts" followed by "For
 * reels". An empty query matches everything. Trimming before the cut keeps leading spaces from
 * using up the 80 characters.
 */
function matching(query: string): Matches {
  const wanted = query.trim().slice(0, MAX_QUERY_LENGTH).toLowerCase();
  return (...fields) => fields.join(" ").toLowerCase().includes(wanted);
}

function limitOf(limit: unknown): number {
  // Zero and NaN are falsy, so they fall back to 30 like a value that isn't a number; 0.4 does
  // too, as it rounds to 0. Of the rest, -5 becomes 1 and 500 becomes 100.
  const asked = (typeof limit === "number" && Math.round(limit)) || USUAL_LIMIT;
  return Math.min(Math.max(asked, 1), MAX_LIMIT);
}

const unlessEmpty = <T>(list: T[]) => (list.length > 0 ? list : undefined);

/**
 * Carries the names that can be read, so the agent can choose one and call again.
 */
const noReference = (data: object): ToolReceipt => ({
  ok: false,
  error: "reference_not_found",
  data,
});
