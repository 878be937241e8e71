/*
 * Runs a table of commands against the handlers that importing project-direction.ts puts into the
 * shared extension map. Each row holds the semantics before, the command, and what has to come
 * out: the semantics after, the very same document, or the path and message of a failure. Each row
 * also checks that the document passed in stays untouched.
 */
import assert from "node:assert/strict";
import test from "node:test";
import {
  EDITOR_COMMAND_EXTENSIONS,
  type EditorDocument,
  type HostCommand,
} from "./command-extensions.ts";
import "./project-direction.ts";

/**
 * Just enough to be accepted, so a row that adds or breaks one field shows the effect of that
 * field alone.
 */
const brand = { schema: 3, id: "b", name: "Sea", version: 2, method: "", blocks: {} };
const needs = "Invalid brand: needs schema, id, name, version, method and blocks";
/**
 * Spelt out here, so adding, removing or moving a skill that brands may have fails the row that
 * expects this text.
 */
const skills = "Invalid brand skills: cover / graphics / captions / rough-cut / b-roll / sound";
/**
 * The first item shows that `kind` survives a patch while the former answer goes; the second shows
 * that status and answer may be missing beforehand. Rows share this array, so a handler that wrote
 * into it would spoil later rows as well.
 */
const items = [{ id: "a", kind: "fact", status: "open", answer: "no" }, { id: "b" }];

const same = Symbol("the very same document");
/**
 * The expected semantics are the whole of them, so fields that the command does not touch, like
 * `other`, have to be repeated.
 */
const cases: [
  semantics: Record<string, unknown>,
  command: HostCommand & { type: string },
  expected: Record<string, unknown> | typeof same | [path: string, message: string],
][] = [
  [
    { handoff: items, other: 1 },
    { type: "handoff.patch", id: "a", status: "confirmed", answer: "  " },
    { handoff: [{ id: "a", kind: "fact", status: "confirmed" }, { id: "b" }], other: 1 },
  ],
  [{ handoff: items }, { type: "handoff.patch", id: "a", status: "open", answer: " no " }, same],
  [
    { handoff: items },
    { type: "handoff.patch", id: "b", status: "changed", answer: `${"x".repeat(399)}👍` },
    { handoff: [items[0], { id: "b", status: "changed", answer: "x".repeat(399) }] },
  ],
  [
    { handoff: items },
    { type: "handoff.patch", id: "c", status: "done" },
    ["id", "No confirm item c."],
  ],
  [
    { handoff: items },
    { type: "handoff.patch", id: "a", status: "done" },
    ["status", "Status is open, confirmed or changed."],
  ],
  [
    {},
    { type: "editingSkills.set", ids: ["sound", "cover", "sound"] },
    { editingSkills: ["cover", "sound"] },
  ],
  [{}, { type: "editingSkills.set", ids: [] }, { editingSkills: [] }],
  [{ editingSkills: ["cover"] }, { type: "editingSkills.set", ids: ["cover"] }, same],
  [
    {},
    { type: "editingSkills.set", ids: ["cover", "zoom"] },
    ["ids", "Unknown editing skills: zoom."],
  ],
  [
    { skillId: "auto" },
    { type: "brand.set", brand: { ...brand, skillId: "talk", source: "web" } },
    { brand: { ...brand, skillId: "talk" }, skillId: "talk" },
  ],
  [
    { skillId: "mine" },
    { type: "brand.set", brand: { ...brand, skillId: "talk" } },
    { brand: { ...brand, skillId: "talk" }, skillId: "mine" },
  ],
  [{ brand, skillId: "auto" }, { type: "brand.set", brand: { ...brand, source: "disk" } }, same],
  [{}, { type: "brand.set", brand: null }, { brand: null }],
  [{ brand: null }, { type: "brand.set", brand: null }, same],
  [{}, { type: "brand.set" }, ["brand", needs]],
  [{}, { type: "brand.set", brand: { ...brand, schema: 2 } }, ["brand", needs]],
  [{}, { type: "brand.set", brand: { ...brand, name: " " } }, ["brand", needs]],
  [{}, { type: "brand.set", brand: { ...brand, version: 1.5 } }, ["brand", needs]],
  [{}, { type: "brand.set", brand: { ...brand, blocks: [] } }, ["brand", needs]],
  [{}, { type: "brand.set", brand: { ...brand, skills: ["voice-cleanup"] } }, ["brand", skills]],
  [{}, { type: "brand.set", brand: { ...brand, media: null } }, ["brand", "Invalid brand media"]],
  [{}, { type: "skill.set", skillId: "s".repeat(120) }, { skillId: "s".repeat(120) }],
  [{}, { type: "skill.set", skillId: "s".repeat(121) }, ["skillId", "Skill id is required."]],
  [{}, { type: "skill.set", skillId: "   " }, ["skillId", "Skill id is required."]],
];
for (const [semantics, command, expected] of cases) {
  // Both parts are cut, since some commands hold hundreds of characters.
  test(`${JSON.stringify(command).slice(0, 120)} on ${JSON.stringify(semantics).slice(0, 60)}`, () => {
    const document: EditorDocument = { semantics };
    const before = structuredClone(document);
    // Without a registered handler the result is undefined, which fails in each of the three
    // branches below.
    const result = EDITOR_COMMAND_EXTENSIONS.get(command.type)?.(document, command);
    assert.deepEqual(document, before);
    // A list stands for a failure and the symbol for identity. That second case needs `equal`,
    // because `deepEqual` would also accept a copy with the same content.
    if (Array.isArray(expected)) {
      const [path, message] = expected;
      const error = { code: "invalid-command", message, path };
      assert.deepEqual(result, { ok: false, document, error });
    } else if (expected === same) assert.equal(result?.document, document);
    else assert.deepEqual(result?.document, { semantics: expected });
  });
}
