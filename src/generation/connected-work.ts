import { join } from "node:path";
import { asText } from "../agents/runtimes/loosely.ts";
import { placeOnce } from "../agents/tool-server/place-once.ts";
import type { ToolContext } from "../agents/tool-server/tool-contract.ts";
import { faultMessage } from "../core/log.ts";
import { isRecord } from "../core/payloads/fields.ts";
import { NothingBroughtIn } from "../kits/files/given-files.ts";
import { projectRoot, whereLanded } from "../kits/media/landed-files.ts";
import type { JobNotes, JobReceipt } from "../kits/media/local-job-runner.ts";
import { explainDiskFault } from "../platform/files/disk-faults.ts";
import { withinPatience } from "../platform/within-patience.ts";
import type { GenerationNeeds } from "./generation-needs.ts";
import type { MadeKind } from "./picks.ts";
import { checkMadeShape } from "./shapes.ts";
import {
  askAgainForMade,
  askAgainForTavren,
  connectedFailureKey,
  type FailureMarks,
} from "./tavren-offer.ts";

type Args = Record<string, unknown>;

/** A failure whose words are meant for the agent. */
export class ConnectedTold extends Error {
  readonly code: string;
  /** What is paid for can still be had, by the same call. */
  readonly canGoOn: boolean;

  constructor(code: string, message: string, { canGoOn = false } = {}) {
    super(message);
    this.code = code;
    this.canGoOn = canGoOn;
  }
}
/** What was made has another shape than the one asked for. */
export class ConnectedMismatch extends Error {}
export class ConnectedDeclined extends Error {}

/** An account of the creator's own, at which media are made. */
export type ConnectedMaker<Workspace extends { webUrl: string }, Take, Pending, Accepted> = {
  id: string;
  /** What it is called. */
  makerLabel: string;
  region?: string;
  modelId: string;
  modelName: string;
  /** What a project's workspace is called there. */
  workspaceNoun: string;
  openWorkspace(projectId: string): Promise<Workspace>;
  /** Has a take priced. */
  submitTake(workspace: Workspace, take: Take): Promise<{ pending: Pending; credits: number }>;
  /** Spends its credits and starts it. */
  approveTake(pending: Pending): Promise<Accepted>;
  /** What has become of a take that was just being started when the application ended. */
  started(pending: Pending): Promise<Accepted | null>;
  /** Waits for a take and downloads it. */
  finishTake(
    accepted: Accepted,
    into: { dir: string; signal: AbortSignal; report(fraction: number): void },
  ): Promise<{ path: string }[]>;
  /** What a finished job tells of the workspace. */
  workspaceReceiptFields(workspace: Workspace): Record<string, unknown>;
  /**
   * Turns a failure into what the agent is told. After `hasBegun` credits may have been spent, and
   * what `isMaking` is paid for. `missing` names what didn't come where the rest did.
   */
  classifyError(
    error: unknown,
    about: { webUrl?: string | undefined; hasBegun: boolean; isMaking: boolean; missing?: string },
  ): Error;
  mismatchCode: string;
  fallbackFailureCode: string;
};

export type ConnectedJobSpec<Workspace extends { webUrl: string }, Take, Pending, Accepted> = {
  maker: ConnectedMaker<Workspace, Take, Pending, Accepted>;
  what: MadeKind;
  tool: string;
  args: Args;
  ctx: ToolContext;
  /** `n` is the spoken line that a take is for. */
  takes: (Take & { n?: number })[];
  /** Another one after a file that the call refers to has changed. */
  versions: string[];
  /** The shape that was asked for. */
  expectedRatio?: string | undefined;
  /** What the agent should know of the result. */
  note?: string | undefined;
};

/** What a job has started, and what it was just about to. */
type Begun<Pending, Accepted> = { accepted: Accepted[]; starting?: Pending };

export type ConnectedNeeds = Pick<
  GenerationNeeds,
  "editors" | "scratch" | "bringIn" | "projectFolder"
> & {
  failures: FailureMarks;
  /** Whether the creator is asked before credits are spent. */
  spending(): Promise<"allow" | "ask">;
};

/** The work of one job, which calls can follow and decide on. */
export class ConnectedWork<W extends { webUrl: string }, T, P, A> {
  hasStarted = false;
  /** Whether a card is needed. Fails when it comes to nothing before. */
  readonly gate = Promise.withResolvers<"accepted" | { credits: number }>();
  /** Settles when all is being made. */
  readonly accepted = Promise.withResolvers<void>();
  /** Whether the creator allows the credits. */
  readonly verdict = Promise.withResolvers<boolean>();
  /** The signals of the calls that want it. */
  readonly calls: AbortSignal[] = [];
  #needs: ConnectedNeeds;
  #job: ConnectedJobSpec<W, T, P, A>;
  #workspace: W | undefined;
  #hasBegun = false;
  #isMaking = false;
  /** Why some of several takes came to nothing. The others are paid for, and come in all the same. */
  #fault: unknown;

  constructor(needs: ConnectedNeeds, job: ConnectedJobSpec<W, T, P, A>) {
    this.#needs = needs;
    this.#job = job;
    for (const { promise } of [this.gate, this.accepted]) promise.catch(() => {}); // perhaps nobody waits
  }

  async run(
    report: (fraction: number) => void,
    stop: AbortSignal,
    notes: JobNotes,
  ): Promise<JobReceipt> {
    this.hasStarted = true;
    try {
      const accepted = await this.#start(stop, notes).catch((error) => {
        const told = this.#explained(error, stop);
        this.accepted.reject(told);
        this.gate.reject(told);
        throw told;
      });
      return await this.#finish(accepted, report, stop);
    } catch (error) {
      const told = this.#explained(error, stop);
      const canGoOn = stop.aborted || (told instanceof ConnectedTold && told.canGoOn);
      if (!canGoOn) void notes.write(undefined); // who asks again needn't wait for it
      throw told;
    }
  }

  #explained(error: unknown, stop: AbortSignal, missing = ""): unknown {
    const isSaid =
      error instanceof ConnectedTold ||
      error instanceof ConnectedMismatch ||
      error instanceof ConnectedDeclined;
    if (isSaid || stop.aborted) return error;
    const about = { hasBegun: this.#hasBegun, isMaking: this.#isMaking, missing };
    return this.#job.maker.classifyError(error, { webUrl: this.#workspace?.webUrl, ...about });
  }

  async #start(stop: AbortSignal, notes: JobNotes): Promise<A[]> {
    const { maker, takes, ctx } = this.#job;
    const workspace = await maker.openWorkspace(ctx.projectId);
    this.#workspace = workspace;
    const earlier = await this.#startedEarlier(notes.left as Begun<P, A> | undefined);
    if (earlier.length > 0) return this.#making(earlier);
    const priced: { pending: P; credits: number }[] = [];
    for (const take of takes) {
      stop.throwIfAborted();
      priced.push(await maker.submitTake(workspace, take));
    }
    const credits = priced.reduce((sum, take) => sum + take.credits, 0);
    if ((await this.#needs.spending()) !== "allow") {
      this.gate.resolve({ credits });
      const isAllowed = await withinPatience(this.verdict.promise, { signal: stop });
      stop.throwIfAborted();
      if (!isAllowed) {
        throw new ConnectedDeclined(
          `The creator did not allow the ${credits} ${maker.makerLabel} credits.`,
        );
      }
    } else if (this.calls.length > 0 && this.calls.every(({ aborted }) => aborted)) {
      throw new ConnectedDeclined("The creator stopped it before any credits were spent.");
    }
    const accepted: A[] = [];
    for (const { pending } of priced) {
      await notes.write({ accepted: [...accepted], starting: pending } satisfies Begun<P, A>);
      stop.throwIfAborted();
      this.#hasBegun = true;
      try {
        accepted.push(await maker.approveTake(pending));
      } catch (error) {
        if (accepted.length === 0) throw error;
        this.#fault = error;
        break;
      }
    }
    await notes.write({ accepted } satisfies Begun<P, A>);
    return this.#making(accepted);
  }

  #making(accepted: A[]): A[] {
    this.#hasBegun = this.#isMaking = true;
    this.accepted.resolve();
    this.gate.resolve("accepted");
    return accepted;
  }

  /** What the same call has had started before, and never got: it is paid for. */
  async #startedEarlier(begun: Begun<P, A> | undefined): Promise<A[]> {
    if (!begun) return [];
    const { accepted, starting } = begun;
    const last = starting && (await this.#job.maker.started(starting));
    const all = last ? [...accepted, last] : accepted;
    if (all.length > 0 && all.length < this.#job.takes.length) {
      this.#fault = new Error("The app closed before all of it was started.");
    }
    return all;
  }

  async #finish(accepted: A[], report: (fraction: number) => void, signal: AbortSignal) {
    const { maker, takes, ctx, what, note } = this.#job;
    const { scratch, failures } = this.#needs;
    await using folder = await scratch("dreamina", "take");
    const media: Args[] = [];
    const lines: Args[] = [];
    for (const [index, take] of accepted.entries()) {
      const into = {
        dir: join(folder.path, String(index)),
        signal,
        report: (fraction: number) => report((index + fraction) / accepted.length),
      };
      const rows = await this.#land(take, into).catch((error) => {
        if (signal.aborted) throw error;
        this.#fault ??= error;
        return [];
      });
      media.push(...rows);
      const n = takes[index]?.n;
      if (n !== undefined) lines.push(...rows.map((row) => lineOf(n, row)));
    }
    if (this.#fault !== undefined) throw this.#withMade(lines, signal);
    this.#checkShape(media);
    const placedClipIds = await this.#place(media, signal);
    failures.delete(connectedFailureKey(ctx, what));
    return {
      maker: maker.id,
      model: maker.modelName,
      media,
      ...(lines.length > 0 && { lines }),
      ...(placedClipIds.length > 0 && { placedClipIds }),
      ...(note && { note }),
      ...(this.#workspace && maker.workspaceReceiptFields(this.#workspace)),
    };
  }

  /** Brings what a take has made into the project. */
  async #land(
    take: A,
    into: Parameters<ConnectedMaker<W, T, P, A>["finishTake"]>[1],
  ): Promise<Args[]> {
    const { maker, ctx, what, tool } = this.#job;
    const files = await maker.finishTake(take, into);
    const paths = files.map(({ path }) => path);
    let fault: unknown;
    const rows = await this.#needs.bringIn(ctx, paths).catch((error) => {
      fault = error;
      return [];
    });
    const root = await projectRoot(this.#needs, ctx);
    // The file that was brought in goes with its folder: its row names the project's instead.
    const landed = rows.map(({ path: _, ...row }) => ({ ...whereLanded(root, row), ...row }));
    if (landed.length > 0) return landed;
    const why = fault === undefined ? "" : ` (${faultMessage(explainDiskFault(fault))})`;
    const message = `${maker.makerLabel} made the ${what}, but it did not become media of this project${why}; it is on the creator's ${maker.makerLabel} ${maker.workspaceNoun}: ${this.#workspace?.webUrl}`;
    if (fault === undefined || fault instanceof NothingBroughtIn) throw new Error(message);
    const told = `${message} ${askAgainForMade(tool)}`;
    throw new ConnectedTold(maker.fallbackFailureCode, told, { canGoOn: true });
  }

  /** The fault, with what is there nevertheless: it needn't be made and paid for again. */
  #withMade(lines: Args[], stop: AbortSignal): unknown {
    const missing = this.#job.takes.flatMap(({ n }) =>
      lines.every((line) => line.n !== n) ? [`line ${n}`] : [],
    );
    const told = this.#explained(this.#fault, stop, lines.length > 0 ? missing.join(", ") : "");
    if (lines.length === 0 || !(told instanceof Error)) return told;
    const made = lines.map(({ n, assetId }) => `line ${n} (${assetId ?? "no asset id"})`);
    told.message += ` Already in the project, and not to be made again: ${made.join(", ")}.`;
    return told;
  }

  #checkShape(media: Args[]) {
    const { maker, ctx, what, tool, expectedRatio } = this.#job;
    const wrong = expectedRatio === undefined ? null : checkMadeShape(media, expectedRatio);
    if (!wrong || expectedRatio === undefined) return;
    const { made, width, height } = wrong;
    const mark = { at: performance.now(), reason: "mismatch", asked: expectedRatio, made } as const;
    this.#needs.failures.set(connectedFailureKey(ctx, what), mark);
    const ids = media.map(({ assetId }) => asText(assetId)).filter(Boolean);
    const named = ids.length > 0 ? ` (${ids.join(", ")})` : "";
    throw new ConnectedMismatch(
      `${maker.makerLabel} (${maker.modelName}) made the ${what} in ${made} (${width}×${height}), not the ${expectedRatio} that was asked for. It stays in the project as it was made${named}; do not crop, scale or pad it to fit. ${askAgainForTavren(tool, { hasBegun: true })}`,
    );
  }

  /** Puts a single result where the call wants it. What fails here can still be done by hand. */
  async #place([first]: Args[], signal: AbortSignal): Promise<string[]> {
    const { args, ctx, takes } = this.#job;
    const assetId = asText(first?.assetId);
    if (!isRecord(args.place) || !assetId || takes.length !== 1) return [];
    const clip = { ...args.place, assetId };
    return placeOnce(this.#needs.editors, ctx, clip, { signal }).catch(() => []);
  }
}

function lineOf(n: number, { assetId, durationSec }: Args) {
  return {
    n,
    ...(typeof assetId === "string" && { assetId }),
    ...(typeof durationSec === "number" && { durationSec }),
  };
}
