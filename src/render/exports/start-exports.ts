/*
 * Wires the export side together. One NativeExports is made first, ExportParts gets it along with
 * the function that opens windows, and the handlers are registered last with both. The caller
 * receives the same NativeExports that the handlers use, and a shutdown hook calls its abortAll.
 */
import { scoped } from "../../core/log.ts";
import { onShutdown } from "../../core/shutdown.ts";
import type { Bridge } from "../../platform/browser/pages.ts";
import { registerExportHandlers } from "./export-ipc.ts";
import { ExportParts } from "./export-parts.ts";
import type { ExportTelemetry } from "./export-report.ts";
import { exportPartWindows } from "./export-windows.ts";
import { NativeExports } from "./native-exports.ts";

type ExportNeeds = Omit<Parameters<typeof registerExportHandlers>[0], "exports" | "parts">;

/** Until there is something that sends it. */
const noTelemetry: ExportTelemetry = { track() {}, beginExportBusy() {}, endExportBusy() {} };

/** Lets the editor make films and sound files. */
export function startExports(
  needs: ExportNeeds & {
    ffmpegPath: () => string;
    bridge: () => Bridge;
    /** Frees all that is held for a page. */
    releaseOwned(ownerId: number): void;
    telemetry?: ExportTelemetry;
  },
): NativeExports {
  const { ffmpegPath, telemetry = noTelemetry } = needs;
  const exports = new NativeExports({ ffmpegPath, telemetry });
  onShutdown("exports", () => exports.abortAll());
  const openWindow = exportPartWindows(needs);
  const parts = new ExportParts({ exports, openWindow, log: scoped("export-parts") });
  // The spread comes first, so the exports and parts made here win over anything of the same name
  // in needs.
  registerExportHandlers({ ...needs, exports, parts });
  return exports;
}
