import { setTimeout as wait } from "node:timers/promises";
import type { JobRow, LocalJobs, ToolContext } from "../../agents/tool-server/tool-contract.ts";
import { faultMessage } from "../../core/log.ts";
import { withinPatience } from "../../platform/within-patience.ts";

/** Jobs of one kind, whose ids all begin alike. */
export type LocalJobSource = {
  prefix: string;
  read(id: string, ctx: ToolContext): JobRow | Promise<JobRow>;
  /** Settles with the job, or when the signal aborts. */
  settled(id: string, ctx: ToolContext, signal: AbortSignal): Promise<unknown>;
};

/** What agents wait for with `wait_jobs` on this computer, wherever it runs. */
export function localJobs(sources: LocalJobSource[]): LocalJobs {
  const sourceOf = (id: string) => sources.find(({ prefix }) => id.startsWith(prefix));

  async function read(id: string, ctx: ToolContext): Promise<JobRow> {
    try {
      const row = await sourceOf(id)?.read(id, ctx);
      return row ?? { id, status: "not_found" };
    } catch (error) {
      return { id, status: "failed", error: faultMessage(error) };
    }
  }

  return {
    owns: (id) => sourceOf(id) !== undefined,

    async wait(ids, waitMs, ctx, signal) {
      const readAll = () => Promise.all(ids.map((id) => read(id, ctx)));
      const rows = await readAll();
      const running = rows.filter(({ status }) => status === "running");
      if (running.length === 0 || waitMs <= 0 || signal.aborted) return rows;

      const over = new AbortController();
      const settling = running.map(async ({ id }) => sourceOf(id)?.settled(id, ctx, over.signal));
      const first = Promise.race(settling).catch(() => {}); // its row says what went wrong
      await withinPatience(first, { waitMs, signal });
      over.abort();
      return readAll();
    },
  };
}

/** Waits until something holds, or can no longer be asked. */
export async function pollUntil(
  test: () => Promise<unknown>,
  signal: AbortSignal,
  everyMs = 1000,
): Promise<void> {
  while (!signal.aborted && !(await test().catch(() => true))) {
    await wait(everyMs, undefined, { signal }).catch(() => {});
  }
}
