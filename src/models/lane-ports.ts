import { handle } from "../core/handle.ts";
import { IPC } from "../core/ipc-table.ts";
import { openPort, send } from "../platform/browser/ipc.ts";
import type { Page } from "../platform/browser/pages.ts";
import type { WorkerProcess } from "../platform/worker-process.ts";
import type { Lanes } from "./lanes.ts";

/** Lets pages ask the lanes directly, and tells them when a lane's worker has ended. */
export function registerLanePorts(lanes: Pick<Lanes, "models" | "frames">) {
  /** The worker that each page asks now: it has turned away from those before. */
  const asked = { models: new Map<Page, WorkerProcess>(), frames: new Map<Page, WorkerProcess>() };

  async function connect(page: Page, lane: "models" | "frames") {
    const worker = await lanes[lane].worker();
    asked[lane].set(page, worker); // before the port, or it could miss the worker's end
    send(page, IPC.modelsPort, { lane }, await openPort(page, worker));
  }

  handle(IPC.modelsConnect, async ({ sender }, { lane }) => {
    // The worker may have left just now: then the next one takes its place.
    await connect(sender, lane).catch(() => connect(sender, lane));
    return true;
  });

  for (const lane of ["models", "frames"] as const) {
    lanes[lane].onExit((how, worker) => {
      // Those that have gone hear nothing.
      for (const [page, itsWorker] of asked[lane]) {
        if (itsWorker !== worker) continue;
        asked[lane].delete(page);
        send(page, IPC.modelsLost, { lane, again: how === "idle" });
      }
    });
  }
}
