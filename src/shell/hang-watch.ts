/*
 * Waits out a grace time when a page stops responding, then asks whether to reload it.
 * `watchHangs` keeps the moment of the stop and the pending question; recovery or the page's
 * destruction aborts that question, whether it is still waiting or already on screen.
 * `askAboutHang` shows the message box and maps its button to an answer.
 */
import { setTimeout as wait } from "node:timers/promises";
import type { Page } from "../platform/browser/pages.ts";
import type { Window } from "../platform/browser/windows.ts";
import { messageBox } from "../platform/dialogs.ts";
import { ownText } from "./own-text.ts";

const WAIT = 0;
const RELOAD = 1;

type Answer = "reload" | "wait";

/** Asks what to do about a page that stays stuck, and takes the question back when it recovers. */
export function watchHangs(
  page: Page,
  deps: {
    /** How long a stuck page may take to recover before the creator is asked. */
    graceMs: number;
    ask(signal: AbortSignal): Promise<Answer>;
    reload(): void;
    stopped(): void;
    recovered(stoppedForMs: number): void;
  },
) {
  // Kept through repeated events and a "wait" answer, so `recovered` gets the whole span; cleared
  // by a reload.
  let stoppedAt: number | undefined;
  let question: AbortController | undefined;

  async function ask(own: AbortController): Promise<Answer> {
    const { signal } = own;
    // An abort during the grace time rejects here, so a short hang never opens a box.
    await wait(deps.graceMs, undefined, { signal, ref: false });
    return deps.ask(signal);
  }

  page.on("unresponsive", async () => {
    if (stoppedAt === undefined) {
      stoppedAt = performance.now();
      deps.stopped();
    }
    if (question) return;
    const own = new AbortController();
    question = own;
    const answer = await ask(own).catch(() => "wait");
    // A withdrawn question may still settle late; it must neither reload the page nor clear a
    // newer question.
    if (question !== own) return;
    question = undefined;
    if (answer !== "reload") return;
    stoppedAt = undefined;
    deps.reload();
  });

  const withdraw = () => {
    question?.abort();
    question = undefined;
  };
  page.on("responsive", () => {
    if (stoppedAt !== undefined) deps.recovered(performance.now() - stoppedAt);
    stoppedAt = undefined;
    withdraw();
  });
  page.once("destroyed", withdraw);
}

export async function askAboutHang(window: Window, signal: AbortSignal): Promise<Answer> {
  const answer = await messageBox({
    parent: window,
    type: "warning",
    message: ownText("hang.title"),
    detail: ownText("hang.detail"),
    buttons: [ownText("hang.wait"), ownText("hang.reload")],
    defaultId: WAIT,
    cancelId: WAIT,
    noLink: true,
    signal,
  });
  return answer === RELOAD ? "reload" : "wait";
}
