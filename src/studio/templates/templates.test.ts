import assert from "node:assert/strict";
import test from "node:test";
import { ensureTemplatesRegistered } from "./built-in-templates.ts";
import { REGISTRY, registerTemplate, type Slots } from "./template-registry.ts";
import { n, span2, strArr } from "./text-conversions.ts";

ensureTemplatesRegistered();
const BUILT_IN = ["custom", "title", "stat", "list", "transition", "caption", "media"];

test("the built-in templates are there once, and a later one takes the place of its like", () => {
  const title = REGISTRY.get("title");
  ensureTemplatesRegistered();
  assert.ok(title);
  registerTemplate({ ...title, name: "mine" });
  assert.deepEqual([...REGISTRY.keys()], BUILT_IN);
  assert.equal(REGISTRY.get("title")?.name, "mine");
});

const numbers: [number: number, text: string][] = [
  [1.23456, "1.235"],
  [0.0005, "0.001"],
  [-0.0005, "0"],
  [-1.5, "-1.5"],
  [0.1 + 0.2, "0.3"],
];
for (const [number, text] of numbers)
  test(`${number} is written ${text}`, () => assert.equal(n(number), text));

test("odd lists are read as far as they go", () => {
  assert.deepEqual(span2([]), { start: 0, end: 0.3, dur: 0.3 });
  assert.equal(span2([{ start: 3, end: 4 }, { start: 1, end: 2 }, {}]).start, 3);
  assert.deepEqual(strArr(["a", 2, true, null]), ["a", "2", "true", "null"]);
  assert.deepEqual(strArr("a"), []);
});

/** What a graphic's markup and timeline must hold, or must not. */
const graphics: [
  kind: string,
  slots: Slots,
  holds: (string | RegExp)[],
  lacks?: RegExp,
  sec?: number,
][] = [
  ["custom", { innerHtml: 5 }, [/^<div><\/div>$/]],
  ["title", { text: "A & B", preset: "constructor" }, ['<h1 data-edit="text">A &amp; B</h1>']],
  ["title", { text: "A b", fontSize: 300, fontWeight: 640 }, ["font-size:180px", "weight:650"]],
  [
    "title",
    { fontSize: "40", color: "red", align: "justify" },
    ["92px", "fg:#FFFFFF", "align:center"],
  ],
  ["title", { text: "x".repeat(10), preset: "editorial" }, ['"stagger":0.12'], /rotate/],
  ["title", { text: "x".repeat(100), animation: "wordSlide" }, ['"stagger":0.025', '"rotate":-3']],
  ["title", { text: "x", preset: "clean" }, ['"duration":0.65'], undefined, 10],
  ["title", { sub: "b", animation: "none" }, [/<\/style>$/]],
  [
    "title",
    { text: "مرحبا", animation: "typewriter" },
    ['<span class="t-unit">مرحبا</span>', "direction:rtl"],
  ],
  ["stat", { value: "1,299" }, ["font-size:280px"]],
  ["stat", { value: "1,299,000" }, ["font-size:min(280px,"]], // in a tall picture too
  [
    "list",
    { items: ["a", "b", "c"] },
    ['"#g-li2"', "0.39);", '"#g .list-title"'],
    /class="list-title"/,
  ],
  ["transition", { effect: "constructor" }, ["xPercent"]],
  ["media", { media: { url: "a.png", type: "text" } }, ["<br/>"], /<img/],
  [
    "media",
    { media: { url: '"><b>', type: "video" }, anim: { enter: "toString", exit: "fade", dur: 5 } },
    ['src="&quot;&gt;&lt;b&gt;"', '"duration":2', '"power2.in"},8);'],
    /tl\.from/,
    10,
  ],
  [
    "media",
    { media: { url: "a", type: "image" }, anim: { enter: "fade", exit: "fade", dur: 0.8 } },
    ['"power2.in"},0.8);'],
    undefined,
    1,
  ],
];
for (const [kind, slots, holds, lacks, sec] of graphics) {
  test(`a ${kind} of ${JSON.stringify(slots).slice(0, 90)}`, () => {
    const drawn = REGISTRY.get(kind)?.render(slots, "g", 0, sec);
    const all = `${drawn?.innerHtml}${drawn?.timelineBody ? `\n${drawn.timelineBody}` : ""}`;
    for (const part of holds) {
      assert.ok(
        typeof part === "string" ? all.includes(part) : part.test(all),
        `${part} in\n${all}`,
      );
    }
    if (lacks) assert.doesNotMatch(all, lacks);
  });
}
