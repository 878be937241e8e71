/*
 * Runs the generator against a scripted program, so that no account or network is needed. Each
 * scripted answer passes through the real `parseDreaminaOutput`, and the words of each command are
 * recorded for the tests to compare. The scripts are consumed in order, so an answer has to stand
 * exactly where the generator asks for it. The tests follow a take from price and approval, over a
 * start that got no answer, to waiting and download.
 */
import assert from "node:assert/strict";
import { mkdtempDisposable, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import test from "node:test";
import { holdOpen } from "../../../tests/held-open.ts";
import { dreaminaGenerator } from "./generator.ts";
import type { DreaminaSubmission } from "./operations.ts";
import type { DreaminaRun } from "./program.ts";
import { parseDreaminaOutput } from "./program-answer.ts";

const HOUR_MS = 3_600_000;

/**
 * A bare object is the data of a successful command; a pair gives the exit code and the whole
 * output.
 */
type Answer = object | [exitCode: number, answer: object];
const canvas = { canvasId: "c1", webUrl: "https://service.example/c1", name: "" };
const take = { region: "cn", kind: "image", canvas, nodeId: "n1", submitId: "s1" } as const;
const submission: DreaminaSubmission = {
  region: "cn",
  kind: "image",
  canvas,
  plan: { mode: "t2i", flags: [] },
  prompt: "",
  refs: [],
};

/**
 * Settles only through `timeoutMs`; a call made without one would hang for good.
 */
const hanging: DreaminaRun = (_region, _words, { timeoutMs } = {}) =>
  new Promise((_, stop) => timeoutMs && setTimeout(stop, timeoutMs, new Error("it hangs")));

/** The generator over a program that answers as told, and what that was asked. */
const generatorFor = (...answers: Answer[]) => generatorWith({}, ...answers);
function generatorWith(options: Parameters<typeof dreaminaGenerator>[1], ...answers: Answer[]) {
  const asked: string[] = [];
  const run = async (_region: string, words: string[]) => {
    // The fixed canvas and node ids are left out, which is why the expected commands show
    // `--project-id` and `--node-id` with no value.
    asked.push(words.filter((word) => !["c1", "n1"].includes(word)).join(" "));
    // Flattening makes both forms a list: `[20, {...}]` gives a code and an answer, while a bare
    // object lands in `exitCode` with no answer and is wrapped as data below. Once the script has
    // run out, the data is empty.
    const [exitCode, answer] = [answers.shift() ?? {}].flat(1) as [number | object, object?];
    if (answer) return parseDreaminaOutput(exitCode as number, JSON.stringify(answer), "");
    return parseDreaminaOutput(0, JSON.stringify({ data: exitCode }), "");
  };
  const usual = { intervalMs: 1, newId: () => "s1", isOnline: () => true };
  return { asked, ...dreaminaGenerator(run, { ...usual, ...options }) };
}

test("credits are confirmed only where the service wants it, and without a price nothing is", async () => {
  const free = generatorFor(
    { node: { nodeId: "n1" } },
    { items: [{ maxCredits: 3 }], confirmationRequired: false },
  );
  // 90 letters show the cut of the title at 80, and `{{b}}` shows the escape, which only the
  // prompt gets.
  const { approval } = await free.submit({ ...submission, prompt: `${"a".repeat(90)} {{b}}` });
  assert.deepEqual(approval, { ...take, credits: 3, confirm: false });
  assert.match(
    free.asked[0] ?? "",
    /^node create image --project-id --title a{80} --mode t2i --prompt a{90} \\\{\{b\}\}$/,
  );

  // The quote asked for no confirmation, yet the first run exits with 10. The generator then
  // confirms up to the quoted 3 credits and runs again with the same submit id.
  const wanted = generatorFor(
    [10, { ok: false }],
    { creditConfirmationToken: "t" },
    { items: [{ state: "accepted" }] },
  );
  assert.deepEqual(await wanted.approve(approval), take);
  assert.deepEqual(wanted.asked, [
    "node run --project-id --node-id --submit-id s1",
    "node confirm --project-id --node-id --credit-ceiling 3",
    "node run --project-id --node-id --submit-id s1 --credit-token t",
  ]);
  // A price that is text, here "3", is no price.
  const unpriced = generatorFor({ node: { nodeId: "n1" } }, { items: [{ maxCredits: "3" }] });
  await assert.rejects(unpriced.submit(submission), { reason: "unpriced" });
  await assert.rejects(dreaminaGenerator(hanging, { askMs: 1 }).submit(submission), /it hangs/);
  // The command itself succeeds here; the rejection is in the item, and its capital letter makes
  // no difference.
  const rejected = generatorFor({ items: [{ state: "Rejected", error: { message: "policy" } }] });
  await assert.rejects(
    rejected.approve(approval),
    /^DreaminaFailure: Jimeng did not take the image: policy\.$/,
  );
});

test("a take whose start got no answer is found again, or told where it may be", async () => {
  const pending = { ...take, credits: 3, confirm: false };
  const cutOff: Answer = [1, { error: { message: "cut off" } }];
  // The start fails, the first look for it fails too, and the second look exits with 20, not
  // finished yet: so the service does know the take.
  const found = generatorFor(cutOff, cutOff, [20, { ok: false }]);
  assert.deepEqual(await found.approve(pending), take);
  assert.match(found.asked.at(-1) ?? "", /^operation wait s1 /);
  await assert.rejects(
    dreaminaGenerator(hanging, { askMs: 1 }).approve(pending),
    /could not start the image: it hangs\. If it did start, it is on .* canvas: https:\/\/service\.example\/c1$/,
  );
});

test("what is made is waited for, and gets the extension of what it is", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-dreamina-"));
  const path = join(temp.path, "made");
  await writeFile(path, "x");
  using _ = holdOpen(path, 80); // an antivirus program looks at it first
  const signal = AbortSignal.timeout(60_000);
  const into = { dir: temp.path, signal };
  const [done, queued] = [
    { resourceId: "r1", state: "SUCCESS", width: 4, height: 3 },
    { resourceId: "r2", state: "queued" },
  ];
  // In order: not finished, a network fault that is retried, a state without resources, one of two
  // still queued, then r2 failed and r1 done. The last two are a download that is cut off and its
  // repeat. One failed resource doesn't cost the other.
  const patient = generatorFor(
    [20, { ok: false }],
    [1, { error: { message: "no network" } }],
    { state: "pending" },
    { resources: [done, queued] },
    { resources: [done, { ...queued, state: "failed" }] },
    [1, { error: { message: "cut off" } }],
    { path, contentType: "Image/PNG; q=1", size: 1 },
  );
  const [file, ...more] = await patient.finish(take, into);
  assert.deepEqual([basename(file?.path ?? ""), file?.width, more], ["made.png", 4, []]);
  // A state in neither list ends the wait, and the resource's message becomes the reason.
  const none = generatorFor({ resources: [{ ...queued, state: "odd", message: "policy" }] });
  await assert.rejects(
    none.finish(take, into),
    /^DreaminaFailure: Jimeng did not make the image: policy\.$/,
  );
  // Exit 13 is not retried, so one answer is enough. The full stops and spaces around each part
  // are trimmed before they are joined.
  const refused = generatorFor([
    13,
    { error: { message: "no.", diagnostics: [{ detail: " ask them. " }] } },
  ]);
  await assert.rejects(refused.finish(take, into), {
    reason: "entitlement",
    message: "Jimeng refused to finish the image: no; ask them.",
  });
  // More failures than the generator has tries, so it gives up within the list.
  const gone = Array.from({ length: 20 }, (): Answer => [1, { error: { message: "no network" } }]);
  await assert.rejects(
    generatorFor({ resources: [done] }, ...gone).finish(take, into),
    /could not hand over the image: no network\. It is on .* canvas: https:\/\/service\.example\/c1$/,
  );
  // Each command takes an hour on this clock, so the limit of one hour is long past after the 20
  // failures. Being offline, those don't count as tries, and the take is still asked about once
  // more.
  const night = { now: () => closed.asked.length * HOUR_MS, isOnline: () => false };
  const closed = generatorWith(
    night,
    ...gone,
    [20, { ok: false }],
    { resources: [done] },
    { path, size: 1 },
  );
  assert.equal((await closed.finish(take, into)).length, 1); // the computer slept meanwhile
  const empty = generatorFor({ resources: [done] }, { path, size: 0 });
  await assert.rejects(empty.finish(take, into), /handed over an empty file/);
});
