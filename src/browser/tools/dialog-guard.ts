import type { Protocol } from "devtools-protocol";
import type { CdpSession } from "../cdp/cdp-session.ts";

export const MAX_RECENT_DIALOGS = 32;
const DEFAULT_EXPECTATION_TTL_MS = 30_000;
const SHORTEST_TTL_MS = 100;
const ANSWER_MS = 5000;

export type DialogRecord = {
  type: "alert" | "confirm" | "prompt" | "beforeunload";
  message: string;
  url: string;
  defaultPrompt?: string;
  action: "accept" | "dismiss";
  promptText?: string;
  timestamp: number;
};

/** The answer to the next dialog. */
export type DialogExpectation = {
  action: "accept" | "dismiss";
  promptText?: string;
  ttlMs?: number;
};

/** Answers a page's dialogs at once, so that none holds it up. */
export type DialogGuard = {
  expectNext(expectation: DialogExpectation): void;
  /** Those that were not given here before. */
  drain(): DialogRecord[];
  recent(): DialogRecord[];
  dispose(): void;
};

export function createDialogGuard(cdp: CdpSession, now: () => number = Date.now): DialogGuard {
  const records: DialogRecord[] = [];
  let drained = 0;
  let expected: (DialogExpectation & { until: number }) | undefined;

  function answer(dialog: Protocol.Page.JavascriptDialogOpeningEvent, sessionId?: string) {
    const timestamp = now();
    const { message = "", url = "", defaultPrompt } = dialog;
    const type = typeOf(dialog.type);
    const { action, promptText } =
      expected && expected.until > timestamp ? expected : usualAnswer(type);
    expected = undefined;
    records.push({
      type,
      message,
      url,
      ...(defaultPrompt && { defaultPrompt }),
      action,
      ...(promptText !== undefined && { promptText }),
      timestamp,
    });
    if (records.length > MAX_RECENT_DIALOGS) {
      records.shift();
      drained = Math.max(0, drained - 1);
    }
    const given = { accept: action === "accept", ...(promptText !== undefined && { promptText }) };
    const options = { sessionId, timeoutMs: ANSWER_MS };
    cdp.send("Page.handleJavaScriptDialog", given, options).catch(() => {}); // it has closed
  }
  const stop = cdp.on("Page.javascriptDialogOpening", answer);

  return {
    expectNext(expectation) {
      const { ttlMs = DEFAULT_EXPECTATION_TTL_MS } = expectation;
      expected = { ...expectation, until: now() + Math.max(SHORTEST_TTL_MS, ttlMs) };
    },
    drain() {
      const fresh = records.slice(drained);
      drained = records.length;
      return fresh;
    },
    recent: () => [...records],
    dispose() {
      expected = undefined;
      stop();
    },
  };
}

const typeOf = (type: string): DialogRecord["type"] =>
  type === "confirm" || type === "prompt" || type === "beforeunload" ? type : "alert";

function usualAnswer(type: DialogRecord["type"]): DialogExpectation {
  const isQuestion = type === "confirm" || type === "prompt";
  return { action: isQuestion ? "dismiss" : "accept" };
}
