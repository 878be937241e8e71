/*
 * Passes a page's requests about themes and skills on, one call to one channel, and hands the
 * answers back unchanged. External skills have their own calls, from inspection to removal. A
 * change is announced without saying what changed, so a listener has to ask for the list again.
 */
import { IPC } from "../core/ipc-table.ts";
import type { Sent } from "../core/payloads/payloads.ts";
import type { ExternalSkillInspect, ExternalSkillInstall } from "../core/payloads/skills.ts";
import { on } from "../platform/page-side/bridge-world.ts";
import { invoke } from "./invoke.ts";

/**
 * Taken from the channel's own payload type, so the two can't drift apart.
 */
type Policy = Sent<typeof IPC.skillsSetExternalInvocation>["policy"];

export const skills = {
  // Without options an empty object is sent, not undefined.
  themes: (options?: { fresh?: boolean }) => invoke(IPC.themesList, options ?? {}),
  list: () => invoke(IPC.skillsList),
  add: () => invoke(IPC.skillsAdd),
  adopt: (id: string) => invoke(IPC.skillsAdopt, { id }),
  forget: (id: string) => invoke(IPC.skillsForget, { id }),
  inspectExternal: (input: ExternalSkillInspect) => invoke(IPC.skillsInspectExternal, input),
  pickExternalArchive: () => invoke(IPC.skillsPickExternalArchive),
  installExternal: (input: ExternalSkillInstall) => invoke(IPC.skillsInstallExternal, input),
  checkExternalUpdate: (id: string) => invoke(IPC.skillsCheckExternalUpdate, { id }),
  setExternalInvocation: (id: string, policy: Policy) =>
    invoke(IPC.skillsSetExternalInvocation, { id, policy }),
  removeExternal: (id: string) => invoke(IPC.skillsRemoveExternal, { id }),
  exportExternal: (id: string) => invoke(IPC.skillsExportExternal, { id }),
  onChanged: (listener: () => void) => on(IPC.skillsChanged, () => listener()),
};
