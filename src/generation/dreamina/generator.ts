/*
 * Drives the service's command-line program to price, start, await and download one take. `submit`
 * uploads the references, saves a node on the canvas and gets its price; `approve` runs that node,
 * with a credit token where one is wanted; `finish` waits for the result and downloads it. The
 * generator keeps nothing between these calls: the canvas, node id and submit id travel in the
 * take that each step hands to the next. What costs nothing yet is asked once and fails at once,
 * while questions about a take that may be paid for are repeated through short faults.
 */
import { randomUUID } from "node:crypto";
import { mkdir } from "node:fs/promises";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { asList, asRecord, asText } from "../../agents/runtimes/loosely.ts";
import type { DreaminaRegion } from "../../core/answers/dreamina.ts";
import { faultMessage } from "../../core/log.ts";
import { sliceUtf16Safe } from "../../platform/files/file-names.ts";
import { move } from "../../platform/files/move.ts";
import { online } from "../../platform/online.ts";
import {
  ALL_MEDIA_KINDS,
  extensionsFor,
  kindFor,
  mimeFor,
} from "../../storage/media/media-kinds.ts";
import { DreaminaFailure } from "./faults.ts";
import {
  type AcceptedTake,
  type DreaminaGenerator,
  type DreaminaReference,
  dreaminaName,
  type MadeFile,
} from "./operations.ts";
import type { DreaminaRun, DreaminaRunOptions } from "./program.ts";
import { DREAMINA_EXIT, type DreaminaCliResult, dataOf } from "./program-answer.ts";

/**
 * Limits the whole wait for one take, over as many wait commands as that needs.
 */
const WAIT_LIMIT_MS = 60 * 60_000;
/**
 * The longest a single wait command runs; six of them fill the usual limit of an hour.
 */
const WAIT_STEP_MS = 10 * 60_000;
/**
 * Serves both as the pause between two tries here and, in whole seconds, as the interval the
 * program is told to use.
 */
const INTERVAL_MS = 5000;
/** Until it is being made: a program that hangs would keep the same call from ever being made. */
const ASK_MS = 60_000;
/** A minute long, with the usual interval. */
const TRIES = 12;
const TITLE_CHARS = 80;
/** Of the way; the rest is the download. */
const MADE = 0.9;

/**
 * With these the service has clearly turned the command down, so `approve` needn't look for a take
 * that might have started anyway.
 */
const REFUSED_EXITS = [DREAMINA_EXIT.approval, DREAMINA_EXIT.signIn, DREAMINA_EXIT.entitlement];
/** Asking again would change nothing. */
const CLEAR_EXITS = [...REFUSED_EXITS, DREAMINA_EXIT.notFinished];
/**
 * This list and the next are compared in lower case. A state in neither counts as ended without
 * success.
 */
const SUCCEEDED = ["success", "succeeded"];
const RUNNING = ["pending", "queued", "running", "in_progress"];

type Json = Record<string, unknown>;
type Options = {
  newId?(): string;
  now?(): number;
  waitLimitMs?: number;
  intervalMs?: number;
  askMs?: number;
  isOnline?(): boolean;
};

/**
 * Doesn't convert: "3", NaN and Infinity all give undefined, so a price or size in the wrong form
 * counts as absent.
 */
const numberOf = (value: unknown) =>
  typeof value === "number" && Number.isFinite(value) ? value : undefined;
const isIn = (states: string[], state: unknown) => states.includes(asText(state).toLowerCase());

/** Makes media on the creator's account, with the service's own program. */
export function dreaminaGenerator(run: DreaminaRun, options: Options = {}): DreaminaGenerator {
  const { newId = randomUUID, now = () => performance.now(), isOnline = online } = options;
  const { waitLimitMs = WAIT_LIMIT_MS, intervalMs = INTERVAL_MS, askMs = ASK_MS } = options;

  /** Runs a command that must succeed. `what` is what the service could not do otherwise. */
  async function ask(
    region: DreaminaRegion,
    words: string[],
    what: string,
    { takesTime = false } = {},
  ) {
    // Uploads get no time limit, as a large file may take longer than `askMs`. A timeout rejects
    // with the runner's own error, not with a `DreaminaFailure`.
    const answer = await run(region, words, takesTime ? {} : { timeoutMs: askMs });
    if (!answer.ok) throw failureOf(region, answer, what);
    return dataOf(answer);
  }

  /** Asks about what is paid for: it must not be lost when the network is gone for a moment. */
  async function askPatiently(
    region: DreaminaRegion,
    words: string[],
    options: Pick<DreaminaRunOptions, "signal" | "timeoutMs">,
  ) {
    // Gives back the last answer even if it failed, so callers must check `ok`; a run that rejects
    // is not retried. Twelve failures online end it, after 11 pauses or 55 seconds. Offline with a
    // signal it goes on until the network is back or the signal aborts, so a closed laptop doesn't
    // use up the tries.
    for (let tries = 1; ; ) {
      const answer = await run(region, words, options);
      if (answer.ok || CLEAR_EXITS.includes(answer.exitCode) || tries === TRIES) return answer;
      if (isOnline() || !options.signal) tries++; // what nobody can stop has to end by itself
      await pause(intervalMs, undefined, { signal: options.signal });
    }
  }

  // Gives the flags that `node create` needs to use the file, so the upload has to be finished
  // before the node is saved.
  async function upload(region: DreaminaRegion, canvasId: string, ref: DreaminaReference) {
    const from = "path" in ref ? ["--file", ref.path] : ["--source-url", ref.url];
    const command = ["resource", "upload", "--project-id", canvasId, ...from];
    const taken = await ask(region, command, "take a reference file", { takesTime: true });
    const id = asText(taken.resourceId);
    if (id) return ["--ref", `res:${id}`];
    const message = `${dreaminaName(region)} took a reference file but gave no id for it.`;
    throw new DreaminaFailure("failed", message);
  }

  // Approves at most the quoted price and gives the flags for `node run`. It throws before
  // anything is started.
  async function confirm(
    { region, canvas, nodeId }: AcceptedTake,
    credits: number,
  ): Promise<string[]> {
    const node = ["--project-id", canvas.canvasId, "--node-id", nodeId];
    const command = ["node", "confirm", ...node, "--credit-ceiling", String(credits)];
    const data = await ask(region, command, `approve the ${credits} credits`);
    const token = asText(data.creditConfirmationToken);
    if (token) return ["--credit-token", token];
    const message = `${dreaminaName(region)} approved the credits but gave nothing to run with.`;
    throw new DreaminaFailure("failed", message);
  }

  /** Whether the service has a take whose start got no clear answer: then it may be paid for. */
  async function hasTaken({ region, canvas, submitId }: AcceptedTake): Promise<boolean> {
    // Asks about the submit id with a wait of one second. Finished and not finished both prove
    // that the service has the take; another exit, or a run that got no answer, counts as not
    // taken.
    const command = ["operation", "wait", submitId, "--project-id", canvas.canvasId];
    const pace = ["--timeout", "1s", "--interval", "1s"];
    const asked = askPatiently(region, [...command, ...pace], { timeoutMs: askMs });
    const { ok, exitCode } = await asked.catch(unanswered);
    return ok || exitCode === DREAMINA_EXIT.notFinished;
  }

  /** Waits until the service has made something. Gives what it made. */
  async function made(take: AcceptedTake, signal: AbortSignal): Promise<Json[]> {
    const { region, kind, canvas, submitId } = take;
    const name = dreaminaName(region);
    const elsewhere = `may still finish on the creator's ${name} canvas: ${canvas.webUrl}`;
    // Set once for all passes of the loop, so repeated waits share one limit.
    const deadline = now() + waitLimitMs;
    for (let isOver = false; ; ) {
      signal.throwIfAborted();
      // The computer may have slept until now: it is asked about once more.
      const leftMs = deadline - now();
      if (isOver) {
        const minutes = Math.round(waitLimitMs / 60_000);
        const message = `${name} had not finished the ${kind} after ${minutes} minutes; it ${elsewhere}`;
        throw new DreaminaFailure("failed", message);
      }
      // Set only after the check above, so the first pass beyond the deadline still asks and the
      // next one throws. If the computer wakes 140 minutes late, the service gets one wait of a
      // second to say that the take is done.
      isOver = leftMs <= 0;
      // With 25 minutes left this is 600 seconds, with 1500 ms left 2 seconds, and past the
      // deadline 1 second.
      const waitSec = Math.max(1, Math.ceil(Math.min(leftMs, WAIT_STEP_MS) / 1000));
      const everySec = Math.max(1, Math.round(intervalMs / 1000));
      const pace = ["--timeout", `${waitSec}s`, "--interval", `${everySec}s`];
      const command = ["operation", "wait", submitId, "--project-id", canvas.canvasId, ...pace];
      const answer = await askPatiently(region, command, { signal });
      // No pause is needed: the command has itself waited before it gave this exit.
      if (answer.exitCode === DREAMINA_EXIT.notFinished) continue;
      if (!answer.ok) throw failureOf(region, answer, `finish the ${kind}`, `It ${elsewhere}`);

      const { state, submissionError, resources: listed } = dataOf(answer);
      // A resource without an id can't be downloaded, so it is left out here and doesn't count in
      // the states below.
      const resources = asList(listed)
        .map(asRecord)
        .filter(({ resourceId }) => asText(resourceId));
      // The state of the whole take counts only while no resource is listed.
      const states = resources.length > 0 ? resources.map((one) => one.state) : [state];
      // One running resource holds back the finished ones, so that they are handed over together.
      // The command came back with success here, so without the pause the loop could ask again at
      // once.
      if (states.some((one) => isIn(RUNNING, one))) {
        await pause(intervalMs, undefined, { signal });
        continue;
      }
      // One success is enough: failed resources are dropped without an error.
      const done = resources.filter((one) => isIn(SUCCEEDED, one.state));
      if (done.length > 0) return done;
      // The most specific reason comes first: a resource's message, then the submission's error,
      // then the bare state.
      const why =
        resources.map(({ message }) => asText(message)).find(Boolean) ||
        asText(asRecord(submissionError).message) ||
        `it ended ${asText(state) || "with nothing"}`;
      throw new DreaminaFailure("failed", `${name} did not make the ${kind}: ${why}.`);
    }
  }

  async function download(
    { region, kind, canvas }: AcceptedTake,
    { resourceId, width, height }: Json,
    { dir, signal }: { dir: string; signal: AbortSignal },
  ): Promise<MadeFile> {
    await mkdir(dir, { recursive: true });
    const from = ["resource", "download", asText(resourceId), "--project-id", canvas.canvasId];
    const answer = await askPatiently(region, [...from, "--output", dir], { signal });
    const name = dreaminaName(region);
    const place = `is on the creator's ${name} canvas: ${canvas.webUrl}`;
    if (!answer.ok) {
      const failure = failureOf(region, answer, `hand over the ${kind}`, `It ${place}`);
      // A lost sign-in or a refusal keeps its own reason. Only the general one becomes
      // "unfetched", which tells the caller that the media exists and just the download is still
      // to be done.
      if (failure.reason !== "failed") throw failure;
      throw new DreaminaFailure("unfetched", failure.message);
    }
    const file = dataOf(answer);
    const path = await named(asText(file.path), asText(file.contentType));
    // Only a size of exactly 0 counts as empty; where the program gives no size, the file is
    // accepted.
    if (!path || file.size === 0) {
      const message = `${name} made the ${kind} but handed over an empty file; it ${place}`;
      throw new DreaminaFailure("failed", message);
    }
    // Width and height go along as a pair or not at all: if one is missing or 0, neither is set.
    const size = { width: numberOf(width) ?? 0, height: numberOf(height) ?? 0 };
    return { path, ...(size.width && size.height && size) };
  }

  return {
    async submit({ region, kind, canvas, plan, prompt, refs }) {
      const name = dreaminaName(region);
      const project = ["--project-id", canvas.canvasId];
      const uploaded: string[] = [];
      // One after the other, so the `--ref` flags keep the order of `refs`.
      for (const ref of refs) uploaded.push(...(await upload(region, canvas.canvasId, ref)));
      // A prompt of nothing but spaces leaves no title, so the kind stands in for it.
      const title = sliceUtf16Safe(prompt.trim(), TITLE_CHARS) || kind;
      const words = prompt.replaceAll("{{", "\\{{"); // else the service looks for a reference there
      const about = ["--title", title, "--mode", plan.mode, "--prompt", words, ...plan.flags];
      const create = ["node", "create", kind, ...project, ...about, ...uploaded];
      const { node } = await ask(region, create, `save the ${kind}`);
      const nodeId = asText(asRecord(node).nodeId);
      if (!nodeId) {
        throw new DreaminaFailure("failed", `${name} saved the ${kind} but gave no id for it.`);
      }
      const quote = ["node", "quote", ...project, "--node-id", nodeId];
      const price = await ask(region, quote, `price the ${kind}`);
      const [first] = asList(price.items).map(asRecord);
      // The total goes before the first item's price. A price of 0 is valid, which is why the
      // check below is for undefined.
      const credits = numberOf(price.totalMaxCredits) ?? numberOf(first?.maxCredits);
      if (credits === undefined) {
        throw new DreaminaFailure("unpriced", `${name} could not price this ${kind}.`);
      }
      // Only an explicit false skips the confirmation; if the service says nothing about it,
      // `approve` gets a token first.
      const isConfirmed = price.confirmationRequired === false;
      // The submit id is chosen before anything runs. That lets `hasTaken` ask about a start whose
      // answer was lost.
      const take = { region, kind, canvas, nodeId, submitId: newId() };
      return { approval: { ...take, credits, confirm: !isConfirmed } };
    },

    async approve({ credits, confirm: needsToken, ...take }) {
      const { region, kind, canvas, nodeId, submitId } = take;
      const node = ["--project-id", canvas.canvasId, "--node-id", nodeId];
      // Doesn't reject: a timeout becomes a failed answer, as the run may have reached the service
      // all the same and has to be looked for.
      const start = (token: string[]) => {
        const command = ["node", "run", ...node, "--submit-id", submitId, ...token];
        return run(region, command, { timeoutMs: askMs }).catch(unanswered);
      };
      let answer = await start(needsToken ? await confirm(take, credits) : []);
      // The service may want an approval although the quote said otherwise. The second run uses
      // the same submit id, and there is no third.
      if (!needsToken && answer.exitCode === DREAMINA_EXIT.approval) {
        answer = await start(await confirm(take, credits));
      }
      if (!answer.ok) {
        const isRefused = REFUSED_EXITS.includes(answer.exitCode);
        // An unclear failure is not reported until the service has been asked, else a take that
        // did start could be paid for a second time.
        if (!isRefused && (await hasTaken(take))) return take;
        const place = `the creator's ${dreaminaName(region)} canvas: ${canvas.webUrl}`;
        const where = isRefused ? "" : `If it did start, it is on ${place}`;
        throw failureOf(region, answer, `start the ${kind}`, where);
      }
      // Success of the command is not enough: the item must be there, carry no error and not be
      // rejected.
      const [item] = asList(dataOf(answer).items).map(asRecord);
      if (!item || item.error || isIn(["rejected"], item.state)) {
        const said = asText(asRecord(item?.error).message) || asText(item?.state);
        const message = `${dreaminaName(region)} did not take the ${kind}: ${said || "nothing came back"}.`;
        throw new DreaminaFailure("failed", message);
      }
      // Later questions go by the submit id, so the one the service answers with takes precedence
      // over the one sent.
      return { ...take, submitId: asText(item.submitId) || submitId };
    },

    // Answers for a take that was submitted earlier; null means that no sign of a start was found.
    async started({ credits: _, confirm: __, ...take }) {
      return (await hasTaken(take)) ? take : null;
    },

    async finish(take, { dir, signal, report }) {
      try {
        const done = await made(take, signal);
        report?.(MADE);
        const files: MadeFile[] = [];
        for (const [index, resource] of done.entries()) {
          // Each resource gets a numbered folder of its own, so files with the same name don't
          // overwrite each other. One failed download rejects the whole call.
          const into = { dir: join(dir, String(index)), signal };
          files.push(await download(take, resource, into));
        }
        return files;
      } catch (error) {
        // After an abort the bare abort error is replaced by one that says where the take may be.
        // A `DreaminaFailure` already says more and passes unchanged.
        if (!signal.aborted || error instanceof DreaminaFailure) throw error;
        const name = dreaminaName(take.region);
        const message = `Stopped waiting for ${name}; the ${take.kind} may still finish on the creator's ${name} canvas: ${take.canvas.webUrl}`;
        throw new DreaminaFailure("stopped", message);
      }
    },
  };
}

/** A run that was stopped or did not start, as a failed command. */
function unanswered(error: unknown): DreaminaCliResult {
  // Exit 1 is in neither list of clear exits, so `approve` treats the outcome as open and looks
  // for the take.
  const message = faultMessage(error);
  return { exitCode: 1, ok: false, error: { code: 1, message }, raw: null };
}

/** Why a command failed, in words for the agent. `where` says where to find what is paid for. */
function failureOf(region: DreaminaRegion, answer: DreaminaCliResult, what: string, where = "") {
  // `where` is used only for the general failure. Callers pass `what` as a verb phrase, as in
  // "could not finish the image".
  const name = dreaminaName(region);
  if (answer.exitCode === DREAMINA_EXIT.signIn) {
    return new DreaminaFailure("sign-in", `${name} asks the creator to sign in again.`);
  }
  const detail = detailOf(answer);
  return answer.exitCode === DREAMINA_EXIT.entitlement
    ? new DreaminaFailure("entitlement", `${name} refused to ${what}: ${detail}.`)
    : new DreaminaFailure("failed", `${name} could not ${what}: ${detail}. ${where}`.trimEnd());
}

/** All that the program said about a failure. */
function detailOf(answer: DreaminaCliResult): string {
  // Diagnostics may stand at the top of the output or inside its error; both are read. "no." and "
  // ask them. " become "no; ask them", without a last full stop because `failureOf` adds it. With
  // nothing said, the exit code is given.
  const { diagnostics, error } = answer.raw ?? {};
  const notes = [diagnostics, asRecord(error).diagnostics].flatMap(asList).map(asRecord);
  const said = [
    answer.ok ? "" : answer.error.message,
    ...notes.map(({ detail }) => asText(detail)),
  ];
  const parts = said.map((text) => text.trim().replace(/\.+$/, "")).filter(Boolean);
  return parts.join("; ") || `exit ${answer.exitCode}`;
}

/** Gives a file the extension of what is in it, where its name says nothing. */
async function named(path: string, contentType: string): Promise<string> {
  // Drops the parameters and the capitals: "Image/PNG; q=1" becomes "image/png".
  const type = contentType.replace(/;.*/s, "").trim().toLowerCase();
  if (!path || !type || kindFor(path) !== null) return path;
  // Looks the type up backwards, by asking which extension would give it. A type that no extension
  // gives leaves the file as it is.
  const extension = extensionsFor(ALL_MEDIA_KINDS).find((one) => mimeFor(`x.${one}`) === type);
  if (!extension) return path;
  // The extension is added to the whole name, so "made" becomes "made.png"; callers must use the
  // returned path, as the old one is gone.
  await move(path, `${path}.${extension}`);
  return `${path}.${extension}`;
}
