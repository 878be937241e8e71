/*
 * Tests OwnSkills on real folders in a temporary home, and parseSkillFrontmatter on plain strings.
 * skillHome gives a test its own list file and two folders to search, .claude before .agents,
 * which go away when the test's block ends. Within a test the steps build on each other: what was
 * put, added or forgotten earlier decides what a later listing or copy shows.
 */
import assert from "node:assert/strict";
import {
  mkdir,
  mkdtempDisposable,
  readdir,
  readFile,
  rm,
  symlink,
  truncate,
  writeFile,
} from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import test from "node:test";
import { parseSkillFrontmatter } from "./front-matter.ts";
import { OwnSkills } from "./own-skills.ts";

/** A home folder with the creator's own skills in it. */
async function skillHome() {
  const temp = await mkdtempDisposable(join(tmpdir(), "tavren-own-"));
  const at = (path: string) => join(temp.path, path);
  // The order of searchRoots is part of what is tested: of two found skills with one name, that in
  // .claude wins.
  const own = new OwnSkills({ file: at("own.json"), searchRoots: [at(".claude"), at(".agents")] });
  return {
    at,
    own,
    async put(path: string, content: string | Uint8Array) {
      await mkdir(dirname(at(path)), { recursive: true });
      await writeFile(at(path), content);
    },
    // A plus marks a skill that was added, so one comparison shows the names, their order and
    // where they came from.
    listed: async () => (await own.list()).map(({ name, added }) => (added ? `+${name}` : name)),
    // Hands on the disposal of the temporary folder, so `await using` on the home removes it even
    // when an assertion fails.
    [Symbol.asyncDispose]: () => temp[Symbol.asyncDispose](),
  };
}

test("skills that were added come before those that were found, and the earlier folder's first", async () => {
  await using home = await skillHome();
  await home.put(".agents/b/SKILL.md", "---\nname: zoom\n---\n");
  await home.put(".agents/cut/SKILL.md", "");
  // The same name as in .agents/cut, but with a description, by which the test below can tell
  // which of the two was kept. The file name in small letters counts as well.
  await home.put(".claude/cut/skill.md", "---\nname: cut\ndescription: first\n---\n");
  await home.put(".claude/creative-x/SKILL.md", "");
  await home.put(".claude/code-stage/SKILL.md", "");
  await home.put(".claude/.hidden/SKILL.md", "");
  // Lies outside both searched folders, so it shows up only once it is added.
  await home.put("mine/SKILL.md", "---\nname: zoom\n---\n");
  assert.deepEqual(await home.listed(), ["cut", "zoom"]);
  assert.equal((await home.own.list())[0]?.description, "first");

  // A link and the folder it leads to must count as one skill, listed by the real path.
  await symlink(home.at("mine"), home.at("link"));
  const { id } = await home.own.add(home.at("link"));
  await home.own.add(home.at("mine"));
  assert.deepEqual(await home.own.added(), [home.at("mine")]);
  // The added zoom hides the found one of that name but doesn't move ahead of cut. Forgetting it,
  // by the id that came from the link, brings the found one back.
  assert.deepEqual(await home.listed(), ["cut", "+zoom"]);
  await home.own.forget(id);
  assert.deepEqual(await home.listed(), ["cut", "zoom"]);
});

test("changes that overlap lose nothing, nor does a list that is damaged", async () => {
  await using home = await skillHome();
  const names = ["a", "b", "c", "d"];
  for (const name of names) await home.put(`${name}/SKILL.md`, "text");
  // All four start at once. If they each wrote back the list as they first read it, the last would
  // wipe out the others.
  await Promise.all(names.map((name) => home.own.add(home.at(name))));
  assert.deepEqual((await home.own.added()).sort(), names.map(home.at));

  // Without its last five characters the list is no longer whole JSON. Adding must still work, and
  // the damaged text must be kept aside unchanged.
  const damaged = (await readFile(home.at("own.json"), "utf8")).slice(0, -5);
  await home.put("own.json", damaged);
  await home.own.add(home.at("a"));
  const aside = (await readdir(home.at("."))).find((name) => name.startsWith("own.unreadable-"));
  assert.equal(await readFile(home.at(String(aside)), "utf8"), damaged);

  // A folder in place of the list can't be read at all, which isn't the same as damage: the add
  // has to fail rather than start a new list.
  await rm(home.at("own.json"));
  await mkdir(home.at("own.json"));
  await assert.rejects(home.own.add(home.at("a")), /EISDIR/);
});

const K256 = 256 * 1024;
/**
 * What is wrong, the files of the folder, then the reason and message of the error. The limit is
 * 262144 bytes, so the third case has 262145.
 */
const refusals: [string, Record<string, string | Uint8Array>, string, string][] = [
  ["no instructions", { "a.md": "" }, "not-a-skill", "the folder has no SKILL.md"],
  ["blank", { "SKILL.md": " \n" }, "empty-skill", "SKILL.md is empty"],
  ["a byte too long", { "SKILL.md": "a".repeat(K256 + 1) }, "skill-too-large", "skill-too-large"],
  [
    "no text",
    { "SKILL.md": new Uint8Array([0xff]) },
    "invalid-skill",
    "SKILL.md is not valid UTF-8 text",
  ],
  [
    "a bell",
    { "SKILL.md": "a\x07" },
    "invalid-skill",
    "SKILL.md contains invalid control characters",
  ],
];
for (const [what, files, reason, message] of refusals) {
  test(`a folder is refused: ${what}`, async () => {
    await using home = await skillHome();
    for (const [path, content] of Object.entries(files)) await home.put(`x/${path}`, content);
    await assert.rejects(home.own.add(home.at("x")), { name: "NotASkill", reason, message });
  });
}

test("an agent gets a skill whole, under a name that no package has", async () => {
  await using home = await skillHome();
  await home.put("instructions.md", "linked");
  await home.put(".voice/a/b.txt", "b");
  await home.put(".voice/.git/config", "");
  await home.put(".voice/skill.md", "other");
  // SKILL.md may be a link, and the copy then holds the text it leads to. The link to passwd, the
  // .git folder and the second skill.md are missing from the copy.
  await symlink(home.at("instructions.md"), home.at(".voice/SKILL.md"));
  await symlink("/etc/passwd", home.at(".voice/passwd"));
  const skill = await home.own.add(home.at(".voice"));
  // The dot at the front is gone from the name of the copy.
  assert.equal(await home.own.copyInto(skill, home.at("target")), "own-voice");
  assert.deepEqual((await readdir(home.at("target/own-voice"), { recursive: true })).sort(), [
    "SKILL.md",
    "a",
    "a/b.txt",
  ]);
  assert.equal(await readFile(home.at("target/own-voice/SKILL.md"), "utf8"), "linked");

  // Truncating beyond the end makes the file longer, filled with zeros, so 200 MiB needn't be
  // written out. Size is checked at copying, after the skill was added.
  await truncate(home.at(".voice/a/b.txt"), 200 * 1024 * 1024);
  await assert.rejects(home.own.copyInto(skill, home.at("target")), /voice is too big to hand/);
});

test("an agent gets a skill that a Mac has named under the name that it will write", async () => {
  await using home = await skillHome();
  // NFD splits é into a letter and a mark, and Korean syllables into their parts. The name looks
  // the same but is another string, and the copy must bear the composed one.
  const asMacsDo = "자막 é".normalize("NFD");
  await home.put(`${asMacsDo}/SKILL.md`, "Big letters.");
  const skill = await home.own.add(home.at(asMacsDo));
  assert.equal(await home.own.copyInto(skill, home.at("target")), "자막 é");
});

/**
 * Only the fields named in a case are compared. A head that isn't closed gives neither name nor
 * body, a later --- stays in the body, `name : x` doesn't replace the name before it, and lines
 * folded by >- are joined with a space.
 */
const heads: [string, string, Partial<ReturnType<typeof parseSkillFrontmatter>>][] = [
  ["none", "# A\n", { hasFrontmatter: false, closed: false, body: "# A" }],
  ["never closed", "---\nname: a\n", { hasFrontmatter: true, closed: false, name: "", body: "" }],
  ["an empty one", "---\n---\nb\n---\n", { closed: true, name: "", body: "b\n---" }],
  [
    "of another system",
    "\uFEFF---\r\nname: \"a 'b'\"\r\nname : x\r\ndefault_prompt: go\r\n---\r\n\r\nb",
    { closed: true, name: "a 'b'", defaultPrompt: "go", body: "b" },
  ],
  [
    "over several lines",
    "---\ndescription: >-\n  one\n\ttwo\nname: a\n---",
    { description: "one two", name: "a" },
  ],
];
for (const [what, text, expected] of heads) {
  test(`front matter: ${what}`, () =>
    assert.partialDeepStrictEqual(parseSkillFrontmatter(text), expected));
}
