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
  [
    "title",
    { text: "مراجعة هاتف iPhone 15. رائعة", preset: "clean" },
    [
      '<bdi dir="ltr"><span class="t-unit">iPhone</span>',
      '<span class="t-unit">15</span></bdi><span class="t-unit">.</span>',
    ],
  ],
  ["title", { text: "مراجعة هاتف iPhone!", sub: "iPhone" }, ["h1{direction:rtl"], /sub{direction/],
  ["title", { text: "اتصلوا على +966 50 123" }, ['"><bdi dir="ltr">+966 50 123</bdi></span></h1>']],
  ["title", { text: "اتصلوا على @sara!", preset: "clean" }, ['<bdi dir="ltr">@sara</bdi>!</span>']],
  ["title", { text: "R$ 500" }, [">R$ 500</span></h1>"]],
  ["title", { text: "ก๋วยเตี๋ยว", preset: "clean" }, ["line-height:1.35"]],
  ["title", { text: "❤️ Café", preset: "clean" }, ["line-height:1.04"]],
  ["title", { text: "Meine Krankenversicherung" }, ["font-size:min(104px,"]],
  ["title", { text: "sarahbakes.com/recipes" }, ["font-size:min(104px,"]],
  ["title", { text: "KÜCHE", preset: "label" }, ["font-size:92px"]],
  ["title", { text: "Recommendations", preset: "label" }, ["font-size:min(92px,"]],
  ["title", { text: "今天我们来聊聊怎么拍出好看的夜景" }, ["font-size:104px"]],
  ["stat", { value: "R$ 99,90" }, ["min(280px,18.952cqw)"]], // on one line
  ["stat", { value: "٢٥٪", label: "Vues" }, ["stat-val{direction:rtl"], /label{direction/],
  ["stat", { value: "50", label: "تابعوا @sara" }, ["stat-label{direction:rtl"]],
  [
    "title",
    { text: "iPhone 17 Proを使ってみた", preset: "marker" },
    ['<span class="t-unit">Proを</span><span class="t-unit">使ってみた</span>'],
  ],
  [
    "title",
    { text: "2026 12月", preset: "marker" },
    ['2026</span><span class="t-space">&nbsp;</span><span class="t-unit">12月<'],
  ],
  ["list", { title: "iPhone", items: ["الأول", "الثاني"] }, ["direction:rtl"]],
  [
    "list",
    { items: ["a", "b", "c"] },
    ['"#g-li2"', "0.39);", '"#g .list-title"'],
    /class="list-title"/,
  ],
  ["list", { items: Array(7).fill("a") }, ["font-size:54px"]],
  ["list", { items: Array(10).fill("a") }, ["font-size:min(54px,"]],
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
