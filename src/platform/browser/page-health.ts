import { setTimeout as wait } from "node:timers/promises";
import { logger } from "../log.ts";
import type { ExitReason, GoneProcess } from "../process-ends.ts";
import { type DebuggerConnection, noteGone } from "./debugger-pipe.ts";
import { beforeNextTry, isCutOff, TRIES } from "./page-navigation.ts";
import type { Page } from "./pages.ts";
import type { Target } from "./session.ts";

const log = logger("pages");

/** The browser's numbers for the faults that a load behind our own proxy can end with. */
const NUMBERS: Record<string, number> = {
  ERR_FAILED: -2,
  ERR_BLOCKED_BY_CLIENT: -20,
  ERR_BLOCKED_BY_RESPONSE: -27,
  ERR_CONNECTION_CLOSED: -100,
  ERR_CONNECTION_RESET: -101,
  ERR_TUNNEL_CONNECTION_FAILED: -111,
  ERR_PROXY_CONNECTION_FAILED: -130,
  ERR_TOO_MANY_REDIRECTS: -310,
  ERR_INVALID_RESPONSE: -320,
  ERR_EMPTY_RESPONSE: -324,
};
/** For an answer such as "HTTP ERROR 500" that had nothing to show. */
const HTTP_FAILURE = -379;

const PROCESS_ENDS: Record<string, ExitReason> = {
  normal: "clean-exit",
  abnormal: "abnormal-exit",
  killed: "killed",
  "failed to launch": "launch-failed",
  "integrity failure": "integrity-failure",
};

export type LoadFailure = { code: number; description: string; url: string };
export type ProcessEnd = Pick<GoneProcess, "reason" | "exitCode">;

/** Notices what goes wrong with a page, and lets the page tell of it. */
export async function watchHealth(page: Page, { info, debugger: connection }: Target) {
  tellFailedLoads(page, connection);
  reloadWhatLacksParts(page, connection);
  tellStuckScripts(page, connection);

  const { root } = (await page.session.start()).browser;
  const stopListening = root.on("Target.targetCrashed", ({ targetId, status, errorCode }) => {
    if (targetId !== info.targetId || page.isDestroyed) return;
    const reason = PROCESS_ENDS[status] ?? "crashed";
    page.emit("process-gone", { reason, exitCode: errorCode });
  });
  connection.ended.then(stopListening);
  await root.call("Target.setDiscoverTargets", { discover: true, filter: [{ type: "page" }] });
}

function tellFailedLoads(page: Page, connection: DebuggerConnection) {
  let hasFailed = false;
  let shown = "";
  let tries = 0;
  connection.on("Page.frameNavigated", ({ frame }) => {
    if (frame.parentId) return;
    hasFailed = frame.unreachableUrl !== undefined;
    shown = frame.loaderId;
    if (!hasFailed) tries = 0;
  });
  connection.on("Page.domContentEventFired", async () => {
    const url = page.getURL();
    if (!hasFailed || !url) return; // the window's empty document comes by itself
    // The browser's error page knows why it is there.
    const reason = { expression: "loadTimeDataRaw.errorCode" };
    const answer = await connection.call("Runtime.evaluate", reason).catch(() => undefined);
    const description = String(answer?.result.value ?? "ERR_FAILED");
    const code = description.startsWith("HTTP") ? HTTP_FAILURE : (NUMBERS[description] ?? -2);
    if (isCutOff(description) && ++tries < TRIES) {
      const failed = shown;
      do await beforeNextTry(tries);
      while (page.isTrying);
      if (shown === failed) await page.reload().catch(noteGone);
      return;
    }
    const isStillShown = hasFailed && !page.isDestroyed;
    if (isStillShown) page.emit("did-fail-load", { code, description, url });
  });
}

/** What the browser cuts off in the middle of a page stays away for good. */
function reloadWhatLacksParts(page: Page, connection: DebuggerConnection) {
  let loads = 0;
  let tries = 0;
  connection.on("Page.frameStartedLoading", ({ frameId }) => {
    if (frameId === page.targetId) loads++;
  });
  connection.on("Page.frameStoppedLoading", async ({ frameId }) => {
    const isOwn = !/^(https?:|data:|$)/.test(page.getURL());
    if (frameId !== page.targetId || !isOwn) return;
    const load = loads;
    const lacks = await page.runBeside("lacksParts()").catch(noteGone);
    if (load !== loads) return;
    if (lacks?.value !== true) {
      tries = 0;
    } else if (++tries < TRIES) {
      await beforeNextTry(tries - 1);
      if (load !== loads) return;
      log.info("parts of a page were lost on their way; loading it again");
      await page.reload().catch(noteGone);
    }
  });
}

/** The browser keeps it to itself that a page is stuck, so the page is asked for signs of life. */
async function tellStuckScripts(page: Page, connection: DebuggerConnection) {
  // A page that waits for the user's answer, or has no process, is silent too.
  let isExcused = false;
  const excuses = [
    ["Page.javascriptDialogOpening", true],
    ["Page.javascriptDialogClosed", false],
    ["Inspector.targetCrashed", true],
    ["Inspector.targetReloadedAfterCrash", false],
  ] as const;
  for (const [event, begins] of excuses) {
    connection.on(event, () => {
      isExcused = begins;
    });
  }

  // Nor does the browser ask a document anything while the next one is on its way, however slow that is.
  let isLeaving = false;
  connection.on("Page.frameStartedLoading", ({ frameId }) => {
    if (frameId === page.targetId) isLeaving = true;
  });
  connection.on("Page.frameNavigated", ({ frame }) => {
    if (!frame.parentId) isLeaving = false;
  });
  connection.on("Page.frameStoppedLoading", ({ frameId }) => {
    if (frameId === page.targetId) isLeaving = false;
  });

  const forAWhile = () => wait(page.patienceMs, "silence", { ref: false });
  let isStuck = false;
  while (!page.isDestroyed) {
    await forAWhile();
    const sign = connection.call("Runtime.evaluate", { expression: "0" }).then(
      () => "life",
      () => "end",
    );
    while ((await Promise.race([sign, forAWhile()])) === "silence") {
      if (isExcused || isLeaving || page.isDestroyed) continue;
      isStuck = true;
      page.emit("unresponsive");
    }
    if (isStuck && (await sign) === "life") {
      isStuck = false;
      page.emit("responsive");
    }
  }
}
