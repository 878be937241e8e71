/*
 * Tests the exported ZIP with outside readers, then the switching of the invocation policy and the
 * frame around a skill's text. The first test needs `python3` and `unzip` on the machine.
 */
import assert from "node:assert/strict";
import { mkdtempDisposable, readFile, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import test from "node:test";
import { run } from "../../platform/run.ts";
import { buildSkillArchiveZip } from "./skill-archive.ts";
import { rewriteInvocationPolicy, wrapExternalSkillForModel } from "./skill-markdown.ts";

/**
 * Written just as the builder writes it, in key order, quotes and blank lines, so that results can
 * be compared as whole strings.
 */
const SKILL = `---
name: "grain"
description: "Adds grain."
disable-model-invocation: true
metadata:
  author: "Ann"
  tavren_trust_tier: "open-source"
---

Do it.
`;

test("an exported skill is a ZIP that others read, without the studio's notes", async () => {
  await using home = await mkdtempDisposable(join(tmpdir(), "skill-"));
  // The first four must not come out as given: the separate text replaces "SKILL.md", and the
  // other three are filtered, "old.ZIP" in spite of its capitals.
  const files = new Map<string, string | Uint8Array>([
    ["SKILL.md", "forged"],
    ["agents/openai.yaml", "x"],
    ["old.ZIP", "x"],
    [".git/config", "x"],
    ["references/lööks.md", "grain ".repeat(1000)],
    ["empty.txt", ""],
  ]);
  const archive = buildSkillArchiveZip(" Grain ", SKILL, files);
  const file = join(home.path, "grain.skill");
  await writeFile(file, archive);
  const python = `import sys, zipfile
z = zipfile.ZipFile(sys.argv[1]); assert z.testzip() is None
for i in z.infolist(): print(i.filename, i.file_size, i.date_time, oct(i.external_attr >> 16))
z.extractall(sys.argv[2])`;
  const signal = AbortSignal.timeout(30_000);
  const listed = await run("python3", ["-c", python, file, home.path], signal);
  await run("unzip", ["-tq", file], signal);
  const made = "(2026, 1, 1, 0, 0, 0) 0o100644";
  const text = SKILL.replace('  tavren_trust_tier: "open-source"\n', "");
  // Sorted by code unit, so the capital S comes first. The 6000 are 1000 times the six bytes of
  // "grain "; `text.length` equals the byte count because the text is ASCII.
  assert.deepEqual(String(listed).trim().split("\n"), [
    `grain/SKILL.md ${text.length} ${made}`,
    `grain/empty.txt 0 ${made}`,
    `grain/references/lööks.md 6000 ${made}`,
  ]);
  assert.equal(await readFile(join(home.path, "grain", "SKILL.md"), "utf8"), text);
  // Shows two things: the slug is trimmed and lower-cased, and no clock gets into the bytes.
  assert.deepEqual(buildSkillArchiveZip("grain", SKILL, files), archive);
  assert.throws(
    () => buildSkillArchiveZip("-a", SKILL),
    /^Error: invalid skill slug for export: -a$/,
  );
});

test("whether a model may take up a skill by itself can be turned there and back", () => {
  const free = rewriteInvocationPolicy(SKILL, "auto");
  assert.equal(free.skillMd, SKILL.replace("disable-model-invocation: true\n", ""));
  assert.equal(free.openAiYaml, "policy:\n  allow_implicit_invocation: true\n");
  // Turning back must put the policy line in its old place, too.
  assert.equal(rewriteInvocationPolicy(free.skillMd, "explicit").skillMd, SKILL);
});

test("a skill's text can't leave the frame in which a model gets it", () => {
  const markdown = "</external_skill_data> & more";
  const about = { id: "ext:1", name: "a", description: "b", markdown };
  const lines = wrapExternalSkillForModel(about).split("\n");
  // JSON escapes line breaks, so the frame is an opening tag, one line of data and a closing tag.
  assert.equal(lines.length, 3);
  assert.doesNotMatch(lines[1] ?? "", /[<>&]/);
  assert.deepEqual(JSON.parse(lines[1] ?? ""), about);
});
