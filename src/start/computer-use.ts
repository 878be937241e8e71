/*
 * Builds the stack that lets agents work in other applications, by joining what the kits already
 * have with what the platform offers: shortcuts, pointer position, helper programs and system
 * settings. It makes no decisions of its own beyond defaults and the order in which the objects
 * are merged.
 */
import { join } from "node:path";
import type { SkillTaint } from "../agents/host/skill-taint.ts";
import { type ComputerUseStack, createComputerUseStack } from "../computer/stack.ts";
import { openTakeoverPill } from "../computer/takeover/takeover-pill.ts";
import { scoped } from "../core/log.ts";
import { shellLanguage } from "../core/settings.ts";
import type { KitNeeds } from "../kits/kit.ts";
import { browserPids } from "../platform/browser/browser.ts";
import { globalShortcuts, pointerPosition } from "../platform/global-input.ts";
import { folder } from "../platform/identity.ts";
import { openSystemSettings } from "../platform/system.ts";
import { agentDesktopPath, desktopToolsStandIn, recorderHelperPath } from "../shell/app-tools.ts";
import type { StudioStorage } from "./storage.ts";

type Needs = {
  /**
   * Taken out of the needs before they are spread, so the stack doesn't get it from there; it
   * serves `notePointer` below.
   */
  storage: Pick<StudioStorage, "projects">;
  skillTaint: SkillTaint;
  /** The browsers that the studio drives for the creator's accounts, and where they keep what they know. */
  managedBrowserPids?(): ReadonlySet<number>;
  browserProfilesRootDir?(): string;
};

/** Lets agents see, operate and film other applications. */
export function startComputerUse(
  kitNeeds: KitNeeds,
  { storage, ...needs }: Needs,
): ComputerUseStack {
  return createComputerUseStack({
    // A default, and so placed before the spreads: a `browserProfilesRootDir` among the needs
    // replaces it. The keys after the spreads can't be replaced in that way.
    browserProfilesRootDir: () => join(folder("userData"), "browser-profiles"),
    ...kitNeeds,
    ...needs,
    notePointer: (id, film, pointer) => storage.projects.notePointer(id, film, pointer),
    userDataDir: folder("userData"),
    tempDir: folder("temp"),
    agentDesktopBin: agentDesktopPath,
    recorderBin: recorderHelperPath,
    ...(desktopToolsStandIn() && { platform: "darwin" }),
    openExternalUrl: openSystemSettings,
    getLocale: shellLanguage,
    // Collected anew on each call, because the browser's processes come and go while the studio
    // runs.
    ownPids: () => new Set([process.pid, ...browserPids()]),
    getCursorPoint: pointerPosition,
    registerShortcut: globalShortcuts.register,
    unregisterShortcut: globalShortcuts.release,
    openPill: openTakeoverPill,
    log: scoped("computer"),
  });
}
