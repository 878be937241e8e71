import { z } from "zod";
import { JsonList } from "../../core/json-list.ts";
import { faultMessage } from "../../core/log.ts";
import { APP_WORK_OWNER, workEnded, workStarted } from "../../core/running-work.ts";
import { allowSleep, preventSleep } from "../../core/sleep-blockers.ts";
import type { Logger } from "../../platform/log.ts";
import { LOCAL_JOB_PREFIX, LocalJobRunner } from "./local-job-runner.ts";

const NotedJob = z.object({
  id: z.string(),
  kind: z.string(),
  projectId: z.string(),
  ifInterrupted: z.string().optional(),
  notes: z.unknown().optional(),
  receipt: z.record(z.string(), z.unknown()).optional(),
});

/**
 * The one runner for the tools of this computer. While a job runs the computer stays awake, and the
 * creator is asked before the application ends. `file` names what the next run has to know of them.
 */
export async function startJobRunner({ file, log }: { file: string; log: Pick<Logger, "warn"> }) {
  const noted = new JsonList(file, NotedJob, (error) =>
    log.warn(`[jobs] the running jobs were not noted: ${faultMessage(error)}`),
  );
  const earlier = new Map((await noted.read()).map(({ id, ...about }) => [id, about]));
  const blockers = new Map<string, number>();
  let saved = Promise.resolve();
  let isEnding = false;
  const note = () => {
    if (!isEnding) saved = noted.save(jobs.noted());
  };

  const jobs = new LocalJobRunner(LOCAL_JOB_PREFIX, {
    earlier,
    noted() {
      note();
      return saved;
    },
    began(id, kind) {
      workStarted(APP_WORK_OWNER, id, "job");
      if (!blockers.has(id)) blockers.set(id, preventSleep(APP_WORK_OWNER, `agent ${kind}`));
      note();
    },
    ended(id) {
      workEnded(APP_WORK_OWNER, id);
      const blocker = blockers.get(id);
      if (blocker !== undefined) allowSleep(APP_WORK_OWNER, blocker);
      blockers.delete(id);
      note();
    },
  });

  return {
    jobs,
    /** The jobs stop with the application, and stay noted as they are now. */
    async end() {
      isEnding = true;
      await Promise.all([jobs.cancelAll(), saved]);
    },
  };
}
