import { setTimeout as wait } from "node:timers/promises";
import { fromBrowserText } from "../addresses.ts";
import { noteGone } from "./debugger-pipe.ts";
import { resume, type Session, type Target } from "./session.ts";

/** A window that asks for no document within this time is closed without knowing its address. */
const NO_REQUEST_MS = 1000;

/** Takes a window over that may open after all. Its requests are judged here until this has settled. */
export type TakeWindow = (target: Target) => Promise<unknown>;

/** Hears which page, by the browser's name, wanted a window and for what, and may take it. */
type Wanted = (opener: string, url: string) => TakeWindow | undefined;

/** Takes a window that one of the application's own pages may open. Says whether it did. */
type Taken = (target: Target) => boolean;

/** No switch keeps pages from opening windows, so each is stopped before its first request. */
export function refuseWindows(session: Session, wanted: Wanted, taken: Taken = () => false) {
  const closeTarget = async (targetId: string) => {
    await session.closeTarget(targetId);
    await session.hideCarrier();
  };
  session.on("page", (target) => {
    if (!taken(target)) refuseWindow({ closeTarget }, target, wanted).catch(noteGone);
  });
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
    const take = info.openerId && wanted(info.openerId, fromBrowserText(request.url));
    // Closed while it waits, the window would leave the script stuck that opened it.
    const decided = take
      ? own.call("Fetch.continueRequest", { requestId })
      : own.call("Fetch.failRequest", { requestId, errorReason: "Aborted" });
    decided.catch(() => {});
    asked.resolve(take || undefined);
  });
  await own.call("Fetch.enable", { patterns: [{ urlPattern: "*" }] });
  resume(target);
  const take = await Promise.race([asked.promise, wait(NO_REQUEST_MS, undefined)]);
  if (!take) return session.closeTarget(info.targetId);
  await take(target).finally(stopListening);
}
