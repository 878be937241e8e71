/*
 * Checks how the words of a caption are split into lines and rows, from the parts up to the whole.
 * Tables of widths and word pairs pin down the balancing and the cost of single breaks; worked
 * captions then go through captionLineSegments and captionStackRows with real presets. A seeded
 * random run closes the file and holds only the rule that no word is lost, doubled or moved.
 */
import assert from "node:assert/strict";
import test from "node:test";
import { chunkWordsBalanced } from "./balanced-lines.ts";
import { enclosedBreaks, lineBreakCost, pauseBreakBonus } from "./break-costs.ts";
import { captionLineSegments, captionStackRows } from "./caption-lines.ts";
import { CAPTION_PRESETS, type CaptionPreset, getCaptionPreset } from "./caption-presets.ts";
import { type CaptionWord, joinWords } from "./words.ts";

/**
 * Each word lasts a second and starts as the former ends, so no pause sways where the lines break.
 */
const spoken = (texts: readonly string[]): CaptionWord[] =>
  texts.map((text, i) => ({ text, start: i, end: i + 1 }));

const linesOf = (words: CaptionWord[], preset: CaptionPreset) =>
  captionLineSegments(words, preset, 56, 1).map((line) => joinWords(line.map(({ text }) => text)));

/**
 * Five items of 4 make 20, so a limit of 12 needs two lines, and 11 holds only two items and needs
 * three. Three times 33.28 is 99.84 and just fits 100, and 8 of 8 counts as fitting. An item wider
 * than the limit gets a line of its own.
 */
const chunks: [widths: number[], limit: number, lengths: number[]][] = [
  [[4, 4, 4, 4, 4], 12, [3, 2]],
  [[4, 4, 4, 4, 4], 11, [2, 2, 1]],
  [[4, 4, 4, 4, 4, 4, 4], 12, [3, 2, 2]],
  [[33.28, 33.28, 33.28, 33.28, 33.28], 100, [3, 2]],
  [[4, 40, 4], 12, [1, 1, 1]],
  [[4, 4], 8, [2]],
  [[], 8, []],
];
for (const [widths, limit, lengths] of chunks) {
  test(`widths of ${widths} in lines of ${limit}`, () => {
    const items = widths.map((width) => ({ text: "a", width }));
    const lines = chunkWordsBalanced(items, limit, ({ width }) => width);
    assert.deepEqual(
      lines.map(({ length }) => length),
      lengths,
    );
    assert.deepEqual(lines.flat(), items);
  });
}

// Six items of 10 fill two lines of 30, with the break after "c". At a cost of 5 that break is
// still taken; at 60 a third line is cheaper.
test("a bad break costs more than one line too many", () => {
  const items = Array.from("abcdef", (text) => ({ text }));
  const split = (cost: number) =>
    chunkWordsBalanced(
      items,
      30,
      () => 10,
      (left) => (left.text === "c" ? cost : 0),
    ).map(({ length }) => length);
  assert.deepEqual(
    [split(5), split(60)],
    [
      [3, 3],
      [2, 2, 2],
    ],
  );
});

const costs: [left: string, right: string, cost: number][] = [
  ["我们", "了吗", 0.6],
  ["我们", "了", 1.1],
  ["我们", "过得去", 0],
  ["走", "着，", 1.6],
  ["3", "个", 0.85],
  ["20", "24", 0.6],
  ["两", "公斤", 0.85],
  ["他们", "两人", 0],
  ["好", "的", 1.6],
  ["好，", "的", 0],
  ["in", "the", 0],
];
// The costs are compared within a tiny margin, since sums of decimal fractions are rarely exact.
for (const [left, right, cost] of costs) {
  test(`a break between ${left} and ${right}`, () =>
    assert.ok(Math.abs(lineBreakCost(left, right) - cost) < 1e-9, `${lineBreakCost(left, right)}`));
}

// Each number is the item after which a break would fall inside quotes or brackets. The full stop
// ends the first quote though no closing mark follows, so 2 is absent, and the stray closing
// bracket opens nothing.
test("a sentence's end closes what was left open", () => {
  assert.deepEqual([...enclosedBreaks(["他说“", "走", "吧。", '再"见', '了"', "）好"])], [0, 1, 3]);
});

test("a pause asks for a break, the longer the more", () => {
  const bonus = (gap: number) =>
    pauseBreakBonus({ text: "", start: 0, end: 1 }, { text: "", start: 1 + gap, end: 3 });
  assert.deepEqual([bonus(-1), bonus(0.03), bonus(2)], [0, 0, 0.6]);
  assert.ok(Math.abs(bonus(0.175) - 0.3) < 1e-9);
});

test("clauses stay whole where they fit", () => {
  const plain = getCaptionPreset("ln-clean");
  const words = spoken([
    "你好，",
    "明天",
    "见。",
    "后天",
    "我们",
    "一起",
    "去",
    "海边",
    "走走",
    "吧",
  ]);
  // The first two clauses share a line. The third fits neither beside them nor alone, so it is
  // split by itself.
  assert.deepEqual(linesOf(words, plain), ["你好，明天见。", "后天我们一起去", "海边走走吧"]);
  assert.deepEqual(linesOf(spoken(["a", "pneumonoultramicroscopic-thing"]), plain).length, 2);
});

test("a stacked look fills two rows of its own width", () => {
  const beast = getCaptionPreset("art-beast");
  const words = spoken(["明天", "我们", "去", "海边", "走"]);
  const [first = [], ...others] = captionLineSegments(words, beast, 56, 1);
  assert.equal(others.length, 0);
  const rows = captionStackRows(first, beast, 56, 1);
  assert.deepEqual(
    rows.map((row) => row.map(({ text }) => text).join("")),
    ["明天我们", "去海边走"],
  );
  // With one row allowed, the segments themselves have to be short enough, as nothing can move to
  // a second row.
  const single = { ...beast, stack: { rowEm: 6, maxRows: 1 } };
  for (const segment of captionLineSegments(words, single, 56, 1)) {
    assert.equal(captionStackRows(segment, single, 56, 1).length, 1);
  }
});

test("every word of a caption stands on one line, in order, whatever is said", () => {
  const pieces = [
    "我们",
    "去",
    "的",
    "了",
    "“",
    "”",
    "（",
    "）。",
    "3",
    "2,400元",
    "e-mail",
    "Hello",
    "，",
    "…",
    "?",
    "𠮷",
    " ",
    "",
    "《海",
    "》",
    "一",
    '"',
  ];
  let seed = 7;
  const random = (below: number) => {
    // The product stays far below 2^53, so the sequence is exact and a failing run can be
    // repeated.
    seed = (seed * 48271) % 2147483647;
    return seed % below;
  };
  for (let run = 0; run < 300; run++) {
    let at = 0;
    const words = Array.from({ length: 1 + random(24) }, () => {
      const start = at + random(3) / 4;
      at = start + random(5) / 10;
      return { text: pieces[random(pieces.length)] ?? "", start, end: at };
    });
    const preset = CAPTION_PRESETS[run % CAPTION_PRESETS.length] as CaptionPreset;
    const room = [10 + random(90), 0.3 + random(20) / 10, 1080] as const;
    const segments = captionLineSegments(words, preset, ...room);
    const said = JSON.stringify(words);
    assert.deepEqual(segments.flat(), words, said);
    assert.ok(
      segments.every(({ length }) => length > 0),
      said,
    );
    for (const segment of preset.stack ? segments : []) {
      const rows = captionStackRows(segment, preset, ...room);
      assert.deepEqual(rows.flat(), segment, said);
    }
  }
});
