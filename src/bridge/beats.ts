/*
 * Asks the main process to detect beats for a `sig`.
 */
import { IPC } from "../core/ipc-table.ts";
import { invoke } from "./invoke.ts";

export const beats = {
  detect: (sig: string) => invoke(IPC.beatsDetect, { sig }),
};
