/*
 * Lets a page see and change the model packages through one shared ModelPackages. The answers of
 * list, download and cancel go through take, so the known rows and the onChange listeners are up
 * to date before the caller gets them.
 */
import type { PrefetchState } from "../core/answers/models.ts";
import { IPC } from "../core/ipc-table.ts";
import { on } from "../platform/page-side/bridge-world.ts";
import { invoke } from "./invoke.ts";
import { type ModelPackages, modelFeatures } from "./packages.ts";

const FEATURES = new Map([
  ["frame-search", modelFeatures["frame-search"]],
  ["portrait", modelFeatures.portrait],
]);

/** The model packages of this computer, for whoever wants to see and change what is there. */
export const modelStore = (packages: ModelPackages) => ({
  current: () => packages.rows,
  // A feature that isn't in the map needs no packages, so it counts as ready.
  ready: (feature: string) => packages.areReady(FEATURES.get(feature) ?? []),
  list: async () => packages.take(await invoke(IPC.modelStoreList)),
  download: async (ids: string[]) => packages.take(await invoke(IPC.modelStoreDownload, { ids })),
  cancel: async (id: string) => packages.take(await invoke(IPC.modelStoreCancel, { id })),
  // This answer skips take, so the known rows stay as they are until a newer list is taken.
  remove: (id: string) => invoke(IPC.modelStoreRemove, { id }),
  onChange: packages.onChange.bind(packages),
  prefetch: () => invoke(IPC.modelPrefetch),
  setPrefetch: (enabled: boolean) => invoke(IPC.modelPrefetchSet, { enabled }),
  onPrefetch: (listener: (state: PrefetchState) => void) =>
    on(IPC.modelPrefetchChanged, (state) => listener(state as PrefetchState)),
});
