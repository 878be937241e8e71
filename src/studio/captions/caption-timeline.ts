/*
 * Turns a settled caption into animation statements, each a string, in the order in which they are
 * to run. Times are seconds counted from the start of the first word. First come the hidden states
 * and the entrances of single words, then the switching between parts, then the entrance of whole
 * lines, and last what each word does while it is spoken. The selectors rest on the ids and
 * classes that the markup in preset-caption.ts writes, so the two must change together.
 */
import { round3 } from "../templates/text-conversions.ts";
import { fromTo, set, setNow, to, type Values } from "../templates/timeline.ts";
import type { CaptionLook } from "./caption-animations.ts";
import type { PlacedWord, SettledCaption } from "./preset-caption.ts";

/** The look whose key words are coloured for the whole caption. */
const KEY_PHRASES = "kw-yellow";

/**
 * Counted from the caption's first word, not from the start of the film.
 */
type Times = { startSec: number; endSec: number };

/**
 * Expects the words in order of time: the first one gives the origin, the last one the end, and
 * nothing is sorted here.
 */
export function captionTimeline(caption: SettledCaption): string[] {
  const { id, words, look, isCue, sub, segments } = caption;
  const originSec = words[0]?.start ?? 0;
  // With a first word at 4, one at 5.2 gets 1.2. A word that starts before the first one gets 0
  // instead of a negative time.
  const since = (seconds: number) => Math.max(0, seconds - originSec);
  const placed = segments.flat(2);
  const durationSec = Math.max(0.04, (words.at(-1)?.end ?? 0) - originSec);
  // The first part starts at 0, each later one with its own first word.
  const shown = segments.map((rows, s): Times => {
    const inside = rows.flat();
    const startSec = s ? since(inside[0]?.word.start ?? 0) : 0;
    return { startSec, endSec: (inside.at(-1)?.word.end ?? 0) - originSec };
  });

  const timeline: string[] = [];
  if (!isCue) timeline.push(setNow(`#${id} .cap-line`, { autoAlpha: 0 }));
  // Entrances of single words are left to looks that have no motion: a typewriter, for one, sets
  // the opacity of these same elements.
  if (!look.motion && !look.wordMotion) {
    for (const { word, index } of placed) {
      const entrance = WORD_ENTRANCES.get(word.decoration?.animation);
      const at = round3(since(word.start));
      if (entrance) timeline.push(fromTo(`#${id}-w${index}`, ...entrance, at));
    }
  }
  if (sub) timeline.push(set(`#${id}-sub`, { autoAlpha: 1 }, 0));
  if (!isCue) {
    shown.forEach(({ startSec }, s) => {
      const next = shown[s + 1];
      timeline.push(set(`#${id}-s${s}`, { autoAlpha: 1 }, round3(startSec)));
      // A part goes at the very moment the next one comes, so two are never shown together. The
      // last part has no successor and stays.
      if (next) timeline.push(set(`#${id}-s${s}`, { autoAlpha: 0 }, round3(next.startSec)));
    });
  }

  // Tested before isCue, since typed words replace the entrance of the lines in a cue as well.
  if (look.motion === "typewriter") {
    timeline.push(setNow(`#${id} .w`, { opacity: 0 }));
    for (const { word, index } of placed) {
      timeline.push(set(`#${id}-w${index}`, { opacity: 1 }, round3(since(word.start))));
    }
  } else if (isCue) {
    // One plate around all lines can fade by itself while the lines move. Rows with plates of
    // their own have no such common box.
    const hasPlate = look.bg && !look.stack?.plates;
    const plate = hasPlate ? `#${id} .cap-stack` : undefined;
    timeline.push(...captionEntrance(`#${id} .cap-line`, look.motion, 0, durationSec, plate));
  } else {
    shown.forEach(({ startSec, endSec }, s) => {
      const target = `#${id}-s${s}`;
      timeline.push(...captionEntrance(target, look.motion, startSec, endSec - startSec));
    });
  }
  if (sub) {
    // The words of a translation carry no ids, so they can't appear one by one.
    const motion = sub.look.motion === "typewriter" ? "fade" : sub.look.motion;
    timeline.push(...captionEntrance(`#${id} .cap-sub-line`, motion, 0, durationSec));
  }

  if (look.mode === "emphasis") {
    placed.forEach((one, i) => {
      const startSec = since(one.word.start);
      // A word stays marked until the next one starts, which leaves no unmarked gap: spoken from 4
      // to 4.5 with the next at 4.6, it ends at 0.6. The maximum keeps the end from falling before
      // the start.
      const endSec = Math.max(startSec, since(placed[i + 1]?.word.start ?? one.word.end));
      timeline.push(...spokenWord(one, { startSec, endSec }, caption));
    });
  }
  return timeline;
}

/**
 * A Map finds nothing for undefined or for names such as "toString", which a plain object would
 * inherit.
 */
const WORD_ENTRANCES = new Map<unknown, [start: Values, end: Values]>([
  [
    "pop",
    [
      { scale: 0.72, opacity: 0 },
      { scale: 1, opacity: 1, duration: 0.22, ease: "back.out(1.8)" },
    ],
  ],
  [
    "rise",
    [
      { y: 18, opacity: 0 },
      { y: 0, opacity: 1, duration: 0.26, ease: "power2.out" },
    ],
  ],
]);

/** Where lines come from, and where they rest; any other motion only fades. */
const ENTRANCES = new Map<unknown, [start: Values, end: Values]>([
  ["rise", [{ y: 36 }, { y: 0 }]],
  ["pop", [{ scale: 0.82 }, { scale: 1 }]],
  ["slide", [{ x: -72 }, { x: 0 }]],
  ["blur", [{ filter: "blur(8px)" }, { filter: "blur(0px)" }]],
]);

/** A plate around the lines fades in while they move. */
function captionEntrance(
  target: string,
  motion: CaptionLook["motion"],
  atSec: number,
  durationSec: number,
  plate?: string,
): string[] {
  if (!motion || motion === "typewriter") return [];
  const at = round3(atSec);
  // Two fifths of the time shown, within 0.02 and 0.24: 0.3 seconds give 0.12, while 1 second is
  // cut to 0.24. The lower bound also catches a part of no length. Without immediateRender: false,
  // GSAP would apply the start values before their time.
  const how = {
    duration: round3(Math.max(0.02, Math.min(0.24, durationSec * 0.4))),
    ease: motion === "pop" ? "back.out(1.5)" : "power2.out",
    immediateRender: false,
  };
  const [start, end] = ENTRANCES.get(motion) ?? [{}, {}];
  const hidden = { opacity: 0 };
  const visible = { opacity: 1 };
  if (!plate) return [fromTo(target, { ...hidden, ...start }, { ...visible, ...end, ...how }, at)];
  const faded = fromTo(plate, hidden, { ...visible, ...how }, at);
  // Opacity is left to the plate here, as the lines inside fade along with it. A plain fade has no
  // movement to add.
  return motion === "fade" ? [faded] : [faded, fromTo(target, start, { ...end, ...how }, at)];
}

/** What happens to a word while it is spoken. */
function spokenWord(
  { word, index, color }: PlacedWord,
  { startSec, endSec }: Times,
  { id, look, fontPx }: SettledCaption,
): string[] {
  const text = `#${id}-w${index} .t`;
  const deco = `#${id}-w${index} .deco`;
  const [start, end] = [round3(startSec), round3(endSec)];
  const timeline: string[] = [];
  // Key words are coloured before playback and stay so, hence neither their times nor an estimated
  // timing matter.
  if (look.id === KEY_PHRASES) {
    if (!word.emphasis) return [];
    if (look.emphasis) timeline.push(setNow(text, { color: look.emphasis }));
    if (look.deco) timeline.push(setNow(deco, { scaleX: 1 }));
    return timeline;
  }
  if (word.timing === "estimated") return [];
  // A word whose own decoration colours it keeps that colour. The others return to the colour of
  // their row, which may differ from the look's text colour.
  if (look.emphasis && word.decoration?.highlight !== "color") {
    timeline.push(set(text, { color: look.emphasis }, start), set(text, { color }, end));
  }
  if (look.wordMotion) {
    // Up and back within the word's own length. Half of it is the most each way may take, so the
    // return can't begin before the peak: 0.5 seconds give 0.12 up and a return from 0.38, 0.1
    // seconds give 0.05 each way.
    const holdSec = Math.max(0.02, word.end - word.start);
    const duration = round3(Math.min(0.12, holdSec / 2));
    const [rest, peak] = wordMotion(look, fontPx);
    timeline.push(
      fromTo(text, rest, { ...peak, duration, ease: "power2.out", immediateRender: false }, start),
      to(
        text,
        { ...rest, duration, ease: "power2.in" },
        round3(Math.max(0, startSec + holdSec - duration)),
      ),
    );
  }
  if (look.deco) {
    timeline.push(
      fromTo(deco, { scaleX: 0 }, { scaleX: 1, duration: 0.12, ease: "power3.out" }, start),
      to(deco, { scaleX: 0, duration: 0.1 }, end),
    );
  }
  return timeline;
}

/**
 * Any motion besides pulse and bounce ends up as a glow. At 64px a bounce lifts the word by
 * 8.96px, and a glow is blurred by 16px.
 */
function wordMotion(look: CaptionLook, fontPx: number): [rest: Values, peak: Values] {
  if (look.wordMotion === "pulse") return [{ scale: 1 }, { scale: 1.16 }];
  if (look.wordMotion === "bounce") return [{ y: 0 }, { y: round3(-fontPx * 0.14) }];
  const glow = `0 0 ${Math.round(fontPx * 0.25)}px ${look.emphasis ?? look.text}`;
  return [{ textShadow: "none" }, { textShadow: glow }];
}
