/*
 * These tests run validateAuthoredSkill on one draft that draws no warnings and on variants that
 * each replace some of its fields. A variant must yield exactly the listed codes, in the order in
 * which the checks report them. Prompts have a test of their own, as their result comes apart from
 * the warnings.
 */
import assert from "node:assert/strict";
import test from "node:test";
import { validateAuthoredSkill } from "./authored-checks.ts";

const good = {
  name: "Film grain",
  description: "Adds film grain; use it for old-looking clips.",
  body: "Open references/looks.md first.",
};

// The 7 lines are two rules of dashes, two fields, the blank line, the body and the empty piece
// after the last line break. The 122 characters include the quotes around both values.
test("a good draft hears nothing, and how long it is", () => {
  assert.deepEqual(validateAuthoredSkill(good), { lineCount: 7, charCount: 122, warnings: [] });
});

/**
 * In the row with lacking files, the script and the folder each give a warning, while the web link
 * gives none.
 */
const drafts: [name: string, draft: object, codes: string[]][] = [
  ["19 letters to say what for", { description: "a".repeat(19) }, ["description_too_short"]],
  ["20", { description: "a".repeat(20) }, []],
  ["a tag in it", { description: "Adds <b>grain</b> to clips" }, ["description_angle_brackets"]],
  ["something left to do", { body: "[TODO: x]" }, ["todo_placeholder"]],
  ["the same as an example", { body: "````\n```\n[TODO: x]\n```\n````\nok" }, []],
  [
    "files that it lacks",
    { body: "See [a](./scripts/a.sh#x), `assets/b/` and [c](https://c.org)" },
    ["broken_relative_link", "broken_relative_link"],
  ],
  [
    "files that it has",
    { body: "[a](references/a.md?x)", files: [{ path: " references/a.md", content: "" }] },
    [],
  ],
  ["a path of this computer", { body: "```\n/home/ann/films\n```" }, ["hardcoded_local_path"]],
  ["one project's clip", { body: "Cut clip_a1b2c3d4." }, ["one_off_project_id"]],
  ["a taken name", { existingSlugs: ["film-grain"] }, ["slug_collision"]],
];
for (const [name, draft, codes] of drafts) {
  test(`a draft with ${name}`, () => {
    const { warnings } = validateAuthoredSkill({ ...good, ...draft });
    assert.deepEqual(
      warnings.map(({ code }) => code),
      codes,
    );
  });
}

// The blank prompt is dropped, so four prompts give three results.
test("prompts are told from others by the words that they share", () => {
  const testPrompts = [
    "Make it look OLD, with grain",
    "help me with this",
    " ",
    "给视频加胶片颗粒",
  ];
  const draft = { ...good, description: "Adds film grain 胶片颗粒 to old clips", testPrompts };
  assert.deepEqual(
    validateAuthoredSkill(draft).triggerCheck?.map(({ matchedTokens }) => matchedTokens),
    [["old", "grain"], [], ["胶片", "片颗", "颗粒"]],
  );
});
