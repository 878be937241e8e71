import type { IPC } from "../ipc-table.ts";

/** A model package, as far as it has come to this computer. */
export type ModelPackageState = {
  id: string;
  /** Of all its files. */
  bytes: number;
  state: "shipped" | "installed" | "missing" | "downloading" | "failed";
  /** How many bytes the current or last download has brought. */
  received?: number;
  /** Why the last download ended without the package. */
  failure?: "unavailable" | "disk" | "offline" | "damaged" | "cancelled";
  /** Nobody waits for the running download. */
  background?: true;
};

/** The packages that are fetched before anybody needs them. */
export type PrefetchState = {
  enabled: boolean;
  current: string | null;
  /** Why it waits. */
  paused: "offline" | "busy" | "slow" | "failed" | "stopped" | null;
  left: string[];
};

export type ModelAnswers = {
  [IPC.modelsConnect]: boolean;

  [IPC.modelStoreList]: ModelPackageState[];
  [IPC.modelStoreDownload]: ModelPackageState[];
  [IPC.modelStoreCancel]: ModelPackageState[];
  [IPC.modelStoreRemove]: boolean;
  [IPC.modelPrefetch]: PrefetchState;
  [IPC.modelPrefetchSet]: PrefetchState;
};
