/*
 * Checks an unknown value part by part and gives back a copy without its `source`, or throws an
 * Error that says which part is wrong.
 */
import { isRecord } from "../../core/payloads/fields.ts";
import { BRAND_EDITING_SKILL_IDS } from "./editing-skills.ts";

const PLAYBOOK_SCHEMA = 3;

/** A brand as a project keeps it: all of it, but where it came from. */
export function readPlaybookSnapshot(value: unknown): Record<string, unknown> {
  if (!isRecord(value) || !hasBasics(value)) {
    throw new Error("Invalid brand: needs schema, id, name, version, method and blocks");
  }
  // The copy is shallow: the value passed in keeps its `source`, and nested parts are shared with
  // it.
  const { source: _, ...snapshot } = value;
  const { skills } = snapshot;
  if (skills !== undefined && !(Array.isArray(skills) && skills.every(isBrandSkill))) {
    throw new Error(`Invalid brand skills: ${BRAND_EDITING_SKILL_IDS.join(" / ")}`);
  }
  // Each of these may be left out, but one that is there has to be a record: null is refused.
  for (const field of ["preferences", "settings", "media"]) {
    const part = snapshot[field];
    if (part !== undefined && !isRecord(part)) throw new Error(`Invalid brand ${field}`);
  }
  return snapshot;
}

/**
 * An empty method and an empty `blocks` will do, while a name of blanks or a version of 1.5 will
 * not.
 */
function hasBasics({ schema, id, name, version, method, blocks }: Record<string, unknown>) {
  return (
    schema === PLAYBOOK_SCHEMA &&
    typeof id === "string" &&
    id !== "" &&
    typeof name === "string" &&
    name.trim() !== "" &&
    Number.isInteger(version) &&
    typeof method === "string" &&
    isRecord(blocks)
  );
}

const isBrandSkill = (skill: unknown) =>
  (BRAND_EDITING_SKILL_IDS as readonly unknown[]).includes(skill);
