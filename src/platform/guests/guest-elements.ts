import { noteGone } from "../browser/debugger-pipe.ts";
import type { Page } from "../browser/pages.ts";
import { windowOf } from "../browser/windows.ts";
import { openDialog } from "../dialogs.ts";
import { logger } from "../log.ts";
import type { ViewAct } from "../page-side/words.ts";
import { CanvasView, prepareViews } from "./canvas-view.ts";
import type { GuestPage, PageQuestion } from "./guest-page.ts";
import { partition } from "./partition.ts";

const log = logger("guests");

/** Has the view offer to load the page again. By itself it could end again and again. */
const ENDED = { "guest-ended": "yes" };

export type GuestWish = { partition: string; src: string };
type Opening = Extract<ViewAct, { does: "open" }>;
type Shown = {
  /** With the address that was asked for last, and the present size. */
  opening: Opening;
  /** What happened while the page was opened. */
  waiting: ViewAct[];
  guest?: GuestPage;
  view?: CanvasView;
  isOpen?: boolean;
  isClosed?: boolean;
};

/**
 * Lets the documents of a page show pages of outside sites, each in an element `<web-view src partition>`.
 * Its attributes "guest-id", "guest-address" and "guest-title" tell what it shows. Those pages go with the
 * element, or with its document.
 */
export function hostGuests(
  host: Page,
  rules: {
    /** Whether an element gets its page. All that it asks for is said here. */
    mayShow(wish: GuestWish): boolean;
    /** The page is there, and has loaded nothing yet. */
    opened(guest: GuestPage): void;
    /** Puts a page's question to the user. */
    answer(question: PageQuestion): Promise<boolean>;
  },
) {
  const shown = new Map<number, Shown>();
  /** How pages stood that went by themselves, as with their browser. Who loads them gets them again. */
  const lost = new Map<number, Opening>();

  function begin(number: number, opening: Opening) {
    const one: Shown = { opening, waiting: [] };
    shown.set(number, one);
    open(number, one).catch((error) => {
      log.warn(`a page was not shown: ${error.message}`);
      lose(number, one);
    });
  }

  async function open(number: number, one: Shown) {
    const { partition: name, size } = one.opening;
    const guest = await partition(name).open(size.width ? size : { width: 1280, height: 816 });
    if (one.isClosed) return guest.page.destroy();
    one.guest = guest;
    rules.opened(guest);
    const { page } = guest;
    page.once("destroyed", () => {
      one.opening.src = page.getURL() || one.opening.src;
      lose(number, one);
    });
    const label = (facts: Record<string, string>) => {
      if (shown.get(number) !== one) return;
      const said = JSON.stringify(facts);
      host.runBeside(`guestViews.label(${number}, ${said})`).catch(noteGone);
    };
    label({ "guest-id": String(page.id), "guest-ended": "" });
    // A password in it is between the user and the site.
    const address = () => ({
      "guest-address": page.getURL().replace(/(?<=^https?:..)[^/?#]*@/, ""),
    });
    page.on("did-navigate", () => label({ ...address(), "guest-title": "", "guest-ended": "" }));
    page.on("process-gone", () => label(ENDED));
    page.on("did-navigate-in-page", () => label(address()));
    page.on("word", (word, frame) => {
      if ("titled" in word && frame.isMain) label({ "guest-title": word.titled });
    });
    guest.askWith(rules.answer);
    one.view = new CanvasView(host, number, guest);
    await one.view.begin(size, (multi) =>
      openDialog({ parent: windowOf(host), files: true, multi }),
    );
    for (const act of one.waiting.splice(0)) take(one, act);
    one.isOpen = true;
    if (one.opening.src) await load(guest, one.opening.src);
  }

  async function load({ page }: GuestPage, src: string) {
    // The browser shows in the page what is wrong.
    if (await page.rules.mayNavigate(src)) await page.loadURL(src).catch(noteGone);
  }

  function take(one: Shown, act: ViewAct) {
    if (act.does === "load") {
      one.opening.src = act.src;
      if (one.guest && one.isOpen) load(one.guest, act.src).catch(noteGone);
      return;
    }
    if (act.does === "size") one.opening.size = act.size;
    if (one.view) one.view.take(act);
    else one.waiting.push(act);
  }

  function lose(number: number, one: Shown) {
    if (one.isClosed) return;
    const facts = JSON.stringify({ "guest-id": "", ...ENDED });
    host.runBeside(`guestViews.label(${number}, ${facts})`).catch(noteGone);
    close(number, one);
    lost.set(number, one.opening);
  }

  function regain(number: number, opening: Opening, act: ViewAct) {
    if (act.does === "size") opening.size = act.size;
    if (act.does === "load") opening.src = act.src;
    if (!["load", "go", "close"].includes(act.does)) return;
    lost.delete(number);
    if (act.does !== "close") begin(number, opening);
  }

  function close(number: number, one: Shown) {
    if (shown.get(number) === one) shown.delete(number);
    one.isClosed = true;
    one.view?.[Symbol.dispose]();
    one.guest?.page.destroy().catch(noteGone);
  }

  const closeAll = () => {
    for (const [number, one] of shown) close(number, one);
    lost.clear();
  };
  // What the user has begun there goes with the document, too.
  host.holdsMore = async () => {
    const used = [...shown.values()].filter(({ guest }) => guest?.usedAt);
    const held = await Promise.all(used.map(({ guest }) => guest?.page.objectsToLeave()));
    return held.includes(true);
  };
  host.on("did-navigate", closeAll);
  host.once("destroyed", closeAll);
  host.on("dom-ready", () => {
    prepareViews(host)
      .then(() => host.runBeside("guestViews.begin()"))
      .catch(noteGone);
  });
  host.on("word", (word, frame) => {
    if (!("view" in word) || !frame.isMain) return;
    const { view: number, act } = word;
    const one = shown.get(number);
    const before = lost.get(number);
    if (act.does === "open") {
      if (!rules.mayShow({ partition: act.partition, src: act.src })) return;
      begin(number, act);
    } else if (one && act.does === "close") close(number, one);
    else if (one) take(one, act);
    else if (before) regain(number, before, act);
  });
}
