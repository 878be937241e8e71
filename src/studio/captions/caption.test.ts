/*
 * Renders captions and searches the resulting text for literal pieces. Each entry of the table
 * becomes a test of its own, in which markup, style and timeline are joined and must contain all
 * of `holds` and nothing of `lacks`. The last two tests read the timeline alone, for a caption of
 * two parts and for a word without times. As whole statements are compared, a change in rounding,
 * in the order of keys or in spacing makes them fail too.
 */
import assert from "node:assert/strict";
import test from "node:test";
import type { Slots } from "../templates/template-registry.ts";
import { renderCaption } from "./caption.ts";

/**
 * Starting at 4 shows that times are counted from the first word: "two" comes at 0.6 and "three"
 * at 1.2 in the expected statements. The gap between 4.5 and 4.6 tells the end of a word from the
 * start of the next, the estimated word must stay unmarked, and "One" is the only key word.
 */
const words = [
  { text: "One", start: 4, end: 4.5, emphasis: true },
  { text: "two", start: 4.6, end: 5, timing: "estimated" },
  { text: "three", start: 5.2, end: 5.5 },
];

/** What the statements of the timeline must hold, or must not, and so the style. */
const captions: [what: string, slots: Slots, holds: string[], lacks?: string[]][] = [
  ["an empty one", { words: [] }, ["<div></div>"], ["tl."]],
  [
    "one of garbage",
    { words: [null, 7, { text: 5, start: "x" }] },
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
    "a translation that ends above the canvas's end",
    { words, sub: "今天天气很好我们一起去海边" },
    ["transform:translateY(min(0px,calc(12% - 98px)))"],
  ],
  [
    "Arabic words from the right, with their English translation from the left",
    { words: [{ text: "مرحبا" }, { text: "بالعالم" }], sub: "Hello all" },
    [
      "#c .cap-line{display:flex;flex-wrap:nowrap;align-items:center;justify-content:center;direction:rtl",
    ],
    ["center;direction:rtl;max-width"],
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
    "one word at a time",
    { words, preset: "ln-black", effect: "kinetic-slam" },
    ["150px"],
    ["cap-line"],
  ],
  [
    "one long word at a time, in a tall picture too",
    { words: [{ text: "Congratulations" }], effect: "kinetic-slam" },
    ["font-size:min(150px,"],
  ],
];
// An entry without a fourth item forbids nothing.
for (const [what, slots, holds, lacks = []] of captions) {
  test(`a caption: ${what}`, () => {
    const { innerHtml, timelineBody } = renderCaption(slots, "c");
    // Joined, so that a forbidden piece is found wherever it turns up.
    const all = `${innerHtml}\n${timelineBody}`;
    for (const part of holds) assert.ok(all.includes(part), `${part} in\n${all}`);
    for (const part of lacks) assert.ok(!all.includes(part), `no ${part} in\n${all}`);
  });
}

test("a later part of a caption takes the place of the former one", () => {
  // The long word doesn't fit beside the others and opens a second part, at 6.5 - 4 = 2.5. That
  // part lasts 1.5 seconds, two fifths of which would be 0.6, so its entrance is cut to 0.24.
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
  // Nothing follows the last part, so it must not be hidden.
  assert.ok(!timelineBody.includes('tl.set("#c-s1",{"autoAlpha":0}'));
});

test("a caption whose first word was given no time shows its others at their times", () => {
  const { timelineBody } = renderCaption({ words: [{ text: "So" }, ...words] }, "c");
  // "So" takes the 4 of its neighbour, which keeps the origin at 4 and puts "three", now at index
  // 3, at 1.2. Had it started at 0, that time would be 5.2.
  assert.ok(timelineBody.includes('tl.set("#c-w3 .t",{"color":"#ffe34f"},1.2);'), timelineBody);
});
