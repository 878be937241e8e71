import type { UpdateState } from "../core/answers/system.ts";
import { handle } from "../core/handle.ts";
import { IPC } from "../core/ipc-table.ts";
import { scoped } from "../core/log.ts";
import { application } from "../platform/identity.ts";
import { send } from "../platform/ipc.ts";
import { allWindows } from "../platform/windows.ts";

export type Updater = {
  getState(): UpdateState;
  /** Gives the state after a check, which never fails. */
  check(): Promise<UpdateState>;
  /** Ends the application and starts the new one. */
  install(): Promise<void>;
  onChange(listener: (state: UpdateState) => void): void;
  start(): void;
};

/** No build can update itself yet. */
export function createUpdater(): Updater {
  const channel = application.version.includes("-") ? "beta" : "stable";
  const state: UpdateState = { status: "disabled", channel };
  return {
    getState: () => state,
    check: async () => state,
    async install() {
      throw new Error("no update downloaded");
    },
    onChange() {}, // this state is final
    start: () => scoped("updater").info("disabled (dev build or TAVREN_DISABLE_UPDATE=1)"),
  };
}

/** Lets pages ask for the update, and tells every window how far it has come. */
export function registerUpdateHandlers(updater: Updater) {
  handle(IPC.updateGet, () => updater.getState());
  handle(IPC.updateCheck, () => updater.check());
  handle(IPC.updateInstall, () => updater.install());
  updater.onChange((state) => {
    for (const { page } of allWindows()) send(page, IPC.updateState, state);
  });
}
