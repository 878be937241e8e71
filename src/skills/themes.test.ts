/*
 * Runs `Themes` against a source held in memory and real temporary folders, and checks both the
 * files that are written and the text that `themeBlock` makes of the result. The source can hold
 * back some files until it is synced, which lets a test tell stored themes from fetched ones.
 */
import assert from "node:assert/strict";
import { mkdir, mkdtempDisposable, readFile, stat, symlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import test from "node:test";
import { themeBlock } from "./theme-text.ts";
import { ThemeMissing, Themes } from "./themes.ts";

/**
 * Covers the awkward cases in one theme: a method that names a skill, a quoted one that names a
 * file, one whose key is not in `METHOD_KEYS`, and a colour list with quotes and blanks.
 */
const NOIR = `---
description: dark
methods:
  timeline: directing
  code: './code.md'
  print: ./print.md
colours: ground, "light", ,
---

# Noir
`;

/** Themes of a source that first has these files, and after a sync the others too. */
function themesOf(files: Record<string, string>, later: Record<string, string> = {}) {
  const stored = new Map(Object.entries(files));
  return new Themes({
    ensure: async () => {},
    async sync() {
      for (const [path, text] of Object.entries(later)) stored.set(path, text);
    },
    // Package names come from the first part of each path, and the set keeps a package with
    // several files from being named twice.
    names: async () => [...new Set(Array.from(stored.keys(), (path) => path.split("/")[0] ?? ""))],
    async read(path) {
      const text = stored.get(path);
      return text === undefined ? null : Buffer.from(text);
    },
    files: async (name) => [...stored.keys()].filter((path) => path.startsWith(`${name}/`)).sort(),
  });
}
const noir = (files: Record<string, string>) =>
  Object.fromEntries(
    Object.entries(files).map(([path, text]) => [`creative-style-noir/${path}`, text]),
  );

test("themes are listed as they are stored, or as the site has them now", async () => {
  const themes = themesOf(
    { ...noir({ "SKILL.md": "" }), "voice/SKILL.md": "" },
    { "creative-style-Film/SKILL.md": "" },
  );
  assert.deepEqual(await themes.list(), ["noir"]);
  // The voice package is no theme and is left out. Film comes first because the plain sort puts
  // capitals before small letters.
  assert.deepEqual(await themes.list({ fresh: true }), ["Film", "noir"]);
});

test("an agent gets a theme with its methods, files and the colours that were picked", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-theme-"));
  const files = {
    "SKILL.md": NOIR,
    "code.md": "---\nname: x\n---\nDraw it.",
    "print.md": "",
    VERSION: "",
    "fonts/a.txt": "a",
    ".git/config": "",
  };
  // Nothing is stored at first, so placing the theme succeeds only by way of the sync that a
  // missing SKILL.md sets off.
  const themes = themesOf({}, noir(files));
  const placed = await themes.place(temp.path, "noir", ["#101010", "#ff0044", "#00ff00"]);
  const folder = join(temp.path, ".tavren/themes");
  const file = join(folder, "noir.md");
  // The file print.md is in neither the methods nor the file list: its key is unknown, yet a file
  // named as a method doesn't count as an extra. VERSION and the hidden .git folder are left out
  // as well.
  assert.equal(
    themeBlock(placed),
    `<active_theme name="noir" file="${file}">
The creator chose this theme for the video: the look of everything you make for it, until they choose another. It comes with ways to make it here: on the timeline, read the skill directing; as code, read ${folder}/noir.code.md. Choose by what the creator asked for, read that one before you start, and follow it. The file keeps a copy of the theme. Its files are in ${folder}/noir: fonts/a.txt. The creator picked its colours: ground #101010, light #ff0044, #00ff00. Use them as they are.

# Noir
</active_theme>`,
  );
  assert.equal(await readFile(file, "utf8"), "# Noir\n");
  assert.equal(await readFile(join(folder, "noir.code.md"), "utf8"), "Draw it.\n");
  assert.equal(await readFile(join(folder, "noir/fonts/a.txt"), "utf8"), "a");

  // Any write or replacement would move the change time, so an equal value in nanoseconds shows
  // that placing the same text again leaves the file alone.
  const before = await stat(file, { bigint: true });
  const { colours } = await themes.place(temp.path, "noir");
  assert.equal((await stat(file, { bigint: true })).ctimeNs, before.ctimeNs);
  assert.deepEqual(colours, { roles: ["ground", "light"], picked: null });
  await assert.rejects(themes.place(temp.path, "gone"), new ThemeMissing("gone"));
});

test("a plain theme is only a look", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-theme-"));
  const placed = await themesOf(noir({ "SKILL.md": "Dark." })).place(temp.path, "noir");
  const file = join(temp.path, ".tavren/themes/noir.md");
  // The strict comparison also fails on a key that is there but undefined, so this holds `place`
  // to leaving out `folder` and `colours` altogether.
  assert.deepEqual(placed, { name: "noir", file, text: "Dark.", methods: [] });
  assert.match(
    themeBlock(placed),
    /the skills say how to do the work\. The file keeps a copy\.\n\n/,
  );
  // One colour for two roles: ground gets it, and light is still named, without a colour.
  const colours = { roles: ["ground", "light"], picked: ["#101010"] };
  const block = themeBlock({ ...placed, colours });
  assert.match(block, /picked its colours: ground #101010, light\. Use/);
});

test("no link in a workspace leads a theme's files into the creator's own", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-theme-"));
  const at = (path: string) => join(temp.path, path);
  await mkdir(at("ws/.tavren/themes/noir"), { recursive: true });
  await mkdir(at("mine"));
  for (const name of ["a.txt", "b.txt"]) await writeFile(at(`mine/${name}`), "mine");
  // Two kinds of link are tried: here the target file is itself a link, and below a folder on the
  // way to the target is one.
  await symlink(at("mine/a.txt"), at("ws/.tavren/themes/noir/a.txt"));
  await symlink(at("mine"), at("ws/.tavren/themes/noir/fonts"));
  const files = noir({ "SKILL.md": "Dark.", "a.txt": "new", "fonts/b.txt": "new" });
  await themesOf(files).place(at("ws"), "noir");
  for (const name of ["a.txt", "b.txt"]) {
    assert.equal(await readFile(at(`mine/${name}`), "utf8"), "mine");
  }
  // Since mine/b.txt still has its old text, reading the new text here shows that fonts no longer
  // leads there.
  assert.equal(await readFile(at("ws/.tavren/themes/noir/fonts/b.txt"), "utf8"), "new");
});
