/*
 * Polls the site until at least one of the jobs is no longer running or the time is up, then
 * registers the assets that have come back. The jobs are returned either way, so some may still be
 * running.
 */
import { type Identity, registerMedia } from "./media-tools.ts";

const LOOK_EVERY_MS = 500;

type SiteJob = { id: string; status: string; assets?: Identity[] };

/** Waits for what the site makes, and lists it in the project. */
export async function waitJobs(
  projectId: string,
  { ids = [], waitSec = 40 }: { ids?: string[]; waitSec?: number },
) {
  const end = Date.now() + waitSec * 1000;
  let jobs = await askJobs(ids);
  while (jobs.every(({ status }) => status === "running") && Date.now() < end) {
    await new Promise((resolve) => setTimeout(resolve, LOOK_EVERY_MS));
    jobs = await askJobs(ids);
  }
  // A job without assets counts as having none.
  const assets = jobs.flatMap(({ assets = [] }) => assets);
  if (assets.length > 0) await registerMedia(projectId, { assets });
  return { jobs };
}

async function askJobs(ids: string[]): Promise<SiteJob[]> {
  // Asks the site not to wait, since the pauses are made in waitJobs().
  const answer = await fetch("/api/studio/agent-jobs", {
    method: "POST",
    headers: { "content-type": "application/json" },
    body: JSON.stringify({ ids, waitSec: 0 }),
  });
  const { data } = (await answer.json()) as { data?: { jobs: SiteJob[] } };
  // An answer without data ends the whole wait; it isn't asked again.
  if (!data) throw new Error("the site did not say how far its jobs are");
  return data.jobs;
}
