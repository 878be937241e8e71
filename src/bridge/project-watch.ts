import { IPC } from "../core/ipc-table.ts";
import { on } from "../platform/page-side/bridge-world.ts";
import { forget } from "./invoke.ts";

/** Hears the pushes of a channel that are about one project, until the answered function is called. */
export function watchProject<Push extends { id: string }>(
  id: string,
  channel: string,
  hear: (push: Push) => void,
): () => void {
  const stop = on(channel, (push) => {
    if ((push as Push).id === id) hear(push as Push);
  });
  forget(IPC.projectsWatch, { id });
  return () => {
    stop();
    forget(IPC.projectsUnwatch, { id });
  };
}
