/*
 * Lets somebody try out captions, titles, lists and big numbers. The form's fields become a
 * template's slots, the template returns HTML and the body of a script, and GSAP plays that script
 * on the graphic. Every input but the time slider's draws all of it anew, and the slider only
 * moves within what is drawn. The current timeline is shared by the handlers and replaced at each
 * drawing. Templates have to be registered and the looks offered before the first one.
 */
import { gsap } from "gsap";
import { CAPTION_ANIMATIONS } from "../src/studio/captions/caption-animations.ts";
import { CAPTION_PRESETS } from "../src/studio/captions/caption-presets.ts";
import { type CaptionWord, wordsFromText } from "../src/studio/captions/words.ts";
import {
  DISPLAY_TEXT_ANIMATION_IDS,
  DISPLAY_TEXT_PRESET_IDS,
} from "../src/studio/display-text/display-text-presets.ts";
import { CATALOGS } from "../src/studio/messages.ts";
import { ensureTemplatesRegistered } from "../src/studio/templates/built-in-templates.ts";
import { REGISTRY, type Slots } from "../src/studio/templates/template-registry.ts";
import { corner } from "./corner.ts";

const WIDTH_PX = 1920;
const WORD_SEC = 0.45;
/** How long a graphic stands after its last word. */
const REST_SEC = 0.8;

const desk = corner(
  "Captions and graphics",
  `<div class="stage"><div id="graphic"></div></div>
   <form><textarea name="text" rows="2" aria-label="What is said">新年快乐！Happy New Year to all of you, 今晚一起去看烟花。</textarea>
   <input name="sub" aria-label="The second line" placeholder="A second line">
   <input name="keys" aria-label="Key words" placeholder="Key words">
   <select name="kind" aria-label="Kind">
   <option value="caption">Caption</option><option value="title">Title</option>
   <option value="list">List</option><option value="stat">Big number</option></select>
   <select name="look" aria-label="Look"></select>
   <select name="motion" aria-label="Motion"></select>
   <input name="time" type="range" min="0" step="any" value="0" aria-label="Time">
   <button>Play</button></form>`,
  "text",
);
desk.classList.add("captions");
const field = <T extends HTMLElement = HTMLInputElement>(name: string) =>
  desk.querySelector(`[name=${name}]`) as T;
const text = field("text");
const sub = field("sub");
const keys = field("keys");
const time = field("time");
const kind = field<HTMLSelectElement>("kind");
const look = field<HTMLSelectElement>("look");
const motion = field<HTMLSelectElement>("motion");
const graphic = desk.querySelector("#graphic") as HTMLElement;

/**
 * An empty timeline stands in until the first drawing, so that the form's handlers and draw()
 * always have one to pause, restart or kill.
 */
let timeline = gsap.timeline();

ensureTemplatesRegistered();
offerLooks();
// Words are measured in fonts that the page has loaded.
const fonts = [400, 800].map((weight) => document.fonts.load(`${weight} 1px "Noto Sans SC"`));
// allSettled goes on even when a font can't be loaded, so the graphic is drawn in any case.
Promise.allSettled(fonts).then(() => {
  draw();
  timeline.pause(timeline.duration() / 2); // playing costs a core, and nobody may be looking
});
desk.querySelector("form")?.addEventListener("input", ({ target }) => {
  if (target === time) timeline.pause(Number(time.value));
  else {
    // This has to come before draw(), which reads the chosen look and motion: new choices put both
    // back to the usual one, and an old id may not exist for the new kind.
    if (target === kind) offerLooks();
    draw();
  }
});
desk.querySelector("form")?.addEventListener("submit", (event) => {
  event.preventDefault();
  timeline.restart();
});

function offerLooks() {
  const isCaption = kind.value === "caption";
  const looks = isCaption
    ? CAPTION_PRESETS.map(({ id, name }) => [id, name])
    : DISPLAY_TEXT_PRESET_IDS.map((id) => [id, `engine.textPreset.${id}`]);
  const motions = isCaption
    ? CAPTION_ANIMATIONS.map(({ id, name }) => [id, name])
    : DISPLAY_TEXT_ANIMATION_IDS.map((id) => [id, id]);
  offer(look, [["", "Usual look"], ...looks]);
  offer(motion, [["", "Usual motion"], ...motions]);
}

function offer(select: HTMLSelectElement, choices: string[][]) {
  const english = CATALOGS.get("en");
  // Some names are keys of the message catalogue, and a name that it lacks is shown as it stands.
  const options = choices.map(([id, name = ""]) => new Option(english?.get(name) ?? name, id));
  select.replaceChildren(...options);
  // slots() hands no look or motion to lists and numbers, so there is nothing to choose for them.
  select.disabled = kind.value === "list" || kind.value === "stat";
}

/** The words as if somebody had said them: guessed times would leave them unmarked. */
function spokenWords(): CaptionWord[] {
  // Ten characters take 10 × 0.12 + 0.45 = 1.65 seconds, and an empty text still has 0.45.
  const seconds = text.value.length * 0.12 + WORD_SEC;
  const words = wordsFromText(text.value, 0, seconds);
  const wanted = keys.value.toLowerCase().split(/[\s,，、]+/);
  // A key may be several words, as "便利店" is.
  const whole = words.map((word) => word.text.toLowerCase()).join("");
  const marked: [from: number, to: number][] = [];
  // Empty keys must go, as they come from an empty field or a comma at the end: indexOf finds an
  // empty string at every position, and the loop below would not end.
  for (const key of wanted.filter(Boolean)) {
    for (let at = whole.indexOf(key); at >= 0; at = whole.indexOf(key, at + 1)) {
      marked.push([at, at + key.length]);
    }
  }
  // Positions count in the joined words, where nothing stands between them, just as the keys were
  // looked up.
  let end = 0;
  return words.map(({ timing: _, ...word }) => {
    const start = end;
    end += word.text.length;
    // Any overlap marks the whole word. With a key at 2 to 5, words at 2 to 4 and 4 to 5 are both
    // marked, and one at 0 to 2 isn't.
    const emphasis = marked.some(([from, to]) => from < end && to > start);
    return { ...word, emphasis };
  });
}

function slots(words: readonly CaptionWord[]): Slots {
  const [first = "", ...others] = text.value.split("\n");
  switch (kind.value) {
    case "title":
      return { text: text.value, sub: sub.value, preset: look.value, animation: motion.value };
    case "list":
      return { title: sub.value, items: [first, ...others] };
    case "stat":
      return { value: text.value, label: sub.value };
    default:
      return {
        words,
        sub: sub.value,
        preset: look.value,
        animation: motion.value,
        canvasW: WIDTH_PX,
        yPct: 80,
      };
  }
}

function draw() {
  const words = spokenWords();
  // Without any words the graphic still stands for the rest of 0.8 seconds.
  const durationSec = (words.at(-1)?.end ?? 0) + REST_SEC;
  const drawn = REGISTRY.get(kind.value)?.render(slots(words), graphic.id, 0, durationSec);
  // The old timeline must stop before its elements are replaced, or it would go on moving the
  // slider beside the new one.
  timeline.kill();
  graphic.innerHTML = drawn?.innerHtml ?? "";
  // A value set by script fires no input event, so the moving slider doesn't pause its own
  // playback.
  timeline = gsap.timeline({ onUpdate: () => (time.value = String(timeline.time())) });
  // The template's script gets the timeline and GSAP as its two parameters. It runs after the HTML
  // is in place, so it finds the elements that it moves.
  new Function("tl", "gsap", drawn?.timelineBody ?? "")(timeline, gsap);
  // This changes nothing, but it makes the timeline last until this moment, even if the last
  // movement ends sooner.
  timeline.set({}, {}, durationSec);
  time.max = String(durationSec);
}
