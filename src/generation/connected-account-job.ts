import { asText, inOrder } from "../agents/runtimes/loosely.ts";
import type { GenerationCheck, Receipt } from "../agents/tool-server/tool-contract.ts";
import { faultMessage } from "../core/log.ts";
import { isMediaStillThere, projectRoot } from "../kits/media/landed-files.ts";
import type { JobReceipt, StartedJob } from "../kits/media/local-job-runner.ts";
import { explainDiskFault } from "../platform/files/disk-faults.ts";
import {
  type ConnectedJobSpec,
  ConnectedMismatch,
  type ConnectedNeeds,
  ConnectedTold,
  ConnectedWork,
} from "./connected-work.ts";
import type { GenerationNeeds } from "./generation-needs.ts";
import { connectedRefusal } from "./tavren-offer.ts";

type Needs = ConnectedNeeds & Pick<GenerationNeeds, "jobs"> & { flights: ConnectedFlights };

/** A job until it ends. All calls that ask for the same share it. */
type Flight = Pick<
  ConnectedWork<never, never, never, never>,
  "gate" | "accepted" | "verdict" | "calls"
> & {
  job: StartedJob;
  /** As the creator decided on the first card of it that they answered. */
  isAllowed?: boolean;
};
export type ConnectedFlights = Map<string, Flight>;

type AnyJob = Pick<
  ConnectedJobSpec<never, never, never, never>,
  "args" | "ctx" | "tool" | "versions"
> & {
  maker: { id: string; modelId: string };
};

/** What makes two jobs the same. */
function keyOf({ maker, args, versions }: AnyJob): string {
  const given = asText(args.idempotencyKey).trim() || inOrder(args);
  return JSON.stringify([maker.id, maker.modelId, given, ...versions]);
}

/** What names a job, and when its result does for another call. */
async function sameJob(needs: Pick<Needs, "projectFolder">, job: AnyJob) {
  const root = await projectRoot(needs, job.ctx);
  return {
    kind: job.tool,
    key: keyOf(job),
    reuse: ({ media }: JobReceipt) => isMediaStillThere(root, media),
  };
}

/** Whether the same has been made, is being made or waits for the creator. */
export async function isKnownJob(needs: Pick<Needs, "jobs" | "projectFolder">, job: AnyJob) {
  return needs.jobs.has(job.ctx, await sameJob(needs, job));
}

/** Makes media on an outside account of the creator's, once they have agreed to its credits. */
export async function runConnectedAccountJob<W extends { webUrl: string }, T, P, A>(
  needs: Needs,
  job: ConnectedJobSpec<W, T, P, A>,
  signal?: AbortSignal,
): Promise<GenerationCheck> {
  const { maker, tool, what, note, takes } = job;
  const refusal = (error: unknown) => {
    const isMismatch = error instanceof ConnectedMismatch;
    const usual = isMismatch ? maker.mismatchCode : maker.fallbackFailureCode;
    const code = error instanceof ConnectedTold ? error.code : usual;
    return connectedRefusal(code, faultMessage(explainDiskFault(error)));
  };
  const reply = async (started: StartedJob): Promise<Receipt> => {
    const making = `${maker.makerLabel} is making the ${what} on the creator's own account; Tavren charges nothing for it.`;
    // The product's site speaks no line twice, and agents are told so.
    const charge =
      takes.length > 1 &&
      `${maker.makerLabel} charges every line of a call anew, also those spoken before: to change some, pass only them.`;
    const next = [making, note, charge].filter(Boolean).join(" ");
    const now = new AbortController().signal;
    return { answer: await needs.jobs.reply(started, { waitSec: 0 }, now, tool, next) };
  };

  try {
    const flight = await flightFor(needs, job);
    if (!("gate" in flight)) return await reply(flight);
    if (signal) flight.calls.push(signal);
    const gate = await flight.gate.promise;
    // A call that has gone is shown no card, which would count as a no for those that still wait.
    if (signal?.aborted && flight.calls.some(({ aborted }) => !aborted)) {
      return refusal(signal.reason);
    }
    if (gate === "accepted" || flight.isAllowed) {
      await flight.accepted.promise;
      return await reply(flight.job);
    }
    const decide = (isAllowed: boolean) => {
      flight.isAllowed ??= isAllowed;
      flight.verdict.resolve(isAllowed);
    };
    const approve = {
      ...(maker.region && { region: maker.region }),
      what,
      model: maker.modelName,
      credits: gate.credits,
      async proceed() {
        decide(true);
        return flight.accepted.promise.then(() => reply(flight.job)).catch(refusal);
      },
      declined: () => decide(false),
    };
    return { approve };
  } catch (error) {
    return refusal(error);
  }
}

/** The job of a call: a new one, or the one that makes or has made the same. */
async function flightFor<W extends { webUrl: string }, T, P, A>(
  needs: Needs,
  job: ConnectedJobSpec<W, T, P, A>,
): Promise<Flight | StartedJob> {
  const { flights, jobs } = needs;
  const { ctx, tool, what, maker } = job;
  const same = await sameJob(needs, job);
  const place = [ctx.projectId, tool, same.key].join("\n");
  for (;;) {
    const known = flights.get(place);
    if (!known) break;
    if (known.isAllowed !== false) return known;
    await known.job.done.catch(() => {});
    if (flights.get(place) === known) flights.delete(place);
  }
  const work = new ConnectedWork(needs, job);
  const started = jobs.start(ctx, {
    ...same,
    ifInterrupted: `interrupted: the app closed while ${maker.makerLabel} was making the ${what}. Call ${tool} again with the same arguments: if the creator had allowed its credits, what they paid for comes into the project, and they don't pay for it again.`,
    run: (report, stop, notes) => work.run(report, stop, notes),
  });
  if (!work.hasStarted) return started;
  const { gate, accepted, verdict, calls } = work;
  const flight: Flight = { job: started, gate, accepted, verdict, calls };
  flights.set(place, flight);
  const forget = () => {
    if (flights.get(place) === flight) flights.delete(place);
  };
  started.done.then(forget, forget);
  return flight;
}
