const ORDER = ["export", "media", "improvement", "voice", "job", "agent"] as const;
export type WorkKind = (typeof ORDER)[number];

/** It ends with the document that asked for it. */
export const ENDS_WITH_PAGE: ReadonlySet<WorkKind> = new Set(["export", "media", "improvement"]);

/** The owner of work that belongs to no page. */
export const APP_WORK_OWNER = 0;

type Work = { ownerId: number; kind: WorkKind };

const running = new Map<string, Work>();
/** Owners without a window that the creator sees: closing the last one ends their work too. */
const helpers = new Set([APP_WORK_OWNER]);

/** Notes what would be lost if its page went away, its window closed or the application quit. */
export function workStarted(ownerId: number, id: string, kind: WorkKind) {
  running.set(`${ownerId} ${id}`, { ownerId, kind });
}

export function workEnded(ownerId: number, id: string) {
  running.delete(`${ownerId} ${id}`);
}

/** The page left its document, or has gone with its window. */
export function workEndedFor(ownerId: number, gone: "page" | "window") {
  for (const [key, work] of running) {
    if (work.ownerId !== ownerId) continue;
    if (gone === "window" || ENDS_WITH_PAGE.has(work.kind)) running.delete(key);
  }
  if (gone === "window" && ownerId !== APP_WORK_OWNER) helpers.delete(ownerId);
}

/** The owner is a hidden window that works for agents. */
export function workForAgents(ownerId: number) {
  helpers.add(ownerId);
}

/** What would be lost now, each kind once. */
export function workToLose(leaving: "app" | { page: number } | { window: number }): WorkKind[] {
  const isLost = ({ ownerId, kind }: Work) => {
    if (leaving === "app") return true;
    if ("page" in leaving) return ownerId === leaving.page && ENDS_WITH_PAGE.has(kind);
    return ownerId === leaving.window || helpers.has(ownerId);
  };
  const lost = [...running.values()].filter(isLost);
  return ORDER.filter((kind) => lost.some((work) => work.kind === kind));
}
