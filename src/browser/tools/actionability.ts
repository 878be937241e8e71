/*
 * Finds an element and asks the page again and again whether it can be acted on, until it is
 * ready, forbidden or out of time. Each round locates the element anew, scrolls it into view if it
 * must be visible, runs the probe in its own frame and then looks for covers from the frames
 * around it. The handle of a ready element passes to the caller with its release function; the
 * handles of failed rounds are released here. The last obstacle met is kept for the error message.
 */
import { setTimeout as wait } from "node:timers/promises";
import type { CdpSession } from "../cdp/cdp-session.ts";
import type { AriaSnapshotEngine } from "./aria-snapshot.ts";
import type { ElementTarget } from "./element-target.ts";
import { type LocatedObject, locateObjectInTarget } from "./locate-element.ts";
import { coverOfFrame } from "./place-in-page.ts";
import { PROBE_FUNCTION_DECLARATION, type ProbeOptions, type ProbeOutcome } from "./probe.ts";

const DEFAULT_ACTIONABILITY_TIMEOUT_MS = 5000;
const SHORTEST_WAIT_MS = 250;
const POLL_INTERVAL_MS = 100;
const RELEASE_MS = 2000;
const UNSEEN = "could not inspect target element";
const TO_MIDDLE = `function () {
  this.scrollIntoView({ block: "center", inline: "nearest", behavior: "instant" });
}`;

export type ActionableOptions = Partial<ProbeOptions> & {
  timeoutMs?: number | undefined;
  signal?: AbortSignal | undefined;
};

/** An element that can be acted on, and where. Its points are counted from its own frame. */
export type ActionableNode = LocatedObject &
  Required<Omit<ProbeOutcome, "status" | "reason">> & {
    release(): Promise<void>;
  };

/** Waits until an element is there and can be acted on. Whoever gets it releases it. */
export async function resolveActionableNode(
  cdp: CdpSession,
  aria: AriaSnapshotEngine,
  target: ElementTarget,
  options: ActionableOptions = {},
): Promise<ActionableNode> {
  const { requireVisible = true, forbidden = [], signal } = options;
  // A hit test makes no sense for an element that may be invisible, so it is dropped when
  // visibility isn't required.
  const asked = {
    requireVisible,
    requireEnabled: options.requireEnabled ?? true,
    requireEditable: options.requireEditable ?? false,
    requireHitTest: requireVisible && (options.requireHitTest ?? true),
    forbidden,
  };
  const timeoutMs = Math.max(
    SHORTEST_WAIT_MS,
    options.timeoutMs ?? DEFAULT_ACTIONABILITY_TIMEOUT_MS,
  );
  const end = performance.now() + timeoutMs;
  let lack = "element not found";
  // The pause is in the loop's update, so "continue" waits as well and doesn't spin. It doesn't
  // listen to the signal: an abort during it is noticed at the start of the next round.
  for (; performance.now() <= end; await wait(POLL_INTERVAL_MS)) {
    if (signal?.aborted) throw new Error("cancelled: browser action aborted");
    const found = await locateObjectInTarget(cdp, aria, target, signal);
    if (!found) {
      lack = "element matching locator is not in the page";
      continue;
    }
    const release = () => releaseObject(cdp, found);
    // A probe gets between 1 and 5 seconds. With 200 ms left it still gets 1000, so the last round
    // may run past the end.
    const leftMs = Math.min(5000, Math.max(1000, end - performance.now()));
    const outcome = await probe(cdp, found, asked, { timeoutMs: leftMs, signal });
    const { status, reason, center, rect } = outcome;
    // Only this way out leaves the handle unreleased, because the caller still needs it to act.
    if (status === "ready" && center && rect) {
      return { ...found, ...factsOf(outcome), center, rect, release };
    }
    if (status === "obscured") {
      // Perhaps only by a bar at the edge, which stays where it is.
      const { objectId, sessionId } = found;
      const scroll = { objectId, functionDeclaration: TO_MIDDLE };
      const how = { sessionId, timeoutMs: leftMs, signal };
      // A failed scroll is no reason to stop: the next round probes again and judges by what it
      // finds.
      await cdp.send("Runtime.callFunctionOn", scroll, how).catch(() => {});
    }
    await release();
    // Waiting wouldn't lift a ban, so this ends the loop at once, after the handle has been
    // released.
    if (status === "forbidden") {
      const refused = `Refused to interact with forbidden element (${reason ?? "policy restriction"})`;
      throw new Error(`forbidden_click: ${refused}`);
    }
    lack = status && reason ? `${status} (${reason})` : (status ?? reason ?? lack);
  }
  const late = `element did not become actionable within ${timeoutMs}ms`;
  throw new Error(`not_actionable: ${late} (${lack})`);
}

/** Without a status, only the reason is known why the element couldn't be looked at. */
async function probe(
  cdp: CdpSession,
  { frameId, sessionId, objectId, backendNodeId }: LocatedObject,
  options: ProbeOptions,
  how: { timeoutMs: number; signal: AbortSignal | undefined },
): Promise<Partial<ProbeOutcome>> {
  const asked = { ...how, sessionId };
  if (options.requireVisible) {
    const element = backendNodeId === undefined ? { objectId } : { backendNodeId };
    // Scrolling only helps the probe, which decides for itself, so a failure here is ignored.
    await cdp.send("DOM.scrollIntoViewIfNeeded", element, asked).catch(() => {});
  }
  const question = {
    objectId,
    functionDeclaration: PROBE_FUNCTION_DECLARATION,
    arguments: [{ value: options }],
    returnByValue: true,
    awaitPromise: true,
  };
  const answer = await cdp.send("Runtime.callFunctionOn", question, asked).catch(() => undefined);
  const { exception, text } = answer?.exceptionDetails ?? {};
  const outcome: ProbeOutcome | undefined = exception ? undefined : answer?.result?.value;
  // An outcome without a status is neither ready nor forbidden, so the caller's loop keeps the
  // reason and tries again.
  if (!outcome) return { reason: exception?.description ?? text ?? UNSEEN };
  const { status, center } = outcome;
  if (status !== "ready" || !center || !options.requireHitTest) return outcome;
  // The element only knows what covers it in its own frame.
  try {
    const reason = await coverOfFrame(cdp, frameId, center, how.signal);
    return reason ? { status: "obscured", reason } : outcome;
  } catch {
    return { reason: UNSEEN }; // a frame around it has gone, or isn't shown
  }
}

/**
 * Fills in what the probe left out, so that an ActionableNode has each of its fields. The flags
 * are true only when the probe said exactly true.
 */
const factsOf = (outcome: Partial<ProbeOutcome>) => ({
  tagName: outcome.tagName ?? "",
  inputType: outcome.inputType ?? "",
  autocomplete: outcome.autocomplete ?? "",
  role: outcome.role ?? "",
  accessibleName: outcome.accessibleName ?? "",
  textPreview: outcome.textPreview ?? "",
  editable: outcome.editable === true,
  disabled: outcome.disabled === true,
  isSensitiveControl: outcome.isSensitiveControl === true,
});

export async function releaseObject(
  cdp: CdpSession,
  { objectId, sessionId }: { objectId: string; sessionId?: string | undefined },
): Promise<void> {
  const options = { sessionId, timeoutMs: RELEASE_MS };
  // No signal is passed, so an aborted action can still let go of its handle. A failure is
  // swallowed, as it would otherwise replace the result or error that the caller is about to get.
  await cdp.send("Runtime.releaseObject", { objectId }, options).catch(() => {});
}
