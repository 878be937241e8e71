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

export type GuestWish = { partition: string; src: string };
type Opening = Extract<ViewAct, { does: "open" }>;
type Shown = {
  /** The address that was asked for last. */
  src: string;
  /** What happened while the page was opened. */
  waiting: ViewAct[];
  isOpen?: boolean;
  guest?: GuestPage;
  view?: CanvasView;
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

  async function open(number: number, { partition: name, size }: Opening, one: Shown) {
    const guest = await partition(name).open(size.width ? size : { width: 1280, height: 816 });
    if (one.isClosed) return guest.page.destroy();
    one.guest = guest;
    rules.opened(guest);
    const { page } = guest;
    page.once("destroyed", () => close(number, one));
    const label = (facts: Record<string, string>) => {
      if (shown.get(number) !== one) return;
      const said = JSON.stringify(facts);
      host.runBeside(`guestViews.label(${number}, ${said})`).catch(noteGone);
    };
    label({ "guest-id": String(page.id) });
    const address = () => ({ "guest-address": page.getURL() });
    page.on("did-navigate", () => label({ ...address(), "guest-title": "" }));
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
    if (one.src) await load(guest, one.src);
  }

  async function load({ page }: GuestPage, src: string) {
    // The browser shows in the page what is wrong.
    if (await page.rules.mayNavigate(src)) await page.loadURL(src).catch(noteGone);
  }

  function take(one: Shown, act: ViewAct) {
    if (act.does === "load") {
      one.src = act.src;
      if (one.guest && one.isOpen) load(one.guest, act.src).catch(noteGone);
    } else if (one.view) one.view.take(act);
    else one.waiting.push(act);
  }

  function close(number: number, one: Shown) {
    if (shown.get(number) === one) shown.delete(number);
    one.isClosed = true;
    one.view?.[Symbol.dispose]();
    one.guest?.page.destroy().catch(noteGone);
  }

  const closeAll = () => {
    for (const [number, one] of shown) close(number, one);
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
    if (act.does === "open") {
      if (!rules.mayShow({ partition: act.partition, src: act.src })) return;
      const fresh: Shown = { src: act.src, waiting: [] };
      shown.set(number, fresh);
      open(number, act, fresh).catch((error) => {
        log.warn(`a page was not shown: ${error.message}`);
        close(number, fresh);
      });
    } else if (one && act.does === "close") close(number, one);
    else if (one) take(one, act);
  });
}
