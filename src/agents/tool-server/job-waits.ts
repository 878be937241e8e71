/*
 * Answers a wait for jobs when at least one of them is local, by asking the local jobs and the
 * hosted service side by side and merging their rows into one receipt. The hosted answer, good or
 * bad, ends the local wait. If the hosted side reports a failure, its response is passed on as it
 * is; otherwise the counts decide what the agent is told to do next.
 */
import { JOB_WAIT_DEFAULT_SEC, JOB_WAIT_MAX_SEC } from "../../studio/job-waits.ts";
import { asList, asRecord, asText } from "../runtimes/loosely.ts";
import { type RpcRequest, type RpcResponse, textResult } from "./json-rpc.ts";
import { receiptOf } from "./receipts.ts";
import type { JobRow, LocalJobs, ToolContext } from "./tool-contract.ts";

const WHILE_RUNNING =
  "Still running, and nothing was charged again. Do other work, then call wait_jobs again with the same ids. Never start a job again to check on it.";
const WHEN_SETTLED =
  "Finished outputs are in the project. A failed job was refunded; start it again only if the creator asks.";

/** Where somebody else was to make it for the creator, who may have paid them. */
const WHEN_FAILED_ELSEWHERE =
  "Finished outputs are in the project. Start a failed job again only if the creator asks.";

/**
 * Waits for jobs of this computer and of the hosted service at once, until one of them settles. Null
 * when none of the jobs is this computer's.
 */
export async function waitWithLocalJobs(
  request: RpcRequest,
  ctx: ToolContext,
  signal: AbortSignal,
  needs: {
    jobs: LocalJobs;
    forward(request: RpcRequest): Promise<RpcResponse | null>;
  },
): Promise<RpcResponse | null> {
  const params = asRecord(request.params);
  const args = asRecord(params.arguments);
  const ids = [...new Set(asList(args.ids).map(asText).filter(Boolean))];
  const mine = ids.filter((id) => needs.jobs.owns(id));
  // Nothing has been forwarded at this point, so the caller can still send the request on whole.
  if (mine.length === 0) return null;

  const others = ids.filter((id) => !mine.includes(id));
  const answered = new AbortController();
  const askHosted = async () => {
    if (others.length === 0) return null;
    try {
      // The request is copied with fewer ids, not changed, as the caller still holds it.
      const asked = { ...params, arguments: { ...args, ids: others } };
      return await needs.forward({ ...request, params: asked });
    } finally {
      // In finally, so that a failed forward also frees the local wait. With no hosted ids this
      // isn't reached, and the local jobs may use their full time.
      answered.abort();
    }
  };
  const stop = AbortSignal.any([signal, answered.signal]);
  const [hosted, rows] = await Promise.all([
    askHosted(),
    needs.jobs.wait(mine, waitMsOf(args.waitSec), ctx, stop),
  ]);

  const receipt = hosted && receiptOf(hosted);
  // The local rows are dropped here. A null from askHosted is no failure and goes on with the
  // local rows alone.
  if (hosted && receipt?.ok !== true) return hosted;
  const hostedRows = asList(asRecord(receipt?.data).jobs) as JobRow[];
  // Back to the order asked for: with ids mine1, h1 the hosted row comes first in the list but
  // second in the answer.
  const jobs = [...hostedRows, ...rows].sort((a, b) => ids.indexOf(a.id) - ids.indexOf(b.id));
  const running = jobs.filter(({ status }) => status === "running").length;
  const settled = `${jobs.length - running} of ${jobs.length} jobs settled; ${running} still running`;
  // Running rows match too, which does no harm: this wording is used only when nothing runs any
  // more.
  const hasFailedElsewhere = rows.some(
    ({ kind, status }) => status !== "succeeded" && asText(kind).startsWith("generate_"),
  );
  const whenSettled = hasFailedElsewhere ? WHEN_FAILED_ELSEWHERE : WHEN_SETTLED;
  const answer = {
    ok: true,
    summary: running > 0 ? settled : `${jobs.length} jobs settled`,
    data: { jobs, settled: running === 0, next: running > 0 ? WHILE_RUNNING : whenSettled },
  };
  return textResult(request.id, JSON.stringify(answer));
}

function waitMsOf(waitSec: unknown): number {
  // Number(null) would be 0, a wait of no length; NaN leads to the default instead. A negative
  // number becomes 0, and "20" gives 20,000 ms if the maximum allows it.
  const asked = Number(waitSec ?? Number.NaN);
  const seconds = Number.isFinite(asked)
    ? Math.min(Math.max(asked, 0), JOB_WAIT_MAX_SEC)
    : JOB_WAIT_DEFAULT_SEC;
  return Math.round(seconds * 1000);
}
