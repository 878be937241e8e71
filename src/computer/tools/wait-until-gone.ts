/*
 * Polls agent-desktop for the visibility of one element and resolves once the answer is false or
 * an error code says that the element no longer exists. Other errors are swallowed and the loop
 * goes on, until limitMs has passed and TIMEOUT is thrown, or the signal aborts.
 */
import { setTimeout as sleep } from "node:timers/promises";
import { asRecord } from "../../agents/runtimes/loosely.ts";
import { isRecord } from "../../core/payloads/fields.ts";
import type { AgentDesktopRunner } from "../agent-desktop.ts";
import { CodedError } from "../fault.ts";

const PAUSE_MS = 120;
const PROBE_MS = 2500;
const GONE_CODE = /NOT_FOUND|STALE_REF|NO_SUCH|INVALID_REF|GONE|CLOSED/i;

/** Looks again and again until an element can't be seen any more. */
export async function waitUntilGone(
  runner: AgentDesktopRunner,
  ref: string,
  { sessionId, limitMs, signal }: { sessionId: string; limitMs: number; signal: AbortSignal },
) {
  const deadline = performance.now() + limitMs;
  const cancelled = () => new CodedError("ABORTED", "desktop wait was cancelled.");
  const probe = ["is", "--property", "visible", "--timeout-ms", "500", ref];
  for (;;) {
    if (signal.aborted) throw cancelled();
    try {
      const { data } = await runner.exec(probe, { sessionId, timeoutMs: PROBE_MS, signal });
      if (isFalse(data)) return;
    } catch (error) {
      if (error instanceof CodedError && GONE_CODE.test(error.code)) return;
      if (signal.aborted) throw error;
    }
    // Tested after the probe, so even a limitMs of 0 looks once before it gives up.
    if (performance.now() >= deadline) {
      throw new CodedError("TIMEOUT", `element ${ref} remained visible after ${limitMs} ms.`);
    }
    await sleep(PAUSE_MS, undefined, { signal }).catch(() => {
      throw cancelled();
    });
  }
}

function isFalse(data: unknown): boolean {
  if (!isRecord(data)) return data === false;
  const { value, result, state, matches } = asRecord(data);
  // The first field that isn't undefined decides: { value: null, result: false } counts as still
  // visible, as null is taken before false is reached.
  const said = [value, result, state, matches].find((one) => one !== undefined);
  return said === false || said === 0 || said === "";
}
