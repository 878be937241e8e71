/** The commands by which a creator says where a project is to go. */
import { readPlaybookSnapshot } from "./brand-snapshot.ts";
import {
  type CommandHandler,
  type CommandResult,
  commandFailure,
  type EditorDocument,
  emptyCommandReceipt,
  type HostCommand,
  registerEditorCommandExtension,
} from "./command-extensions.ts";
import { EDITING_SKILL_IDS } from "./editing-skills.ts";
import { structuralEqual } from "./structural-equal.ts";

/**
 * A project with this skill id counts as one that has not chosen, just like one with no skill id.
 */
const STUDIO_AUTO_SKILL_ID = "auto";
const DEFAULT_BRAND_SKILL_ID = "auto";
/**
 * Counted in UTF-16 units after trimming. A longer answer is cut, whereas a skill id that is too
 * long is refused.
 */
const MAX_ANSWER_LENGTH = 400;
const MAX_SKILL_ID_LENGTH = 120;
const STATUSES: readonly unknown[] = ["open", "confirmed", "changed"];

type ConfirmItem = { id: unknown; status?: unknown; answer?: unknown };

/**
 * Where every handler ends when it succeeds. The change is laid over the semantics field by field:
 * a field it names is replaced whole, the others stay. If all its fields already say the same, the
 * given document itself is returned.
 */
function changed(
  document: EditorDocument,
  { type }: HostCommand,
  change: Readonly<Record<string, unknown>>,
): CommandResult {
  const semantics = document.semantics ?? {};
  const isSame = Object.entries(change).every(
    ([field, value]) => field in semantics && structuralEqual(semantics[field], value),
  );
  return {
    ok: true,
    document: isSame ? document : { ...document, semantics: { ...semantics, ...change } },
    receipt: emptyCommandReceipt(String(type)),
  };
}

/** The creator's answer to an item of the confirm list; without one, a former answer goes. */
const patchHandoffItem: CommandHandler = (document, command) => {
  const { id, status } = command;
  const handoff = (document.semantics?.handoff ?? []) as readonly ConfirmItem[];
  // An unknown id gives -1, and `handoff[-1]` is undefined, so the check below stops it. Without
  // that check, `with(-1, …)` would replace the last item.
  const at = handoff.findIndex((item) => item.id === id);
  const former = handoff[at];
  if (!former) return commandFailure(document, "id", `No confirm item ${id}.`);
  if (!STATUSES.includes(status)) {
    return commandFailure(document, "status", "Status is open, confirmed or changed.");
  }
  // The former answer is taken out first, so a command with a missing or blank answer removes it;
  // other fields of the item are kept.
  const { answer: _, ...item } = former;
  const answer = answerOf(command.answer);
  const patched = answer ? { ...item, status, answer } : { ...item, status };
  return changed(document, command, { handoff: handoff.with(at, patched) });
};

/**
 * With 399 letters and one emoji of two units the text has 401; the slice keeps 400 and ends in
 * half an emoji, which the pattern drops, leaving 399.
 */
function answerOf(value: unknown): string {
  if (typeof value !== "string") return "";
  // A character that the limit would halve stays away.
  return value
    .trim()
    .slice(0, MAX_ANSWER_LENGTH)
    .replace(/[\ud800-\udbff]$/, "");
}

const setEditingSkills: CommandHandler = (document, command) => {
  const ids = command.ids as readonly unknown[];
  const unknown = ids.filter((id) => !(EDITING_SKILL_IDS as readonly unknown[]).includes(id));
  if (unknown.length) {
    return commandFailure(document, "ids", `Unknown editing skills: ${unknown.join(", ")}.`);
  }
  // Going through the known ids gives a fixed order and drops duplicates: sound, cover, sound
  // becomes cover, sound. The same choice in another order is therefore no change.
  const editingSkills = EDITING_SKILL_IDS.filter((id) => ids.includes(id));
  return changed(document, command, { editingSkills });
};

/** A project without a skill of its own takes that of its brand. */
const setProjectBrand: CommandHandler = (document, command) => {
  // Null takes the brand away and skips the check; a command without the field is an error.
  let brand: ReturnType<typeof readPlaybookSnapshot> | null;
  try {
    brand = command.brand === null ? null : readPlaybookSnapshot(command.brand);
  } catch (error) {
    return commandFailure(document, "brand", (error as Error).message || "Brand is invalid.");
  }
  const current = document.semantics?.skillId;
  const isFree = current === undefined || current === STUDIO_AUTO_SKILL_ID;
  // Without a brand the skill id stays, even one that an earlier brand brought.
  if (!brand || !isFree) return changed(document, command, { brand });
  // A skill id other than "auto" that is taken here counts as the project's own from then on, so a
  // later brand does not replace it.
  return changed(document, command, { brand, skillId: brand.skillId ?? DEFAULT_BRAND_SKILL_ID });
};

const setProjectSkill: CommandHandler = (document, command) => {
  const { skillId } = command;
  // Only the test for blanks trims: the id is stored as given, and its outer spaces count towards
  // the limit.
  const isId =
    typeof skillId === "string" && skillId.trim() !== "" && skillId.length <= MAX_SKILL_ID_LENGTH;
  if (!isId) return commandFailure(document, "skillId", "Skill id is required.");
  return changed(document, command, { skillId });
};

const HANDLERS = new Map<unknown, CommandHandler>([
  ["handoff.patch", patchHandoffItem],
  ["editingSkills.set", setEditingSkills],
  ["brand.set", setProjectBrand],
  ["skill.set", setProjectSkill],
]);

const carryOut: CommandHandler = (document, command) => {
  const handler = HANDLERS.get(command.type);
  if (!handler) throw new Error("Unexpected host command");
  return handler(document, command);
};

// Runs on import, so the commands exist only once this module has been loaded.
for (const type of HANDLERS.keys()) registerEditorCommandExtension(type as string, carryOut);
