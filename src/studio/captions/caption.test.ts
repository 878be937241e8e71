import assert from "node:assert/strict";
import test from "node:test";
import type { Slots } from "../templates/template-registry.ts";
import { renderCaption } from "./caption.ts";
import { wordsFromText } from "./words.ts";

const words = [
  { text: "One", start: 4, end: 4.5, emphasis: true },
  { text: "two", start: 4.6, end: 5, timing: "estimated" },
  { text: "three", start: 5.2, end: 5.5 },
];

/** What the statements of the timeline must hold, or must not, and so the style. */
const captions: [what: string, slots: Slots, holds: string[], lacks?: string[]][] = [
  ["an empty one", { words: [] }, ["<div></div>"], ["tl."]],
  [
    "one whose words were cleared",
    { words: words.map((word) => ({ ...word, text: " " })), preset: "ln-black" },
    ["<div></div>"],
    ["cap-line"],
  ],
  [
    "one whose first word was cleared, from the next one on",
    { words: words.with(0, { text: "", start: 4, end: 4.5 }) },
    ['tl.set("#c-s0",{"autoAlpha":1},0.6);'],
  ],
  [
    "no mark for a word that was cleared",
    { words: words.with(0, { text: "", start: 4, end: 4.5 }), preset: "em-box-blue" },
    ["#c-w2 .deco"],
    ["#c-w0 .deco"],
  ],
  [
    "a translation whose words were cleared",
    { words: words.map((word) => ({ ...word, text: "" })), sub: "Zwei" },
    [">Zwei<"],
  ],
  [
    "one of garbage",
    { words: [null, 7, { text: 5, start: "x" }, { text: "word" }] },
    ['id="c-w2"'],
    ["NaN", "undefined"],
  ],
  [
    "spoken words in colour until the next one starts",
    { words, preset: "constructor" },
    ['tl.set("#c-w0 .t",{"color":"#ffe34f"},0);', 'tl.set("#c-w0 .t",{"color":"#ffffff"},0.6);'],
    ["#c-w1 .t"],
  ],
  [
    "key words in colour all the time",
    { words, preset: "kw-yellow" },
    ['gsap.set("#c-w0 .t",{"color":"#ffe34f"});'],
    ["#c-w1 .t", "#c-w2 .t"],
  ],
  [
    "no mark of the look with any motion",
    { words, preset: "em-underline", animation: "none" },
    [],
    ['class="deco"'],
  ],
  [
    "its own marks with an unknown motion",
    { words, preset: "em-underline", animation: "toString" },
    ['class="deco"'],
  ],
  [
    "a plate that was taken away",
    { words, preset: "ln-black", bg: null },
    ["text-shadow:0 2px 12px"],
    ["background"],
  ],
  [
    "one colour for all rows",
    { words, preset: "art-beast", color: "teal" },
    [".r1 .w{font-size:83px;color:teal}"],
    ["#ffe600"],
  ],
  [
    "colours that would be fetched",
    {
      words,
      color: "url(https://site.example/a)",
      bg: 'linear-gradient(red, blue), Image-Set("https://site.example/b" 1x)',
      emphasis: "rgb(0 0 0 / calc((1 + 1) / 4))",
    },
    ["rgb(0 0 0 / calc((1 + 1) / 4))"],
    ["site.example"],
  ],
  [
    "an outline of its own",
    { words, strokeWidth: 12, strokeColor: "red", scale: 1.5 },
    ["-webkit-text-stroke:12px #000000"],
  ],
  [
    "a bold second line",
    { words, sub: "zwei", subBold: true, bold: true },
    ["font-size:45px;font-weight:700", "font-size:64px;font-weight:800"],
  ],
  [
    "Thai words with the spaces of their phrases",
    { words: wordsFromText("พี่ๆ กินข้าว", 0, 2) },
    ['<span class="w sp" id="c-w0"><span class="t">พี่ๆ<', 'class="w" id="c-w1"'],
  ],
  [
    "a translation with the spaces of its phrases, above the canvas's end",
    { words, sub: "今日は　いい天気 ですね" },
    ['<span class="sp">は</span>', "transform:translateY(min(0px,calc(12% - 98px)))"],
    ['<span class="sp">今日</span>'],
  ],
  [
    "words as they are typed",
    { words, sub: "zwei", animation: "typewriter", subAnimation: "typewriter" },
    ['tl.set("#c-w2",{"opacity":1},1.2);', 'tl.fromTo("#c .cap-sub-line",{"opacity":0},'],
    ['tl.fromTo("#c-s0"'],
  ],
  [
    "a box around all lines at once",
    { words, preset: "ln-black", cue: true, animation: "rise" },
    ['tl.fromTo("#c .cap-stack",{"opacity":0},', 'tl.fromTo("#c .cap-line",{"y":36},'],
    ["autoAlpha"],
  ],
  [
    "Arabic from the right, with its English translation from the left",
    { words: [{ text: "مرحبا" }, { text: "iPhone" }, { text: "بالعالم" }], sub: "Hello all" },
    [
      "#c .cap-line{display:flex;flex-wrap:nowrap;align-items:center;justify-content:center;direction:rtl",
    ],
    ["text-align:center;direction", "center;direction:rtl;max-width"],
  ],
  [
    "a name with its sign in front in Arabic",
    { words: [{ text: "تابعوني" }, { text: "@sara" }], sub: "تابعوا #vlog" },
    ['<bdi dir="ltr">@sara</bdi></span>', '<bdi dir="ltr">#vlog</bdi></span>'],
  ],
  [
    "words with the spaces and the empty ones of a recogniser",
    { words: [{ text: " So" }, { text: " " }, { text: " today\n" }, { text: " now" }] },
    ['<span class="w sp" id="c-w0"><span class="t">So<', 'class="w sp" id="c-w2"'],
  ],
  [
    "a year that was heard in pieces",
    { words: [{ text: "今" }, { text: "は" }, { text: "20" }, { text: "26" }, { text: "年" }] },
    ['class="w" id="c-w2"><span class="t">20<'],
  ],
  [
    "a phone number with its spaces",
    { words: wordsFromText("电话 138 0013 8000", 0, 9) },
    ['class="w sp" id="c-w1"><span class="t">138<'],
  ],
  [
    "Thai words with the spaces that were heard",
    { words: [{ text: "ทุก" }, { text: "คน" }, { text: " วัน" }, { text: "นี้" }] },
    ['class="w" id="c-w0"', 'class="w sp" id="c-w1"', 'class="w" id="c-w2"'],
  ],
  [
    "a word that is wider than the canvas",
    { words: [...words, { text: "Veranstaltungsorganisation", start: 6 }], scale: 2 },
    ["#c-s2 .w{font-size:74px}"],
    ["#c-s1 .w"],
  ],
  [
    "a plate around a word that is wider than lines are",
    { words: [...words, { text: "Krankenversicherung", start: 6 }], preset: "ln-black" },
    ["#c-s1{width:"],
    ["#c-s0{width:"],
  ],
  [
    "one word at a time",
    { words, preset: "ln-black", effect: "kinetic-slam" },
    ["150px"],
    ["cap-line"],
  ],
  [
    "one word at a time, none of which is a mere particle",
    { words: wordsFromText("今日は大阪に来ています", 0, 2), effect: "kinetic-slam" },
    [">今日は<", ">大阪に<", ">来ています<"],
  ],
];
for (const [what, slots, holds, lacks = []] of captions) {
  test(`a caption: ${what}`, () => {
    const { innerHtml, timelineBody } = renderCaption(slots, "c");
    const all = `${innerHtml}\n${timelineBody}`;
    for (const part of holds) assert.ok(all.includes(part), `${part} in\n${all}`);
    for (const part of lacks) assert.ok(!all.includes(part), `no ${part} in\n${all}`);
  });
}

test("a later part of a caption takes the place of the former one", () => {
  const far = [...words, { text: "pneumonoultramicroscopic", start: 6.5, end: 8 }];
  const { timelineBody } = renderCaption({ words: far, animation: "rise" }, "c");
  for (const statement of [
    'tl.set("#c-s0",{"autoAlpha":1},0);',
    'tl.set("#c-s0",{"autoAlpha":0},2.5);',
    'tl.set("#c-s1",{"autoAlpha":1},2.5);',
    'tl.fromTo("#c-s1",{"opacity":0,"y":36},{"opacity":1,"y":0,"duration":0.24,',
  ]) {
    assert.ok(timelineBody.includes(statement), `${statement} in\n${timelineBody}`);
  }
  assert.ok(!timelineBody.includes('tl.set("#c-s1",{"autoAlpha":0}'));
});

/** Of ten words that are said one a second, some have other times. */
const misheard: [what: string, times: Record<number, number>][] = [
  ["a time long past", { 4: 0 }],
  ["a time long to come", { 0: 3600, 4: 60, 5: 61 }],
  ["one time", { 3: 2, 4: 2, 5: 2, 6: 2, 7: 2, 8: 2, 9: 2 }],
  ["no time at its beginning", { 0: Number.NaN }],
];
for (const [what, times] of misheard) {
  test(`each part of a caption has its turn, also where words were given ${what}`, () => {
    const said = Array.from({ length: 10 }, (_, i) => {
      const start = 100 + (times[i] ?? i);
      return { text: "pneumonoultramicroscopic", start, end: start + 1 };
    });
    const { timelineBody } = renderCaption({ words: said }, "c");
    const shown = timelineBody.matchAll(/"#c-s\d",\{"autoAlpha":1\},([\d.]+)/g);
    const starts = Array.from(shown, ([, at]) => Number(at));
    assert.equal(starts.length, 10);
    const gaps = starts.slice(1).map((start, i) => start - (starts[i] ?? 0));
    assert.ok(
      gaps.every((gap, i) => gap > 0 || (i === 0 && times[0])),
      `${starts}`,
    );
    assert.ok(Math.max(...starts) < 10, `${starts}`);
  });
}

test("a caption whose last words were given no time doesn't keep a part under the next one", () => {
  const last = { text: "pneumonoultramicroscopic", start: 1.0004, end: 1.0004 };
  const { timelineBody } = renderCaption({ words: [{ ...last, start: 0.0006 }, last, last] }, "c");
  const isShown = (shown: number) =>
    Number(timelineBody.match(`"#c-s1",\\{"autoAlpha":${shown}\\},([\\d.]+)`)?.[1]);
  assert.ok(isShown(0) >= isShown(1), timelineBody);
});
