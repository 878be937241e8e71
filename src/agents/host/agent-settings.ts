/*
 * Gives access to the agent settings that outlast a session: spending consent, generation models
 * and skills. Values are read from the settings store at each call, so nothing is cached here.
 * Only the listeners are kept, one set for each call of this function, so a listener hears of
 * changes made through the same returned object.
 */
import { settings } from "../../core/settings.ts";
import { safeStorage } from "../../platform/safe-storage.ts";
import { modelSetting, spendSetting } from "./generation-settings.ts";

/** What the creator has decided about agents for good. */
export function agentSettings() {
  const listeners = new Set<() => void>();
  // The default comes first, so a stored `fromTerminal` overrides it.
  const skillSettings = () => ({ fromTerminal: false, ...settings().get().agentSkills });
  return {
    confirmations: spendSetting({
      read: () => settings().get().agentConfirm?.sealed,
      write: (sealed) => settings().update({ agentConfirm: sealed ? { sealed } : {} }),
      sealer: safeStorage,
    }),
    generationModels: modelSetting({
      read: () => settings().get().agentModels,
      write: (agentModels) => settings().update({ agentModels }),
    }),
    skillSettings: {
      get: skillSettings,
      set(next: { fromTerminal?: boolean }) {
        // Merging over the current value keeps the fields that `next` leaves out. Listeners run
        // after the update, so they read the new value.
        settings().update({ agentSkills: { ...skillSettings(), ...next } });
        for (const listener of listeners) listener();
        return skillSettings();
      },
      onChange: (listener: () => void) => void listeners.add(listener),
    },
  };
}
