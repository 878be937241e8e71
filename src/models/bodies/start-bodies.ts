/*
 * Joins the kept readings of body movement to the model process that does the scanning, with a
 * folder in the user's data, and stops running scans at shutdown.
 */
import { join } from "node:path";
import { scoped } from "../../core/log.ts";
import { onShutdown } from "../../core/shutdown.ts";
import { folder } from "../../platform/identity.ts";
import type { ModelProcess } from "../model-process.ts";
import { Bodies } from "./bodies.ts";

/** Reads how people move, for agents. */
export function startBodies(lane: Pick<ModelProcess, "bodyAvailable" | "scanBody">): Bodies {
  const bodies = new Bodies({
    // Asked anew before each scan, so a later change in the lane counts.
    available: () => lane.bodyAvailable,
    scan: (path, job, progress, signal) => lane.scanBody(path, job, progress, signal),
    dir: join(folder("userData"), "body"),
    log: scoped("body").info,
  });
  onShutdown("body scans", () => bodies.cancelAll());
  return bodies;
}
