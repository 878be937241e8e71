/*
 * Sends usage events and reads or changes whether telemetry is on. Events go through forget, the
 * setting through invoke, and changes of it reach listeners as values of unknown shape.
 */
import { IPC } from "../core/ipc-table.ts";
import type { TelemetryTrack } from "../core/payloads/system.ts";
import { on } from "../platform/page-side/bridge-world.ts";
import { forget, given, invoke } from "./invoke.ts";

export const telemetry = {
  track: (event: TelemetryTrack["event"], properties?: TelemetryTrack["properties"]) =>
    forget(IPC.telemetryTrack, { event, ...given({ properties }) }),
  getEnabled: () => invoke(IPC.telemetryGet),
  setEnabled: (enabled: boolean) => invoke(IPC.telemetrySet, { enabled }),
  onChanged: (listener: (state: unknown) => void) => on(IPC.telemetryChanged, listener),
};
