import type { WorkKind, workToLose } from "../core/running-work.ts";
import type { Page } from "../platform/browser/pages.ts";
import type { Window } from "../platform/browser/windows.ts";
import { messageBox } from "../platform/dialogs.ts";
import { ownText } from "./own-text.ts";

const CONFIRMED_FOR_MS = 5000;
const LEAVE = 0;
const STAY = 1;

const asked = new WeakSet<Page>();
const confirmedAt = new WeakMap<Page, number>();

/**
 * Asks the creator whether to leave the window's page, naming the work that ends with it. A yes
 * holds for a moment; behind an open question the page stays.
 */
export async function confirmLeave(window: Window, lost: WorkKind[] = []): Promise<boolean> {
  const { page } = window;
  if (performance.now() - (confirmedAt.get(page) ?? -Infinity) < CONFIRMED_FOR_MS) return true;
  if (asked.has(page)) return false;
  asked.add(page);
  const gone = new AbortController();
  const withdraw = () => gone.abort();
  page.once("destroyed", withdraw);
  try {
    await window.focus();
    if (!(await askToLeave(window, lost, gone.signal))) return false;
    confirmedAt.set(page, performance.now());
    return true;
  } finally {
    page.off("destroyed", withdraw);
    asked.delete(page);
  }
}

/** Asks in a window whether something may be left with what was begun there. */
export async function askToLeave(
  parent: Window | undefined,
  lost: WorkKind[] = [],
  signal?: AbortSignal,
): Promise<boolean> {
  const stops = ["leave.stops", ...lost.map((kind) => `leave.work.${kind}` as const)] as const;
  const answer = await messageBox({
    parent,
    type: "question",
    message: ownText("leave.title"),
    detail: lost.length > 0 ? stops.map(ownText).join("\n") : ownText("leave.detail"),
    buttons: [ownText("leave.leave"), ownText("leave.stay")],
    defaultId: STAY,
    cancelId: STAY,
    signal,
  });
  return answer === LEAVE;
}

/** Loads the window's page again, unless the creator would rather keep the work that this ends. */
export async function runGuardedReload(
  window: Window | undefined,
  workQuery: typeof workToLose,
  confirm: typeof confirmLeave,
  force = false,
): Promise<boolean> {
  if (!window || window.isDestroyed) return false;
  const lost = workQuery({ page: window.page.id });
  if (lost.length > 0 && !(await confirm(window, lost))) return false;
  return window.page.reload({ ignoreCache: force });
}
