/*
 * Connects the store and the prefetch to the pages: requests from a page go to one of the two
 * objects, and their changes are sent to the windows.
 */
import { handle } from "../../core/handle.ts";
import { IPC } from "../../core/ipc-table.ts";
import { send } from "../../platform/browser/ipc.ts";
import { allWindows } from "../../platform/browser/windows.ts";
import type { ModelPrefetch } from "./model-prefetch.ts";
import type { ModelStore } from "./model-store.ts";

/** Lets pages see the model packages, and fetch and delete them. */
export function registerModelStoreIpc(store: ModelStore, prefetch: ModelPrefetch) {
  const tellAll = (channel: string) => (state: unknown) => {
    for (const { page } of allWindows()) send(page, channel, state);
  };
  store.onChange(tellAll(IPC.modelStoreChanged));
  prefetch.onChange(tellAll(IPC.modelPrefetchChanged));

  handle(IPC.modelStoreList, () => store.list());
  handle(IPC.modelStoreDownload, (_call, { ids }) => {
    // Only begins the downloads, so the answer shows them as they start; how they end arrives
    // through the change channel.
    store.start(ids);
    return store.list();
  });
  handle(IPC.modelStoreCancel, (_call, { id }) => {
    store.stopByCreator(id);
    return store.list();
  });
  // `remove` throws for an id without a pin, so that case is answered with false here.
  handle(IPC.modelStoreRemove, (_call, { id }) => (store.pin(id) ? store.remove(id) : false));
  handle(IPC.modelPrefetch, () => prefetch.state);
  handle(IPC.modelPrefetchSet, (_call, { enabled }) => {
    prefetch.setEnabled(enabled);
    return prefetch.state;
  });
}
