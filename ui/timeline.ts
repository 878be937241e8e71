const { projects } = window.tavrenDesktop;

/** What this page knows of a project's timeline. */
export type Timeline = {
  title: string;
  comp: { notes?: string };
  context?: { localAssets?: Asset[] };
  updatedAt?: number;
};

/** A medium that the project lists. */
export type Asset = { assetId: string; contentSig?: string; label?: string; kind?: string };

let last: Promise<unknown> = Promise.resolve();
let waiting = 0;

/** Settles when all changes so far are on disk, or have failed. */
export const changesStored = () => last;

/** Whether a change is still on its way: a page that goes now would take it along. */
export const isStoring = () => waiting > 0;

export async function readTimeline(id: string): Promise<Timeline | null> {
  return JSON.parse((await projects.read(id, "project")) ?? "null");
}

/** Changes a timeline. One change waits for the other, so that none is lost. */
export function changeTimeline(id: string, change: (timeline: Timeline) => Timeline) {
  waiting++;
  const saved = last
    .then(async () => {
      const timeline = change((await readTimeline(id)) ?? { title: "", comp: {} });
      await projects.write(id, "project", JSON.stringify({ ...timeline, updatedAt: Date.now() }));
    })
    .finally(() => waiting--);
  last = saved.catch(() => {});
  return saved;
}
