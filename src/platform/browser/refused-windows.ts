import { setTimeout as wait } from "node:timers/promises";
import { fromBrowserText } from "../addresses.ts";
import { launch } from "../system.ts";
import { findBrowser } from "./browser.ts";
import { noteGone } from "./debugger-pipe.ts";
import { resume, type Session, type Target } from "./session.ts";

/** A window that asks for no document within this time is closed without knowing its address. */
const NO_REQUEST_MS = 1000;

/** Takes a window over that may open after all. Its requests are judged here until this has settled. */
export type TakeWindow = (target: Target) => Promise<unknown>;

/** Hears which page, by the browser's name, wanted a window and for what, and may take it. */
type Wanted = (opener: string | undefined, url: string) => TakeWindow | undefined;

/** Takes a window that one of the application's own pages may open. Says whether it did. */
type Taken = (target: Target) => boolean;

/** No switch keeps pages from opening windows, so each is stopped before its first request. */
export function refuseWindows(session: Session, wanted: Wanted, taken: Taken = () => false) {
  const closeTarget = async (targetId: string) => {
    await session.closeTarget(targetId);
    await session.hideCarrier();
  };
  session.on("page", (target) => {
    if (taken(target)) return;
    const { info } = target;
    const isGiven = !info.openerId && giveToUsersBrowser(fromBrowserText(info.url));
    const judge: Wanted = (opener, url) => {
      if (!opener && !isGiven) giveToUsersBrowser(url);
      return wanted(opener, url);
    };
    refuseWindow({ closeTarget }, target, judge).catch(noteGone);
  });
}

/**
 * A Mac takes any running browser of a kind for the user's own: links from mails and a press on it in the
 * Dock come to the one here. Theirs runs, or starts, beside it.
 */
function giveToUsersBrowser(address: string): boolean {
  const isEmpty = /^chrome:..new-?tab/.test(address);
  if (process.platform !== "darwin" || !(isEmpty || /^https?:/.test(address))) return false;
  const program = findBrowser();
  const [application = program] = /^.*?\.app(?=\/)/.exec(program) ?? [];
  const page = isEmpty ? [] : ["--args", address];
  launch("open", ["-n", "-a", application, ...page]).catch(noteGone);
  return true;
}

export async function refuseWindow(
  session: Pick<Session, "closeTarget">,
  target: Target,
  wanted: Wanted,
) {
  const { info, debugger: own } = target;
  // The browser's own, such as its history.
  if (info.url.startsWith("chrome://")) return session.closeTarget(info.targetId);
  const asked = Promise.withResolvers<TakeWindow | undefined>();
  const stopListening = own.on("Fetch.requestPaused", ({ requestId, request }) => {
    const take = wanted(info.openerId, fromBrowserText(request.url));
    // Closed while it waits, the window would leave the script stuck that opened it.
    const decided = take
      ? own.call("Fetch.continueRequest", { requestId })
      : own.call("Fetch.failRequest", { requestId, errorReason: "Aborted" });
    decided.catch(() => {});
    asked.resolve(take);
  });
  await own.call("Fetch.enable", { patterns: [{ urlPattern: "*" }] });
  resume(target);
  const take = await Promise.race([asked.promise, wait(NO_REQUEST_MS, undefined)]);
  if (!take) return session.closeTarget(info.targetId);
  await take(target).finally(stopListening);
}
