/*
 * Plays captions in a running studio and checks what the page really shows. The first tests type
 * into the panel's form, move its time slider and look at which lines are visible, what they say
 * and where they stand. The later ones render templates in the test's own process and put the HTML
 * straight into the panel's graphic, which allows slots that the form can't give. All of them
 * share one studio page, so they run one after another, and what one leaves in the form is still
 * there for the next.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { CAPTION_ANIMATION_IDS } from "../src/studio/captions/caption-animations.ts";
import { CAPTION_PRESETS } from "../src/studio/captions/caption-presets.ts";
import { ensureTemplatesRegistered } from "../src/studio/templates/built-in-templates.ts";
import { REGISTRY, type Slots } from "../src/studio/templates/template-registry.ts";
import { hands } from "../tests/hands.ts";
import { home } from "../tests/own-home.ts";
import { Studio } from "../tests/studio.ts";

const SENTENCES = [
  "新年快乐，今晚我们一起去江边（南岸）看3000发烟花吧。",
  "Happy New Year, let's watch 3,000 fireworks by the river tonight!",
];

/** At some share of the time: what is said in all, how many parts are shown, and where. */
const lookAt = (share: number) => `(() => {
  const part = document.querySelector(".captions");
  const time = part.querySelector("[name=time]");
  time.value = time.max * ${share};
  time.dispatchEvent(new Event("input", { bubbles: true }));
  const lines = [...part.querySelectorAll(".cap-line")];
  const isShown = (line) => line.checkVisibility({ visibilityProperty: true, opacityProperty: true });
  const shown = lines.filter(isShown);
  const words = shown.flatMap((line) => [...line.querySelectorAll(".t")]);
  const boxes = words.map((word) => word.getBoundingClientRect());
  const stage = part.querySelector(".stage").getBoundingClientRect();
  const middle = (Math.min(...boxes.map((box) => box.left)) + Math.max(...boxes.map((box) => box.right))) / 2;
  return {
    said: lines.map((line) => line.textContent).join(""),
    shown: shown.length,
    aside: Math.abs(middle - stage.left - stage.width / 2) / stage.width,
  };
})()`;

/**
 * Ends a style element, opens an image and a bold element, and closes both kinds of quotes, so it
 * would show up as elements wherever a template puts it in unescaped.
 */
const BREAK_OUT = `red</style><img src=x>"'><b>`;
/**
 * The angle brackets are percent-encoded here, so this one does harm only if a template decodes
 * the font's name and then forgets to escape it.
 */
const FONT = `local:${encodeURIComponent(BREAK_OUT)}`;
const COLORS = "color bg emphasis accentColor strokeColor subColor subBg".split(" ");
const word = { text: BREAK_OUT, start: 0, end: 1 };
/**
 * The caption comes twice, since its effect is a slot of its own: first with hostile looks,
 * colours and fonts, then with an ordinary effect and only the word hostile.
 */
const hostile: [kind: string, slots: Slots][] = [
  [
    "caption",
    {
      ...Object.fromEntries(COLORS.map((name) => [name, BREAK_OUT])),
      words: [{ ...word, decoration: { highlight: "color", color: BREAK_OUT } }],
      preset: BREAK_OUT,
      animation: BREAK_OUT,
      sub: BREAK_OUT,
      font: FONT,
      subFont: FONT,
    },
  ],
  ["caption", { words: [word], effect: "kinetic-slam" }],
  [
    "title",
    { text: BREAK_OUT, sub: BREAK_OUT, fontFamily: FONT, color: BREAK_OUT, align: BREAK_OUT },
  ],
  ["stat", { value: BREAK_OUT, label: BREAK_OUT }],
  ["list", { title: BREAK_OUT, items: [BREAK_OUT] }],
];

test("a sentence is played in every look and motion, and its markup stays text", async (t) => {
  await using studio = new Studio(home);
  const { type } = hands(studio, ".captions");
  // The panel first draws when its fonts have settled, so there is nothing to look at before a
  // line exists.
  await studio.until("document.querySelector('.captions .cap-line') !== null");

  for (const sentence of SENTENCES) {
    await t.test(sentence, async () => {
      await type("text", sentence);
      const looks = CAPTION_PRESETS.map(({ id }) => ["look", id] as const);
      const motions = CAPTION_ANIMATION_IDS.map((id) => ["motion", id] as const);
      // Looks and motions are tried one after the other and not in every pair: the last look stays
      // chosen while the motions run.
      for (const [field, id] of [...looks, ...motions]) {
        await type(field, id);
        // Shares of the whole length: shortly after the start, on the way, and close to the end.
        for (const share of [0.06, 0.4, 0.95]) {
          const found = (await studio.run(lookAt(share))) as Record<string, number | string>;
          const { said, shown, aside } = found;
          const what = `${id} at ${share}: ${JSON.stringify(found)}`;
          // Spaces are not part of the lines' text, so "Happy New" is expected as "HappyNew".
          // Markup taken for text, or a lost word, would show here.
          assert.equal(said, sentence.replaceAll(" ", ""), what);
          // None would be a gap in the captions, and two would be lines that lie over each other.
          assert.equal(shown, 1, what);
          // The middle of the shown words may be off the stage's middle by less than a twentieth
          // of its width. The one look named here is exempt from that.
          assert.ok(id === "art-magazine" || Number(aside) < 0.05, what);
        }
      }
    });
  }

  await t.test("a key word is marked also where it is two words of the text", async () => {
    await type("kind", "caption");
    await type("look", "kw-yellow");
    await type("text", "在东京只吃便利店会怎么样");
    await type("keys", "大阪、便利店");
    // Marked words are known by the colour set on the element itself. Joining them below makes the
    // check independent of how the text was cut into words.
    const marked =
      "[...document.querySelectorAll('#graphic .t')].filter((word) => word.style.color)";
    assert.equal(await studio.run(`${marked}.map((word) => word.textContent).join("")`), "便利店");
    await type("keys", "");
  });

  // The page has filled its own registry, but this process renders too and needs the templates in
  // the one it imports.
  ensureTemplatesRegistered();
  /** Shows a graphic of these slots, and runs a function's body on it. */
  const lookAtGraphic = (kind: string, slots: Slots, body: string) => {
    const html = REGISTRY.get(kind)?.render(slots, "graphic").innerHtml;
    // As a JSON string the HTML can hold quotes and line breaks without ending the script that
    // carries it.
    return studio.run(`(() => {
      const graphic = document.querySelector("#graphic");
      graphic.innerHTML = ${JSON.stringify(html)};
      graphic.style.fontFamily = "var(--font-body)";
      ${body}
    })()`);
  };
  const slam = (text: string) => ({ words: [{ text }], effect: "kinetic-slam" });
  const big: [kind: string, slots: Slots, element: string][] = [
    ["stat", { value: "1,234,567,890,123" }, ".stat-val"],
    ["stat", { value: "1 234 567 890 €" }, ".stat-val"],
    ["stat", { value: "R$ 12.499,00" }, ".stat-val"],
    ["caption", slam("Verantwortungsbewusstsein"), ".w"],
    ["caption", slam("Ответственность"), ".w"],
  ];
  for (const [kind, slots, element] of big) {
    await t.test(`a ${kind} of one long word stands inside a tall picture`, async () => {
      // The graphic is made as wide as a tall picture only for the measurement and gets its usual
      // width back before the next case.
      const widthPx = await lookAtGraphic(
        kind,
        slots,
        `graphic.style.width = "1080px";
        const widthPx = graphic.querySelector("${element}").scrollWidth;
        graphic.style.width = "";
        return widthPx;`,
      );
      // scrollWidth counts what sticks out too, so more than 1080 means that the word runs over
      // the edge. The lower bound catches a word that was shrunk far too much or isn't there.
      assert.ok(Number(widthPx) > 500 && Number(widthPx) <= 1080, `${widthPx}`);
    });
  }

  for (const [kind, slots] of hostile) {
    await t.test(`a ${kind} full of markup`, async () => {
      const found = await lookAtGraphic(
        kind,
        slots,
        `const foreign = graphic.querySelectorAll("img, b").length;
        return [foreign, graphic.querySelector("style").sheet.cssRules.length > 1];`,
      );
      // No image or bold element came out of the slots, and the style sheet still has several
      // rules, so no slot ended it early.
      assert.deepEqual(found, [0, true]);
    });
  }
});
