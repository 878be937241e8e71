import { createHash } from "node:crypto";
import type { JobRow, ToolContext } from "../../agents/tool-server/tool-contract.ts";
import { faultMessage } from "../../core/log.ts";
import { explainDiskFault } from "../../platform/files/disk-faults.ts";
import { withinPatience } from "../../platform/within-patience.ts";
import { waitMsOf } from "./job-arguments.ts";
import type { LocalJobSource } from "./job-sources.ts";

export const LOCAL_JOB_PREFIX = "local_";
const KEPT = 64;
/** Longer receipts than this are of readings, which are quickly had again. */
const KEPT_LENGTH = 20_000;
const ID_DIGITS = 20;
/** Only a job that is done is at 1. */
const ALMOST_DONE = 0.99;
const STOPPED = "cancelled: the work was stopped";
const INTERRUPTED =
  "interrupted: the app closed while this job ran, so it stopped and nothing of it was kept; call the tool again with the same arguments to start it again.";
const OF_THE_CALL = new Set(["ok", "status", "jobId", "next", "preview"]);
const NOT_FOUND = "Not a job of this project: pass the jobId the tool returned.";

/** What a finished job tells the agent. */
export type JobReceipt = Record<string, unknown>;

/**
 * What a job has begun elsewhere. They outlive a job that comes to nothing, and the application: the
 * same call takes up again what they name.
 */
export type JobNotes = {
  /** Undefined for work that begins anew. */
  left: unknown;
  /** Settles when they are kept. Undefined takes them back. */
  write(notes: unknown): Promise<void>;
};

export type LocalJobSpec = {
  /** The tool's name. */
  kind: string;
  /** The same work has the same key: its arguments, in one form. */
  key: string;
  run(report: (fraction: number) => void, stop: AbortSignal, notes: JobNotes): Promise<JobReceipt>;
  /** For work whose progress another service knows. */
  progress?(): unknown;
  /**
   * Whether what a finished job made still serves. Such a job is also known after the next start of the
   * application.
   */
  reuse?(receipt: JobReceipt): boolean;
  /** For what may come out otherwise another day: after the next start it is made anew. */
  isOfToday?: true;
  /** What `wait_jobs` tells of a job that succeeded. */
  row?(receipt: JobReceipt): object;
  /** What it tells when the application ended meanwhile, of work that goes on elsewhere. */
  ifInterrupted?: string;
};

export type StartedJob = { id: string; done: Promise<JobReceipt> };
/** What the next run of the application has to know of a job. */
export type NotedJob = {
  id: string;
  kind: string;
  projectId: string;
  ifInterrupted?: string;
  notes?: unknown;
  /** Missing for a job that hasn't come to its end. */
  receipt?: JobReceipt;
};

type Project = Pick<ToolContext, "projectId">;
type Hooks = {
  began?(id: string, kind: string, projectId: string): void;
  ended?(id: string): void;
  /** A job's notes have changed. */
  noted?(): Promise<void>;
  /** What was noted when the application last ended. */
  earlier?: ReadonlyMap<string, Omit<NotedJob, "id">>;
};
type Work = {
  id: string;
  spec: LocalJobSpec;
  projectId: string;
  fraction: number;
  stop: AbortController;
  receipt?: JobReceipt;
  error?: string;
  notes?: unknown;
};
type Job = Work & StartedJob;

/** Runs what takes longer than one call of a tool may. The same call finds its job again. */
export class LocalJobRunner {
  #prefix: string;
  #hooks: Hooks;
  /** The newest last. */
  #jobs = new Map<string, Job>();
  /** What earlier runs of the application have made or begun, until it is started again. */
  #earlier: Map<string, Omit<NotedJob, "id">>;

  constructor(prefix = LOCAL_JOB_PREFIX, hooks: Hooks = {}) {
    this.#prefix = prefix;
    this.#hooks = hooks;
    this.#earlier = new Map(hooks.earlier);
  }

  idOf({ projectId }: Project, kind: string, key: string): string {
    const digest = createHash("sha256").update(`${projectId}\n${kind}\n${key}`).digest("hex");
    return this.#prefix + digest.slice(0, ID_DIGITS);
  }

  /** Starts a job, or gives the one that does or has done the same. */
  start({ projectId }: Project, spec: LocalJobSpec): StartedJob {
    const found = this.find({ projectId }, spec);
    if (found) return found;
    const { kind, key } = spec;
    const id = this.idOf({ projectId }, kind, key);
    const known = this.#jobs.get(id);
    const isEnding = known && isStopping(known);
    const earlier = known ? undefined : this.#earlier.get(id);
    const { notes } = known ?? earlier ?? {};
    this.#earlier.delete(id);
    const work: Work = { id, spec, projectId, fraction: 0, stop: new AbortController(), notes };
    const done = this.#run(work, isEnding ? known?.done : undefined);
    done.catch(() => {}); // who waits for it hears of it
    this.#jobs.delete(id);
    this.#jobs.set(id, Object.assign(work, { done }));
    this.#hooks.began?.(id, kind, projectId);
    this.#trim();
    return { id, done };
  }

  /** The job that does or has done the same, if its result still serves. */
  find(
    project: Project,
    spec: Pick<LocalJobSpec, "kind" | "key" | "reuse">,
  ): StartedJob | undefined {
    const id = this.idOf(project, spec.kind, spec.key);
    const known = this.#jobs.get(id);
    if (known)
      return isStopping(known) || !isGood(known, spec) ? undefined : { id, done: known.done };
    const earlier = this.#earlier.get(id);
    if (!earlier?.receipt || !isGood(earlier, spec)) return;
    return { id, done: Promise.resolve(earlier.receipt) };
  }

  /** Whether a job does the same now, has done it, or has begun it elsewhere. */
  has(project: Project, spec: Pick<LocalJobSpec, "kind" | "key" | "reuse">): boolean {
    const id = this.idOf(project, spec.kind, spec.key);
    const known = this.#jobs.get(id) ?? this.#earlier.get(id);
    const isMade = known && (known.receipt || this.#jobs.has(id)) && isGood(known, spec);
    return isMade || known?.notes !== undefined;
  }

  /** `ending` is the same work, which was stopped a moment ago and still tidies up. */
  async #run(work: Work, ending?: Promise<JobReceipt>): Promise<JobReceipt> {
    const { id, spec, stop } = work;
    const report = (fraction: number) => {
      if (Number.isFinite(fraction)) {
        work.fraction = Math.max(work.fraction, Math.min(ALMOST_DONE, fraction));
      }
    };
    const notes: JobNotes = {
      left: work.notes,
      write: async (notes) => {
        work.notes = notes;
        await this.#hooks.noted?.();
      },
    };
    // What fails at once also ends only after it has begun.
    const run = async () => {
      const made = ending && (await ending.catch(() => null));
      if (made && (spec.reuse?.(made) ?? true)) return made; // the stop came too late
      if (ending) stop.signal.throwIfAborted();
      return spec.run(report, stop.signal, notes);
    };
    try {
      work.receipt = await run();
      work.notes = undefined;
      return work.receipt;
    } catch (error) {
      work.error = stop.signal.aborted ? STOPPED : faultMessage(explainDiskFault(error));
      throw stop.signal.aborted ? new Error(STOPPED) : error;
    } finally {
      const isCurrent = this.#jobs.get(id)?.stop === stop;
      if (isCurrent) this.#hooks.ended?.(id);
    }
  }

  #trim() {
    for (const [id, job] of this.#jobs) {
      if (this.#jobs.size <= KEPT) return;
      if (statusOf(job) !== "running" && job.notes === undefined) this.#jobs.delete(id);
    }
  }

  /** A job's receipt, or nothing when the wait ended first. The job goes on either way. */
  answer(
    { done }: StartedJob,
    waitMs: number,
    signal: AbortSignal,
  ): Promise<JobReceipt | undefined> {
    return withinPatience(done, { waitMs, signal });
  }

  /**
   * Whether the same is being made now. Who then looks at the timeline, and asks for it, may have looked
   * too early to see the result there.
   */
  isMaking(project: Project, kind: string, key: string): boolean {
    const job = this.#jobs.get(this.idOf(project, kind, key));
    return job !== undefined && statusOf(job) === "running";
  }

  /** The receipt of a job that a call waits for as long as it says, or word that it still runs. */
  async reply(
    job: StartedJob,
    { waitSec }: { waitSec?: unknown },
    signal: AbortSignal,
    kind: string,
    next: string,
  ): Promise<JobReceipt> {
    const receipt = await this.answer(job, waitMsOf(waitSec), signal);
    if (receipt) return { ok: true, status: "done", jobId: job.id, ...receipt };
    return this.running(job.id, kind, next);
  }

  async running(id: string, kind: string, next: string): Promise<JobReceipt> {
    return {
      ok: true,
      status: "running",
      jobId: id,
      progress: await this.fraction(id),
      next: `${next} Wait for it with wait_jobs on this jobId (it keeps running and nothing is lost), or call ${kind} again with the same arguments.`,
    };
  }

  async fraction(id: string): Promise<number> {
    const job = this.#jobs.get(id);
    if (!job) return 0;
    if (job.receipt) return 1;
    const live = await readLive(job.spec);
    const fraction = Math.min(Math.max(live ?? job.fraction, 0), ALMOST_DONE);
    return Math.round(fraction * 100) / 100;
  }

  /** Asks a job to stop. Its own end says whether it did. */
  cancel(project: Project, kind: string, key: string): JobReceipt {
    const jobId = this.idOf(project, kind, key);
    const job = this.#jobs.get(jobId);
    const status = job ? statusOf(job) : "not_running";
    if (status !== "running") return { ok: true, jobId, status };
    job?.stop.abort();
    return { ok: true, jobId, status: "cancelled" };
  }

  /** Stops all jobs, or a project's. Settles when they have ended, each with its own tidying up. */
  async cancelAll(projectId?: string) {
    const isMeant = (job: Job) => projectId === undefined || job.projectId === projectId;
    const jobs = this.#running().filter(isMeant);
    for (const { stop } of jobs) stop.abort();
    await Promise.allSettled(jobs.map(({ done }) => done));
  }

  /** What runs, and what has been begun elsewhere and isn't here yet. */
  unfinished(): NotedJob[] {
    return this.noted().filter(({ receipt }) => !receipt);
  }

  /** What the next run of the application has to know, the newest last. */
  noted(): NotedJob[] {
    const earlier = [...this.#earlier].map(([id, job]) => ({ id, ...job }));
    const own = [...this.#jobs.values()].flatMap((job): NotedJob[] => {
      const { id, projectId, notes } = job;
      const { kind, ifInterrupted } = job.spec;
      const about = { id, kind, projectId };
      const receipt = keptReceipt(job);
      if (receipt) return [{ ...about, receipt }];
      if (statusOf(job) !== "running" && notes === undefined) return [];
      const more = {
        ...(ifInterrupted && { ifInterrupted }),
        ...(notes !== undefined && { notes }),
      };
      return [{ ...about, ...more }];
    });
    const all: NotedJob[] = [
      ...earlier.filter(({ notes, receipt }) => notes !== undefined || receipt),
      ...own,
    ];
    const forgotten = new Set(all.filter(({ receipt }) => receipt).slice(0, -KEPT));
    return all.filter((one) => !forgotten.has(one));
  }

  #running(): Job[] {
    return [...this.#jobs.values()].filter((job) => statusOf(job) === "running");
  }

  source(): LocalJobSource {
    return {
      prefix: this.#prefix,
      read: (id, ctx) => this.#read(id, ctx),
      settled: async (id, _ctx, signal) => {
        const done = this.#jobs.get(id)?.done.catch(() => {});
        if (done) await withinPatience(done, { signal });
      },
    };
  }

  async #read(id: string, { projectId }: Project): Promise<JobRow> {
    const job = this.#jobs.get(id);
    const earlier = job ? undefined : this.#earlier.get(id);
    if (earlier?.projectId === projectId) {
      const { kind, receipt, ifInterrupted: error = INTERRUPTED } = earlier;
      if (receipt) return { id, kind, status: "succeeded", ...plainRow(receipt) };
      return { id, kind, status: "interrupted", error };
    }
    if (job?.projectId !== projectId) return { id, status: "not_found", error: NOT_FOUND };
    const { kind, row = plainRow } = job.spec;
    const about = { id, kind, status: statusOf(job) };
    if (job.receipt) return { ...about, ...row(job.receipt) };
    if (job.error !== undefined) return { ...about, error: job.error };
    return { ...about, progress: await this.fraction(id) };
  }
}

function statusOf({ receipt, error }: Work): "running" | "succeeded" | "cancelled" | "failed" {
  if (receipt) return "succeeded";
  if (error === undefined) return "running";
  return error.startsWith("cancelled") ? "cancelled" : "failed";
}

/** Whether a job was asked to stop and hasn't ended yet. */
const isStopping = (job: Work) => job.stop.signal.aborted && statusOf(job) === "running";

/** Whether a call that asks for the same may join a job, or have what it made. */
function isGood(
  { receipt, error }: Pick<Work, "receipt" | "error">,
  { reuse }: Pick<LocalJobSpec, "reuse">,
): boolean {
  return error === undefined && (receipt === undefined || (reuse?.(receipt) ?? true));
}

/**
 * What a finished job has made that outlives the application. Its files are there without a preview. What
 * has a row of its own is a reading, as of people's faces, and belongs to who keeps and forgets those.
 */
function keptReceipt({ receipt, spec }: Job): JobReceipt | undefined {
  if (!receipt || !spec.reuse || spec.isOfToday || spec.row) return;
  const { preview: _, ...kept } = receipt;
  return JSON.stringify(kept).length <= KEPT_LENGTH ? kept : undefined;
}

async function readLive({ progress }: LocalJobSpec): Promise<number | undefined> {
  try {
    const live = await progress?.();
    return typeof live === "number" && Number.isFinite(live) ? live : undefined;
  } catch {
    return undefined;
  }
}

/** A receipt without what only concerns the call that it answers. */
export function plainRow(receipt: JobReceipt): JobReceipt {
  return Object.fromEntries(Object.entries(receipt).filter(([key]) => !OF_THE_CALL.has(key)));
}
