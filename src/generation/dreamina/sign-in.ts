/*
 * Signs the creator in for a region by running the program twice over: beginSignIn gets a
 * challenge, whose address is for the browser, and finishSignIn takes that challenge and repeats
 * the program's wait while the answer is pending. The challenge is all that passes between the
 * two, and null in its place means there is nothing to wait for. An unexpected answer ends either
 * step with an error.
 */
import { asRecord, asText } from "../../agents/runtimes/loosely.ts";
import type { DreaminaRegion } from "../../core/answers/dreamina.ts";
import type { DreaminaRun } from "./program.ts";
import { type DreaminaCliResult, dataOf } from "./program-answer.ts";

const WAIT_LIMIT_MS = 10 * 60_000;
/** Longer than the five minutes that the program itself is asked to wait. */
const WAIT_RUN_MS = 6 * 60_000;
/** The creator hasn't finished signing in yet. */
const PENDING = 40011;

type Needs = {
  run: DreaminaRun;
  region: DreaminaRegion;
  signal: AbortSignal;
  log(line: string): void;
  now(): number;
};
/** What the creator confirms in their browser. */
type Challenge = { url: string; deviceCode: string; expiresAt: number };

/** Null when the account turns out to be signed in. */
export async function beginSignIn({ run, region, signal }: Needs): Promise<Challenge | null> {
  const answer = await run(region, ["auth", "login", "--no-browser"], { signal });
  if (!answer.ok) throw new Error(`auth login ${endOf(answer)}`);
  const { status, challenge } = dataOf(answer);
  if (status === "reused" || status === "logged_in") return null;
  if (status !== "authorization_required") {
    throw new Error(`auth login answered ${asText(status) || "nothing"}`);
  }
  const said = asRecord(challenge);
  const deviceCode = asText(said.deviceCode);
  const url = asText(said.verificationUriComplete) || asText(said.verificationUri);
  if (!deviceCode || !url) throw new Error("auth login gave no challenge");
  // An address that can't be parsed gives undefined here, so it is refused as well.
  if (URL.parse(url)?.protocol !== "https:") {
    throw new Error("auth login gave a non-https sign-in URL");
  }
  return { url, deviceCode, expiresAt: Date.parse(asText(said.expiresAt)) };
}

/** Waits until the creator has confirmed it. */
export async function finishSignIn(
  { run, region, signal, log, now }: Needs,
  { deviceCode, expiresAt }: Challenge,
) {
  const deadline = now() + WAIT_LIMIT_MS;
  const wait = ["auth", "wait", "--device-code", deviceCode, "--timeout", "5m"];
  for (;;) {
    const answer = await run(region, wait, { signal, timeoutMs: WAIT_RUN_MS });
    if (dataOf(answer).status === "logged_in") return;
    const isPending = !answer.ok && answer.error.code === PENDING;
    // When each wait lasts its full five minutes, a pending answer at 5 minutes starts a second
    // wait and one at 10 ends the loop. The expiry test is negated because an unreadable date
    // gives NaN, which compares false: the deadline alone then counts, where now() < expiresAt
    // would give up after the first wait.
    if (isPending && now() < deadline && !(now() >= expiresAt)) continue;
    log(`sign-in wait ended: ${endOf(answer)}`);
    throw new Error("auth wait did not finish");
  }
}

const endOf = (answer: DreaminaCliResult) =>
  `exit ${answer.exitCode}, error ${answer.ok ? "?" : answer.error.code}`;
