import { z } from "zod";
import { JsonList } from "../../core/json-list.ts";
import { faultMessage } from "../../core/log.ts";
import { isRecord } from "../../core/payloads/fields.ts";
import type { Logger } from "../../platform/log.ts";
import { asList, asRecord, asText } from "../runtimes/loosely.ts";
import { bareToolName } from "../runtimes/tool-permission.ts";
import { editorCall } from "./editor-call.ts";
import type { EditorBridge } from "./editor-upstream.ts";
import type { RpcResponse } from "./json-rpc.ts";
import { placeOnce } from "./place-once.ts";
import { receiptOf, withReceipt } from "./receipts.ts";
import type { JobLanding as JobFollower, ToolContext } from "./tool-contract.ts";

const POLL_MS = 15_000;
/** How many times as long a question may take. Until it has ended, nothing lands. */
const ASK_POLLS = 4;
/** Six hours of asking. Those offline, signed out, asleep or with the studio closed don't count. */
const MAX_ANSWERS = (6 * 60 * 60_000) / POLL_MS;
const DONE_KEEP_MS = 30 * 60_000;
const SIGNED_OUT = 401;
const IDS_PER_REQUEST = 20;
const MAX_STORED = 200;
/** Hosted tools that only start a generation. */
const START_TOOLS = new Set(["generate_image", "generate_video", "lip_sync"]);
/** A landing goes on whatever becomes of the call that began it. */
const LIMITS = { signal: null };

const JobWatch = z.object({
  /** The site's id of the job. */
  id: z.string().min(1),
  /** What started it. */
  tool: z.string().catch(""),
  ctx: z.object({
    sessionId: z.string().catch(""),
    projectId: z.string().min(1),
    mode: z.enum(["edit", "plan"]).catch("edit"),
  }),
  /** Where the result goes on the timeline. */
  place: z.record(z.string(), z.unknown()).optional().catch(undefined),
  startedAt: z.number(),
  /** How often the site has been heard about it. */
  answers: z.number().catch(0),
  done: z.enum(["failed", "landed"]).optional().catch(undefined),
  doneAt: z.number().optional().catch(undefined),
  clipIds: z.array(z.string()).optional().catch(undefined),
});
type JobWatch = z.infer<typeof JobWatch>;
type SiteJob = Record<string, unknown>;

type Needs = {
  editors: EditorBridge;
  /** Asks the product's site. */
  site(url: string, init: RequestInit): Promise<Response>;
  origin: string;
  storePath: string;
  log: Pick<Logger, "info" | "warn">;
  now?: () => number;
  pollMs?: number;
};

/** Follows what the site generates until it lies in its project, whether or not an agent waits for it. */
export class JobLanding implements JobFollower {
  #needs: Needs;
  #now: () => number;
  #store: JsonList<JobWatch>;
  #watches = new Map<string, JobWatch>();
  #landing = new Map<string, Promise<void>>();
  #timer?: NodeJS.Timeout;
  #polling?: Promise<void>;
  #saved = Promise.resolve();
  #loaded?: Promise<void>;
  #isStopped = false;

  constructor(needs: Needs) {
    this.#needs = needs;
    this.#now = needs.now ?? Date.now;
    this.#store = new JsonList(needs.storePath, JobWatch, (error) =>
      needs.log.warn(`[jobs] could not save: ${faultMessage(error)}`),
    );
  }

  /** Takes up what was on its way when the application ended. */
  load(): Promise<void> {
    this.#loaded ??= this.#load();
    return this.#loaded;
  }

  async #load() {
    for (const watch of await this.#store.read()) this.#watches.set(watch.id, watch);
    this.#schedule();
  }

  async stop() {
    this.#isStopped = true;
    clearTimeout(this.#timer);
    await this.#polling;
    await Promise.allSettled(this.#landing.values());
    await this.#saved;
  }

  /** Notes the jobs that a call started, and tells who waited for them where they are now. */
  async observe(
    name: string,
    args: Record<string, unknown>,
    response: RpcResponse,
    ctx: ToolContext,
  ): Promise<RpcResponse> {
    const tool = bareToolName(name);
    const receipt = receiptOf(response);
    if (!receipt || receipt.ok === false) return response;
    const data = asRecord(receipt.data);
    if (START_TOOLS.has(tool)) await this.#follow(tool, args, startedJobIds(data), ctx);
    if (tool !== "wait_jobs" || !receipt.ok) return response;

    const rows = asList(data.jobs);
    if (rows.length === 0) return response;
    await this.load();
    const jobs: unknown[] = [];
    for (const row of rows) jobs.push(await this.#withClips(row)); // clips keep their order
    if (jobs.every((job, at) => job === rows[at])) return response;
    return withReceipt(response, { ...receipt, data: { ...data, jobs } });
  }

  async #follow(tool: string, args: Record<string, unknown>, ids: string[], ctx: ToolContext) {
    if (ids.length === 0) return;
    await this.load();
    const { sessionId, projectId, mode } = ctx;
    const place = ids.length === 1 && isRecord(args.place) ? { place: args.place } : {};
    for (const id of ids) {
      if (this.#watches.has(id)) continue;
      const about = { sessionId, projectId, mode };
      this.#watches.set(id, { id, tool, ctx: about, ...place, startedAt: this.#now(), answers: 0 });
    }
    await this.#save();
    this.#schedule();
  }

  /** The row of a job that an agent waited for, with what has been placed of it. */
  async #withClips(row: unknown): Promise<unknown> {
    const job = asRecord(row);
    const watch = this.#watches.get(asText(job.id));
    if (!watch || job.status === "running") return row;
    await this.#land(watch, job, { waitedInEditor: true }).catch(() => {}); // tried again later
    return watch.clipIds?.length ? { ...job, placedClipIds: watch.clipIds } : row;
  }

  /** A removed project gets nothing any more. */
  async drop(projectId: string) {
    await this.load();
    for (const { id, ctx } of [...this.#watches.values()]) {
      if (ctx.projectId === projectId) this.#watches.delete(id);
    }
    await this.#save();
  }

  #schedule() {
    const isAtIt = this.#timer || this.#polling; // a pass that ends comes back here
    if (this.#isStopped || isAtIt || this.#open().length === 0) return;
    this.#timer = setTimeout(() => {
      this.#timer = undefined;
      this.#polling = this.#pollOnce()
        .catch((error) => this.#needs.log.warn(`[jobs] poll failed: ${faultMessage(error)}`))
        .finally(() => {
          this.#polling = undefined;
          this.#schedule();
        });
    }, this.#needs.pollMs ?? POLL_MS).unref();
  }

  #open(): JobWatch[] {
    return [...this.#watches.values()].filter(({ done }) => !done);
  }

  #isOver({ answers, done, startedAt, doneAt = startedAt }: JobWatch): boolean {
    return done ? this.#now() - doneAt >= DONE_KEEP_MS : answers >= MAX_ANSWERS;
  }

  #end(watch: JobWatch, done: "failed" | "landed") {
    Object.assign(watch, { done, doneAt: this.#now() });
  }

  /** Asks the site about the open jobs, and lands those that are done. */
  async #pollOnce() {
    const { log } = this.#needs;
    for (const watch of this.#watches.values()) {
      if (this.#isOver(watch)) this.#watches.delete(watch.id);
    }
    const open = this.#open();
    for (let at = 0; at < open.length; at += IDS_PER_REQUEST) {
      for (const job of await this.#ask(open.slice(at, at + IDS_PER_REQUEST))) {
        const watch = this.#watches.get(asText(job.id));
        if (!watch || job.status === "running") continue;
        await this.#land(watch, job).catch((error) =>
          log.warn(`[jobs] ${watch.id} did not land: ${faultMessage(error)}`),
        );
      }
    }
    await this.#save();
  }

  async #ask(watches: JobWatch[]): Promise<SiteJob[]> {
    const { site, origin, log, pollMs = POLL_MS } = this.#needs;
    try {
      const response = await site(`${origin}/api/studio/agent-jobs`, {
        method: "POST",
        headers: { "content-type": "application/json" },
        body: JSON.stringify({ ids: watches.map(({ id }) => id), waitSec: 0 }),
        signal: AbortSignal.timeout(ASK_POLLS * pollMs),
      });
      const { ok, data } = asRecord(await response.json().catch(() => null));
      if (response.status !== SIGNED_OUT) for (const watch of watches) watch.answers++;
      return ok === true ? asList(asRecord(data).jobs).map(asRecord) : [];
    } catch (error) {
      log.warn(`[jobs] could not read job status: ${faultMessage(error)}`);
      return [];
    }
  }

  /** One job never lands twice at once. */
  async #land(watch: JobWatch, job: SiteJob, { waitedInEditor = false } = {}) {
    if (watch.done || job.status === "not_found") return;
    const known = this.#landing.get(watch.id);
    if (known) return known;
    const landing = this.#bringHome(watch, job, waitedInEditor).finally(() => {
      this.#landing.delete(watch.id);
      void this.#save();
    });
    this.#landing.set(watch.id, landing);
    return landing;
  }

  async #bringHome(watch: JobWatch, job: SiteJob, waitedInEditor: boolean) {
    const { editors, log } = this.#needs;
    const { id, tool, ctx, place } = watch;
    if (job.status !== "succeeded") {
      this.#end(watch, "failed");
      return;
    }
    if (!waitedInEditor) {
      await editorCall(editors, ctx, "wait_jobs", { ids: [id], waitSec: 0 }, LIMITS);
    }
    const assetId = asText(asList(job.assetIds)[0]);
    if (place && assetId) {
      watch.clipIds = await placeOnce(editors, ctx, { ...place, assetId }, LIMITS);
    }
    this.#end(watch, "landed");
    log.info(`[jobs] ${tool} ${id} landed in ${ctx.projectId}`);
  }

  #save(): Promise<void> {
    this.#saved = this.#store.save([...this.#watches.values()].slice(-MAX_STORED));
    return this.#saved;
  }
}

/** The jobs that a tool says it has started. */
function startedJobIds({ ids, creationId, id }: Record<string, unknown>): string[] {
  const named = Array.isArray(ids) ? ids : [creationId ?? id];
  return named.map(asText).filter(Boolean);
}
