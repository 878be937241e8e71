import { handle } from "../core/handle.ts";
import { IPC } from "../core/ipc-table.ts";
import { openPort, send } from "../platform/ipc.ts";
import type { Page } from "../platform/pages.ts";
import type { WorkerProcess } from "../platform/worker-process.ts";
import type { Lanes } from "./lanes.ts";

/** Lets pages ask the lanes directly, and tells them when a lane's worker has ended. */
export function registerLanePorts(lanes: Pick<Lanes, "models" | "frames">) {
  const connected = new Map<WorkerProcess, Set<Page>>();

  async function connect(page: Page, lane: "models" | "frames") {
    const worker = await lanes[lane].worker();
    const pages = connected.get(worker) ?? new Set();
    connected.set(worker, pages.add(page)); // before the port, or it could miss the worker's end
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
      const pages = connected.get(worker) ?? [];
      connected.delete(worker);
      for (const page of pages) send(page, IPC.modelsLost, { lane, again: how === "idle" });
    });
  }
}
