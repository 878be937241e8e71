/*
 * Checks how one wait_jobs call is split between local jobs and the hosted service and joined
 * again into one receipt. The fake local jobs run until their signal aborts and note how long they
 * were asked to wait, which shows both when they were asked and how the limit was applied.
 */
import assert from "node:assert/strict";
import { once } from "node:events";
import test from "node:test";
import { toolServer } from "../../../tests/tool-server.ts";
import type { JobRow, LocalJobs } from "./tool-contract.ts";

type Row = { id: string; status: string };
const text = (value: unknown) => ({ content: [{ type: "text", text: JSON.stringify(value) }] });
const receipt = (...jobs: Row[]) => text({ ok: true, data: { jobs } });

/** Jobs named "mine…", which run for as long as somebody waits. */
function localJobs() {
  const waits: number[] = [];
  const jobs: LocalJobs = {
    owns: (id) => id.startsWith("mine"),
    async wait(ids, waitMs, _ctx, signal): Promise<JobRow[]> {
      waits.push(waitMs);
      // An abort that has already happened fires no further event, so waiting for it then would
      // hang.
      if (waitMs > 0 && !signal.aborted) await once(signal, "abort");
      const lost = { kind: "generate_image", status: "failed" };
      return ids.map((id) => ({ id, ...(id === "mine-lost" ? lost : { status: "running" }) }));
    },
  };
  return { jobs, waits };
}

test("one wait is for the jobs of this computer and of the service", async () => {
  const { jobs, waits } = localJobs();
  let hosted: unknown = receipt({ id: "h1", status: "succeeded" });
  await using studio = await toolServer({ jobs, hosted: () => hosted });
  const { call } = studio.open();
  const wait = async (ids: string[], waitSec?: number) =>
    JSON.parse((await call("wait_jobs", { ids, waitSec })).text);

  // "mine1" is asked for twice but counted once, hence two jobs in the summary.
  const both = await wait(["mine1", "h1", "mine1"], 120);
  assert.equal(both.summary, "1 of 2 jobs settled; 1 still running");
  assert.deepEqual(
    both.data.jobs.map(({ id }: Row) => id),
    ["mine1", "h1"],
  );
  assert.deepEqual(studio.forwarded[0]?.params, {
    name: "wait_jobs",
    arguments: { ids: ["h1"], waitSec: 120 },
  });
  const mine = await wait(["mine1"], 0);
  assert.equal(mine.data.settled, false);
  // The 120 seconds were cut to 50 for the local wait, though the service was sent the 120
  // unchanged. The second call forwarded nothing.
  assert.deepEqual([studio.forwarded.length, ...waits], [1, 50_000, 0]);
  const lost = await wait(["mine-lost"], 0);
  assert.doesNotMatch(lost.data.next, /refunded/); // another service has been paid

  hosted = text({ ok: false, error: "no such job" });
  // A refusal by the service becomes the whole answer, even though a local job was asked about
  // too.
  assert.equal((await wait(["h2", "mine1"])).error, "no such job");
  await wait(["h1"]);
  assert.equal(waits.length, 4); // nobody here was asked about the last
});
