/*
 * Pins how caption text is cut into tokens, joined again, given guessed times and matched with
 * recognised words. Tables cover the cutting and the counting of letters; single tests cover
 * joining, the path without Intl.Segmenter and regrouping.
 */
import assert from "node:assert/strict";
import test from "node:test";
import {
  agreedWordSpans,
  joinWords,
  lexicalWordGroups,
  segmentTokens,
  wordsFromText,
} from "./words.ts";

const texts: [text: string, tokens: string[]][] = [
  ["  ", []],
  ["hello world", ["hello", "world"]],
  ["涨了3.5%", ["涨了", "3.5%"]],
  ["it's a co-op, x86_64 abc-", ["it's", "a", "co-op,", "x86_64", "abc-"]],
  ["花了-3万元和100人民币", ["花了", "-3万元", "和", "100人民币"]],
  ["2024年，￥1,200", ["2024年，", "￥1,200"]],
  ["好（OK）", ["好", "（OK）"]],
  ["「（你好）」（", ["「（你好）」", "（"]],
  ["…好", ["…", "好"]],
  ["去café买3块蛋糕", ["去", "café", "买", "3块", "蛋糕"]],
];
for (const [text, tokens] of texts) {
  test(`'${text}' in pieces`, () => assert.deepEqual(segmentTokens(text), tokens));
}

for (const text of [
  "¿Qué hora es? Mañana, el 1 de mayo, “será” otro",
  '오늘은 iPhone을 3개월(90일) 써 봤고, "좋다!"라고 했습니다',
  "Где 5 км? پنج می‌خواهم पाँच गलतियाँ",
  "In the 1990s, at 10:30, 4K & C# – so good #travel with @anna, €5",
]) {
  test(`'${text}' keeps its words and spaces`, () => {
    // None of these scripts is in the unspaced set, so the pieces must equal a plain split at
    // spaces.
    assert.deepEqual(segmentTokens(text), text.split(" "));
    assert.equal(joinWords(segmentTokens(text)), text);
  });
}

test("Chinese gets no spaces that it doesn't have", () => {
  // "10-15秒" is cut into "10" and "-15秒", and the join must not put a space between a digit and a
  // minus with a digit.
  const text = "他说“好看”“好用”，我看了10-15秒……用“AI”剪";
  assert.equal(joinWords(segmentTokens(text)), text);
});

test("without a segmenter, characters stand two by two and none is cut in half", async () => {
  const { Segmenter } = Intl;
  Reflect.deleteProperty(Intl, "Segmenter");
  try {
    // Modules are cached by URL, so the query gives a fresh copy whose segmenter isn't made yet.
    // The copy imported above keeps the one it has already made.
    const rough: typeof import("./words.ts") = await import(`./words.ts?${"rough"}`);
    assert.deepEqual(rough.segmentTokens("ok 今天去海边 好𠮷𠮷"), [
      "ok",
      "今天",
      "去海",
      "边",
      "好𠮷",
      "𠮷",
    ]);
  } finally {
    Object.assign(Intl, { Segmenter });
  }
});

test("guessed times fill the span by the length of the words", () => {
  assert.deepEqual(wordsFromText("hello world", 10, 12), [
    { text: "hello", start: 10, end: 11, timing: "estimated" },
    { text: "world", start: 11, end: 12, timing: "estimated" },
  ]);
  // An end before the start counts as a span of 0, so both words stay at 3.
  const backwards = wordsFromText("one two", 3, 1);
  assert.ok(backwards.every(({ start, end }) => start === 3 && end === 3));
});

/**
 * In the second case the words reach 0, 2, 2, 5 and the tokens end at 2 and 5. The first span
 * waits for the empty third word, which gives [0, 3] and [3, 4]. Totals that differ, 3 against 4,
 * give null.
 */
const counts: [words: number[], tokens: number[], spans: number[][] | null][] = [
  [
    [1, 1, 2],
    [2, 2],
    [
      [0, 2],
      [2, 3],
    ],
  ],
  [
    [0, 2, 0, 3],
    [2, 3],
    [
      [0, 3],
      [3, 4],
    ],
  ],
  [[4], [2, 2], [[0, 1]]],
  [[0, 0], [0], [[0, 2]]],
  [[1, 2], [2, 2], null],
  [[], [], null],
];
for (const [words, tokens, spans] of counts) {
  test(`words of ${words} letters over tokens of ${tokens}`, () =>
    assert.deepEqual(agreedWordSpans(words, tokens), spans));
}

test("what a recogniser heard in pieces is one word again", () => {
  const heard = ["看", "看", "e", "-mail", "吧"].map((text, i) => ({ text, start: i, end: i + 1 }));
  const groups = lexicalWordGroups(heard).map((group) => joinWords(group.map(({ text }) => text)));
  assert.deepEqual(groups, ["看看", "e-mail", "吧"]);
});
