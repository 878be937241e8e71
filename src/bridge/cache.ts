/*
 * Passes reads, writes, deletions and listings of cached values to the main process by string key.
 */
import { IPC } from "../core/ipc-table.ts";
import { invoke } from "./invoke.ts";

export const cache = {
  get: (key: string) => invoke(IPC.cacheGet, { key }),
  set: (key: string, value: unknown) => invoke(IPC.cacheSet, { key, value }),
  delete: (key: string) => invoke(IPC.cacheDelete, { key }),
  keys: () => invoke(IPC.cacheKeys),
};
