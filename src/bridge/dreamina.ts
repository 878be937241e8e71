/*
 * Passes connection requests and questions about models and voices to the main process. The state
 * can be asked for with a call or heard through a listener as it changes.
 */
import type { DreaminaState } from "../core/answers/dreamina.ts";
import { IPC } from "../core/ipc-table.ts";
import type { Sent } from "../core/payloads/payloads.ts";
import { on } from "../platform/page-side/bridge-world.ts";
import { invoke } from "./invoke.ts";

type Region = Sent<typeof IPC.dreaminaConnect>["region"];
type Kind = Sent<typeof IPC.dreaminaModels>["kind"];

export const dreamina = {
  state: () => invoke(IPC.dreaminaState),
  connect: (region: Region) => invoke(IPC.dreaminaConnect, { region }),
  cancel: () => invoke(IPC.dreaminaCancel),
  disconnect: () => invoke(IPC.dreaminaDisconnect),
  models: (kind: Kind) => invoke(IPC.dreaminaModels, { kind }),
  voices: (model: string) => invoke(IPC.dreaminaVoices, { model }),
  // The pushed state is cast to its type without a check.
  onState: (listener: (state: DreaminaState) => void) =>
    on(IPC.dreaminaChanged, (state) => listener(state as DreaminaState)),
};
