/*
 * Runs the font list and the font parser on real files. The fonts under /usr/share/fonts are
 * compared with what fc-scan says of them, and copies of Liberation Sans are cut short, changed or
 * rebuilt with other tables. The tests therefore need that program and those fonts on the
 * computer.
 */
import "../../../tests/own-home.ts";
import assert from "node:assert/strict";
import { readFileSync } from "node:fs";
import { copyFile, mkdir, mkdtempDisposable, readFile, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { run } from "../../platform/run.ts";
import { ComputerFontList } from "./computer-fonts.ts";
import { FontReader } from "./font-reader.ts";
import { assembleFace, readFontFile, recordsAt } from "./sfnt.ts";

const FONTS = "/usr/share/fonts";
const SANS = join(FONTS, "truetype/liberation/LiberationSans-Bold.ttf");

/** What the system's own font program says of all faces: their family, and its languages. */
async function knownFaces() {
  const format = "%{family[0]}\t%{lang}\t%{file}\n";
  const found = await run("fc-scan", ["--format", format, FONTS], AbortSignal.timeout(60_000));
  return found
    .toString()
    .trim()
    .split("\n")
    .map((line) => line.split("\t") as [string, string, string]);
}

test("the computer's fonts are those that its own font program finds", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "fonts-"));
  const fonts = new ComputerFontList([FONTS], join(temp.path, "fonts", "computer.json"));
  const listed = await fonts.list();
  const known = await knownFaces();
  const families = new Set(known.map(([family]) => family));
  // With an empty list the loop below would pass without checking anything.
  assert.ok(listed.length > 10);
  for (const { family, localizedFamily = "" } of listed) {
    // The program's first family name may be the localized one, so a match with either name will
    // do.
    assert.ok(families.has(family) || families.has(localizedFamily), family);
  }
  const names = new Set(listed.flatMap(({ family, localizedFamily }) => [family, localizedFamily]));
  // Only faces that cover English in these three kinds of file must be listed; fc-scan also
  // reports files with other extensions.
  const missing = known.filter(([family, languages, file]) => {
    const isLatin = languages.split("|").includes("en") && /\.(ttf|otf|ttc)$/.test(file);
    return isLatin && !names.has(family);
  });
  assert.deepEqual(missing, []);
  const chinese = listed.find(({ family }) => family === "Noto Sans CJK SC");
  assert.deepEqual(chinese?.scripts, ["latin", "zh-Hans", "zh-Hant", "ja", "ko"]);

  // A face of a collection stands alone, and says the same of itself.
  const read = await fonts.read(chinese?.token ?? "");
  // The digit before the extension shows that this face is not the first of its collection, as
  // only an index above 0 goes into the name.
  assert.match(read?.fileName ?? "", /^NotoSansCJK-\w+-\d\.otf$/);
  await writeFile(join(temp.path, "alone.otf"), read?.bytes ?? "");
  const alone = ["--format", "%{family[0]}", join(temp.path, "alone.otf")];
  const name = (await run("fc-scan", alone, AbortSignal.timeout(60_000))).toString();
  assert.equal(name, "Noto Sans CJK SC");
  // A token of the right length that belongs to no face gives null and no error.
  assert.equal(await fonts.read("0".repeat(32)), null);
});

test("files that have not changed are not read again, and damaged ones do no harm", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "fonts-"));
  const dir = join(temp.path, "dir");
  const cache = join(temp.path, "computer.json");
  await mkdir(dir);
  const bytes = await readFile(SANS);
  // The capital extension shows that letter case does not matter when files are picked.
  await copyFile(SANS, join(dir, "good.TTF"));
  // The first two lengths end inside the 12-byte header. The longer ones have a whole header, but
  // what it leads to runs past the end of the file.
  for (const length of [0, 8, 100, 5000]) {
    await writeFile(join(dir, `cut-${length}.ttf`), bytes.subarray(0, length));
  }
  await writeFile(join(dir, "text.otf"), "no font at all, but long enough");
  // Each call makes a new list with nothing in memory, so its answer comes from the cache file or
  // from the fonts.
  const families = async () =>
    (await new ComputerFontList([dir], cache).list()).map(({ family }) => family);
  assert.deepEqual(await families(), ["Liberation Sans"]);

  // The altered name shows where the answer comes from: while size and time stay the same, the
  // font itself is not opened.
  const kept = (await readFile(cache, "utf8")).replaceAll("Liberation Sans", "From the cache");
  await writeFile(cache, kept);
  assert.deepEqual(await families(), ["From the cache"]);
  // Four more bytes change the size, so the cached faces no longer count. No table record points
  // at the added zeros, and the font still reads well.
  await writeFile(join(dir, "good.TTF"), Buffer.concat([bytes, Buffer.alloc(4)]));
  assert.deepEqual(await families(), ["Liberation Sans"]);
  await writeFile(cache, "{");
  assert.deepEqual(await families(), ["Liberation Sans"]);
});

test("a font has no empty tables, which browsers refuse", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "fonts-"));
  const font = new FontReader(await readFile(SANS));
  const tables = recordsAt(font, 0).map((table) => {
    const data = font.slice(table.offset, table.length);
    // The kern table keeps its record but gets a length of 0; the other tables stay whole.
    return { ...table, data: table.tag === "kern" ? data.subarray(0, 0) : data };
  });
  await writeFile(join(temp.path, "nanum.ttf"), assembleFace(font.slice(0, 12), tables));
  const fonts = new ComputerFontList([temp.path], join(temp.path, "computer.json"));
  const [listed] = await fonts.list();
  const read = await fonts.read(listed?.token ?? "");
  const left = recordsAt(new FontReader(read?.bytes ?? new Uint8Array()), 0);
  // The remaining tables must also keep their order.
  assert.deepEqual(
    left.map(({ tag }) => tag),
    tables.map(({ tag }) => tag).filter((tag) => tag !== "kern"),
  );
});

/** A font whose family has these names. */
function named(names: [language: number, name: string][]) {
  const font = new FontReader(readFileSync(SANS));
  // Names for Windows are big-endian, which Node has no encoding for, so the two bytes of each
  // unit are swapped.
  const texts = names.map(([, name]) => Buffer.from(name, "utf16le").swap16());
  let offset = 0;
  const records = names.flatMap(([language], i) => {
    const length = texts[i]?.length ?? 0;
    // The offset is moved on first, so the record takes its start as offset - length. "Source Han"
    // has 20 bytes at 0, the next name 6 bytes at 20, and the third starts at 26.
    offset += length;
    return [3, 1, language, 1, length, offset - length];
  });
  // Three numbers stand in front and six for each name: three names make 6 + 36 = 42 bytes. That
  // length is also written as the third number, since the texts start there.
  const numbers = Buffer.alloc(6 + records.length * 2);
  for (const [i, number] of [0, names.length, numbers.length, ...records].entries()) {
    numbers.writeUInt16BE(number, i * 2);
  }
  // The length in a record may be the old one here: assembleFace measures the data instead.
  const tables = recordsAt(font, 0).map((table) => ({
    ...table,
    data:
      table.tag === "name"
        ? Buffer.concat([numbers, ...texts])
        : font.slice(table.offset, table.length),
  }));
  return assembleFace(font.slice(0, 12), tables);
}

/**
 * The first font has a Chinese name besides a Japanese one. The second has only Japanese and
 * Korean ones, which must not pass for Chinese.
 */
const chineseNames: [names: [number, string][], localized: string | null][] = [
  [
    [
      [1033, "Source Han"],
      [1041, "源ノ角"],
      [2052, "思源黑体"],
    ],
    "思源黑体",
  ],
  [
    [
      [1033, "Malgun Gothic"],
      [1041, "マルグン"],
      [1042, "맑은 고딕"],
    ],
    null,
  ],
];
for (const [names, localized] of chineseNames) {
  test(`editors in Chinese show a font's Chinese name, and no other: ${localized}`, () => {
    const [face] = readFontFile(named(names)).faces;
    assert.equal(face?.localizedFamily, localized);
  });
}

test("whatever is broken in a font, it is said in the same few words", async () => {
  const whole = await readFile(SANS);
  const { faces } = readFontFile(whole);
  assert.equal(faces[0]?.weight, 700);
  const small = whole.subarray(0, 60_000);
  const faults = new Set<string>();
  let seed = 1;
  const random = (below: number) => {
    // A fixed seed gives the same damage on every run: the first round puts 226 at byte 271. The
    // product stays far below 2^53, so no digit is lost.
    seed = (seed * 48_271) % 2_147_483_647;
    return seed % below;
  };
  for (let round = 0; round < 2000; round++) {
    // Buffer.from copies, so the damage of one round does not carry over into the next.
    const bytes = Buffer.from(round % 2 ? whole.subarray(0, 20_000) : small);
    // The first 400 bytes are where the header and the table records stand, so hits there mislead
    // the parser most.
    for (let n = 0; n < 4; n++) bytes[random(400)] = random(256);
    try {
      readFontFile(bytes);
    } catch (error) {
      // An error without a code goes in as its text, so an error of another kind fails the
      // comparison below.
      faults.add((error as { code?: string }).code ?? String(error));
    }
  }
  assert.deepEqual([...faults].sort(), ["damaged_font", "not_a_font"]);
});
