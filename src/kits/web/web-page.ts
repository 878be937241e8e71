import { setTimeout as wait } from "node:timers/promises";
import { browsingSession } from "../../browser/browsing-session.ts";
import { faultOf, loadWithin } from "../../browser/load-within.ts";
import { FACTS_SCRIPT, type PageFacts, ROOTS_OF } from "../../browser/page-facts.ts";
import { faultMessage, scoped } from "../../core/log.ts";
import { SessionPage } from "../../platform/browser/session-page.ts";
import { deadline } from "../../platform/deadline.ts";
import { CLEAR_OVERLAYS } from "./clear-overlays.ts";
import { DEVICES, type Device, PHONE_UA } from "./devices.ts";

const LOAD_MS = 30_000;
const KIND_MS = 2000;
const READY_MS = 10_000;
const READY_EVERY_MS = 200;
const SETTLE_MS = 1200;
const COMING_MS = 6000;
const COMING_EVERY_MS = 150;
const COMING_ROUNDS = 3;
const SCROLL_THROUGH_MS = 20_000;
const LATE_OVERLAYS_MS = 1500;
const EVALUATE_TIMEOUT_MS = 15_000;
const CAPTURE_MS = 20_000;

const NOT_ANSWERING = "the page stopped answering";
export const NOT_PUBLIC =
  "the address leads to this computer or its local network; only public web pages can be opened";

/** What the browser says when a document has gone while it was looked at. */
const MOVED_ON = /navigated or closed|not attached to an active page/i;

const log = scoped("web");

/** Some are never read to their end. */
const DOCUMENT_READ = `document.readyState === "loading" && new Promise((read) => {
  addEventListener("DOMContentLoaded", () => read());
  setTimeout(read, 2000);
})`;

/** What scrolls the page: mostly itself, but many sites leave that to an element that fills their window. */
const SCROLLER = `(() => {
  const root = document.scrollingElement ?? document.documentElement;
  const wayOf = ({ scrollHeight, clientHeight }) => scrollHeight - clientHeight;
  if (wayOf(root) > innerHeight / 10) return root;
  const scrolls = (one) =>
    wayOf(one) > wayOf(root) &&
    one.clientHeight > innerHeight * 0.8 &&
    one.clientWidth > innerWidth / 2 &&
    /auto|scroll/.test(getComputedStyle(one).overflowY);
  return document.elementsFromPoint(innerWidth / 2, innerHeight / 2).find(scrolls) ?? root;
})()`;

const BOTTOM = `(({ scrollHeight, clientHeight }) => scrollHeight - clientHeight)(${SCROLLER})`;

/**
 * Makes what loads only when it comes into view come before it is looked for. From then on a page that snaps
 * to places of its own stays wherever it is scrolled to.
 */
const SCROLL_THROUGH = `(async () => {
  const pause = (ms) => new Promise((resolve) => setTimeout(resolve, ms));
  const page = ${SCROLLER};
  for (const { style } of [document.documentElement, page]) {
    style.setProperty("scroll-snap-type", "none", "important");
  }
  const isAtEnd = () => page.scrollTop + page.clientHeight >= page.scrollHeight - 2;
  for (let steps = 0; steps < 25 && !isAtEnd(); steps++) {
    page.scrollBy({ top: innerHeight * 0.9, behavior: "instant" });
    await pause(150);
  }
  page.scrollTo({ top: 0, behavior: "instant" });
  await pause(400);
})()`;

/** Figures that count up as they come into view are wrong until they stand. Some texts never do. */
const TEXTS_STAND = `new Promise((resolve) => {
  const stand = () => {
    changes.disconnect();
    resolve();
  };
  let still = setTimeout(stand, 500);
  const changes = new MutationObserver(() => {
    clearTimeout(still);
    still = setTimeout(stand, 500);
  });
  changes.observe(document, { childList: true, characterData: true, subtree: true });
  setTimeout(stand, 3000);
})`;

/** What fades or slides in, or is on its way, as the page comes to a place. */
const IN_PLACE = `async () => {
  const until = performance.now() + 2500;
  const isInView = (one) => {
    const { top, bottom, left, right } = one.getBoundingClientRect();
    return bottom > 0 && top < innerHeight && right > 0 && left < innerWidth;
  };
  const endsSoon = ({ playState, currentTime, effect }) =>
    playState === "running" && effect?.getComputedTiming().endTime - currentTime < 2000;
  for (;;) {
    const coming = [
      ...document.getAnimations().filter(endsSoon).map(({ finished }) => finished),
      ...[...document.images].filter((one) => !one.complete && isInView(one)).map((one) => one.decode()),
    ];
    const left = until - performance.now();
    if (coming.length === 0 || left <= 0) return;
    const late = new Promise((resolve) => setTimeout(resolve, left));
    await Promise.race([Promise.allSettled(coming), late]);
    await new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve)));
  }
}`;

/**
 * Gives where the page then stands, once it has been painted there, and whether it has the phrase. Line breaks
 * and kinds of quotation marks don't count: agents write what they have read.
 */
const SCROLL_TO = String.raw`async (top, find) => {
  const seen = (text) =>
    text.replace(/[‘’]/g, "'").replace(/[“”]/g, '"').replace(/\s+/g, " ").toLowerCase();
  const phrase = seen(find);
  const page = ${SCROLLER};
  const placeIn = (root) => {
    const texts = document.createTreeWalker(root.body ?? root, NodeFilter.SHOW_TEXT);
    while (texts.nextNode()) {
      const { data, parentElement } = texts.currentNode;
      if (!seen(data).includes(phrase)) continue;
      const box = (parentElement ?? root.host).getBoundingClientRect();
      if (box.width && box.height) return box;
    }
  };
  let place;
  for (const root of phrase ? (${ROOTS_OF})(document) : []) place ??= placeIn(root);
  if (place) top = Math.max(0, place.top + page.scrollTop - innerHeight * 0.15);
  page.scrollTo({ top, behavior: "instant" });
  await new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve)));
  await new Promise((resolve) => setTimeout(resolve, 250));
  await (${IN_PLACE})();
  return { top: page.scrollTop, isFound: !phrase || place !== undefined };
}`;

type Place = { top: number; isFound: boolean };

/** What an agent is told of a phrase that can't be shown. */
export const notFound = (phrase: string) =>
  `"${phrase}" isn't on the page in one piece: try fewer of its words`;

/** A public page in a window that nobody sees. Whoever opened it closes it. */
export type WebPage = Awaited<ReturnType<typeof openWebPage>>;

export async function openWebPage(address: string, device: Device) {
  const { css, scale } = DEVICES[device];
  const page = await SessionPage.open(browsingSession(), { ...css, scale });
  async function answering<T>(work: () => Promise<T>, limitMs: number): Promise<T> {
    try {
      return await deadline(work(), limitMs, NOT_ANSWERING);
    } catch (error) {
      const isLost = page.isGone || MOVED_ON.test(faultMessage(error));
      throw isLost ? new Error(NOT_ANSWERING) : error;
    }
  }
  /** A page may lead on to another while it is looked at. Then that one is. */
  async function look<T>(at: () => Promise<T>): Promise<T> {
    try {
      return await at();
    } catch (error) {
      if (!MOVED_ON.test(faultMessage(error))) throw error;
      await page.run(DOCUMENT_READ);
      return at();
    }
  }
  const evaluate = (code: string, limitMs = EVALUATE_TIMEOUT_MS) =>
    answering(() => look(() => page.run(code)), limitMs);
  try {
    if (device === "phone") await page.setUserAgent(PHONE_UA);
    await load(page, address);
    // The browser shows it in a frame that nobody can read or picture.
    const kind = await evaluate("document.contentType", KIND_MS).catch(() => "");
    if (kind === "application/pdf") throw new Error("the page did not open: it is a PDF");
    // It may lead on to another meanwhile, as after a look at the visitor's browser.
    for (let looks = 0, begun: unknown; looks < 2; looks++) {
      const before = begun;
      begun = await evaluate("performance.timeOrigin");
      if (begun === before) break;
      await settle(page, evaluate);
      await clearOverlays(page, evaluate);
    }
    if (page.fault) throw notOpened(page.fault);
  } catch (error) {
    void page.close();
    throw error;
  }

  /** How far it can be scrolled, in the page's points. */
  const bottom = async () => Number(await evaluate(BOTTOM));

  return {
    device,
    css,
    evaluate,
    bottom,
    async facts(): Promise<PageFacts> {
      const read = `(async () => [await (${DOCUMENT_READ}), ${FACTS_SCRIPT}, ${BOTTOM}])()`;
      const [, facts, way] = (await evaluate(read)) as [unknown, PageFacts, number];
      return { ...facts, screens: Math.ceil(way / css.height) + 1 };
    },

    /**
     * Scrolls to a screen, or to where a phrase stands first. Gives the position in the page's points, and
     * whether the page has the phrase.
     */
    async scrollTo({ screen = 0, find = "" }: { screen?: number; find?: string }): Promise<Place> {
      const top = Math.max(0, Math.floor(screen)) * css.height;
      const asked = `(${SCROLL_TO})(${top}, ${JSON.stringify(find.trim())})`;
      return (await evaluate(asked)) as Place;
    },

    /** What the window shows, as a PNG of the device's full size. */
    capture: () => answering(() => look(() => page.capture()), CAPTURE_MS),

    /** The same at a position in the page's points. */
    captureAt: (top: number) =>
      answering(async () => {
        await page.run(`${SCROLLER}.scrollTo({ top: ${top}, behavior: "instant" })`);
        return page.capture();
      }, CAPTURE_MS),

    /** Has pictures so many pixels wide from now on. */
    setScale: (scale: number) => page.setScreen({ ...css, scale }),

    close: () => page.close(),
  };
}

async function load(page: SessionPage, address: string) {
  try {
    await loadWithin(page, address, LOAD_MS);
  } catch (error) {
    throw page.isGone ? new Error(NOT_PUBLIC) : notOpened(faultOf(error));
  }
  if (page.isGone) throw new Error(NOT_PUBLIC);
  if (page.fault) throw notOpened(page.fault);
  if (["", "about:blank"].includes(page.getURL())) {
    throw new Error("the page did not open in time");
  }
}

const notOpened = (fault: string) =>
  new Error(fault === "ERR_BLOCKED_BY_CLIENT" ? NOT_PUBLIC : `the page did not open: ${fault}`);

type Evaluate = (code: string, limitMs?: number) => Promise<unknown>;

async function settle(page: SessionPage, evaluate: Evaluate) {
  const until = performance.now() + READY_MS;
  const isReady = () => evaluate('document.readyState === "complete"').catch(() => true);
  while (!(await isReady()) && performance.now() < until) await wait(READY_EVERY_MS);
  await wait(SETTLE_MS);
  await allHasCome(page);
  await evaluate(SCROLL_THROUGH, SCROLL_THROUGH_MS).catch((error) => {
    log.warn(`page settle: ${faultMessage(error)}`);
  });
}

/** Many pages ask for what they show only when they have loaded. */
async function allHasCome(page: SessionPage) {
  const until = performance.now() + COMING_MS;
  // One answer is often followed by the next question. Some pages never stop asking.
  for (let round = 0; round < COMING_ROUNDS && page.isWaiting(); round++) {
    const begun = performance.now();
    while (page.isWaiting(begun) && performance.now() < until) await wait(COMING_EVERY_MS);
    await wait(COMING_EVERY_MS);
  }
}

async function clearOverlays(page: SessionPage, evaluate: Evaluate) {
  const clear = async () => {
    const hidden = Number(await evaluate(CLEAR_OVERLAYS).catch(() => 0));
    if (hidden > 0) log.info(`page: ${hidden} banner or pop-up hidden`);
  };
  await clear();
  // Some come only after a while.
  const textsStand = evaluate(TEXTS_STAND).catch(() => {});
  await Promise.all([wait(LATE_OVERLAYS_MS), textsStand, allHasCome(page)]);
  await clear();
}
