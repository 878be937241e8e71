import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { mkdir, mkdtempDisposable, readFile, symlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import test from "node:test";
import { gzipSync } from "node:zlib";
import { setChosenLanguage } from "../../platform/identity.ts";
import { extractSafeTarGz, extractSafeZip } from "./safe-archives.ts";
import { buildSkillArchiveZip } from "./skill-archive.ts";
import { SkillSourceError } from "./skill-source-error.ts";

const texts = (files: Map<string, Uint8Array>) =>
  Array.from(files, ([path, bytes]) => [path, String(Buffer.from(bytes))]);

test("what programs have packed comes out, without what systems leave beside it", async () => {
  await using home = await mkdtempDisposable(join(tmpdir(), "archives-"));
  const at = (...names: string[]) => join(home.path, ...names);
  await mkdir(at("repo", "node_modules"), { recursive: true });
  await writeFile(at("repo", "node_modules", "a.js"), "x");
  await writeFile(at("repo", "SKILL.md"), "# Grain\n".repeat(1000));
  await writeFile(at("repo", "é.md"), "");
  const git = (...args: string[]) =>
    execFileSync("git", ["-c", "user.name=a", "-c", "user.email=a@b.c", "-C", at("repo"), ...args]);
  git("init", "-q");
  git("add", "-f", ".");
  git("commit", "-qm", "a");
  git("archive", "--format=zip", "--prefix=top/", "-o", at("a.zip"), "HEAD");
  const tar = ["--format=ustar", "--exclude=.git", "-czf", at("a.tgz"), "-C", at("repo"), "."];
  execFileSync("tar", tar);
  const skill = "# Grain\n".repeat(1000);
  const zipped = texts(extractSafeZip(await readFile(at("a.zip"))));
  assert.deepEqual(
    new Map(zipped as [string, string][]),
    new Map([
      ["top/SKILL.md", skill],
      ["top/é.md", ""],
    ]),
  );
  const packed = texts(extractSafeTarGz(await readFile(at("a.tgz"))));
  assert.deepEqual(
    new Map(packed as [string, string][]),
    new Map([
      ["SKILL.md", skill],
      ["é.md", ""],
    ]),
  );

  await symlink("/etc/passwd", at("repo", "link"));
  execFileSync("tar", tar);
  assert.throws(
    () => extractSafeTarGz(gzipSync("x".repeat(10_000)), { maxTotalBytes: 4999 }),
    /limit/,
  );
  const linked = await readFile(at("a.tgz"));
  assert.throws(
    () => extractSafeTarGz(linked),
    /^SkillSourceError: Archive contains link entry: link$/,
  );
});

const SKILL = "---\nname: a\n---\nb";
const made = (files: [string, string][]) => buildSkillArchiveZip("a", SKILL, new Map(files));
/** As nobody's archive program would write it. */
const renamed = (name: string, from: string, to: string) =>
  Buffer.from(
    made([[name, "x"]])
      .toString("latin1")
      .replaceAll(from, to),
    "latin1",
  );

test("an archive may be as large as its limits, and no larger", () => {
  const files: [string, string][] = [
    ["b.md", "12345678"],
    ["c.md", ""],
  ];
  const size = extractSafeZip(made(files)).get("a/SKILL.md")?.length ?? 0;
  assert.equal(extractSafeZip(made(files), { maxTotalBytes: size + 8, maxFiles: 3 }).size, 3);
  assert.throws(
    () => extractSafeZip(made(files), { maxTotalBytes: size + 7 }),
    /size exceeds limit/,
  );
  assert.throws(() => extractSafeZip(made(files), { maxFiles: 2 }), /maximum entry count \(2\)/);
});

test("names that Windows wrote in Chinese, Japanese or Korean stay what they were", (t) => {
  t.after(() => setChosenLanguage(() => undefined));
  const names = [
    ["en", "\xbd\xcc\xb3\xcc", "教程"],
    ["zh-TW", "\xb1\xd0\xb5\x7b", "教程"],
    ["ja", "\x8e\xe8\x8f\x87", "手順"],
    ["ko", "\xbc\xb3\xb8\xed", "설명"],
  ] as const;
  for (const [language, written, name] of names) {
    setChosenLanguage(() => language);
    const files = extractSafeZip(renamed("abcd.md", "abcd", written));
    assert.deepEqual([...files.keys()], ["a/SKILL.md", `a/${name}.md`]);
  }
});

const hostile: [name: string, zip: Buffer, fault: RegExp][] = [
  [
    "a way out",
    renamed("bb/c.md", "bb/c.md", "../c.md"),
    /Archive contains path traversal: a\/\.\.\/c\.md/,
  ],
  ["a drive", renamed("b.md", "a/b.md", "C:b.md"), /Archive contains unsafe path/],
  [
    "nearly nothing in much",
    made([["b.md", "0".repeat(100_000)]]),
    /ratio limit \(100:1\): a\/b\.md/,
  ],
  ["no end", made([]).subarray(0, -1), /missing End of Central Directory/],
  ["too little", Buffer.alloc(21), /too small/],
];
for (const [name, zip, fault] of hostile) {
  test(`an archive with ${name} is refused`, () => {
    assert.throws(() => extractSafeZip(zip), fault);
  });
}

test("a damaged archive is refused or read, and nothing else happens", () => {
  const zip = made([
    ["b.md", "abc ".repeat(100)],
    ["c/d.md", "e"],
  ]);
  const tar = gzipSync(Buffer.concat([entry("a", "3"), entry("b/c", "3")]), { level: 0 });
  let seed = 11;
  const next = (below: number) => {
    seed = (seed * 48271) % 2147483647;
    return seed % below;
  };
  for (let round = 0; round < 20_000; round++) {
    const [whole, read] = round % 2 ? [zip, extractSafeZip] : [tar, extractSafeTarGz];
    const damaged = Buffer.from(whole).subarray(0, next(4) ? undefined : next(whole.length));
    for (let times = next(4); times >= 0 && damaged.length > 0; times--) {
      damaged[next(damaged.length)] = next(256);
    }
    try {
      for (const path of read(damaged).keys()) assert.ok(!path.split("/").includes(".."));
    } catch (error) {
      assert.ok(error instanceof SkillSourceError, String(error));
    }
  }
});

function entry(path: string, size: string) {
  const block = Buffer.alloc(1024);
  block.write(path, 0);
  block.write(size, 124);
  block.write("0", 156);
  block.write("abc", 512);
  return block;
}
