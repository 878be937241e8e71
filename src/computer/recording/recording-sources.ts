/*
 * Lists what a screen recording may film and turns a source id picked from that list into the
 * target to film. Both paths ask the helper for its sources anew, so nothing is remembered between
 * listing and picking. A window goes through asTarget to the trust gate either way: listing drops
 * a blocked one silently, while resolving relies on the gate's assertion to stop it. Displays
 * aren't put to the gate here.
 */
import { CodedError } from "../fault.ts";
import type { ComputerPermissionsManager } from "../permissions.ts";
import type { ComputerTarget } from "../trust/target.ts";
import type { ComputerTrustGate } from "../trust/trust-gate.ts";
import type { RecorderHelper, RecorderSources } from "./recorder-helper.ts";

type Needs = {
  helper: RecorderHelper;
  permissions: ComputerPermissionsManager;
  trustGate: ComputerTrustGate;
};
export type RecordingSources = ReturnType<typeof recordingSources>;

/** What agents may film: displays, and windows that aren't protected. */
export function recordingSources({ helper, permissions, trustGate }: Needs) {
  return {
    async listSources(): Promise<RecorderSources> {
      const sources = await helper.sources();
      // Promise.all keeps the order of the windows, so blocked[i] in the filter below belongs to
      // windows[i]. If one check fails, the whole listing fails.
      const blocked = await Promise.all(
        sources.windows.map((window) =>
          trustGate.isTier1Blocked(asTarget(window), { allowTavrenPassiveRecord: true }),
        ),
      );
      return { ...sources, windows: sources.windows.filter((_, i) => !blocked[i]?.blocked) };
    },

    async resolveSourceTarget(given: string): Promise<{ target: ComputerTarget }> {
      const id = given.trim();
      const invalid = (why: string) => new CodedError("INVALID_SOURCE", why);
      const missing = (why: string) => new CodedError("SOURCE_NOT_FOUND", why);
      if (!id) {
        throw invalid(
          'pass sourceId ("window:<id>" or "display:<index>") from record_screen({ action: "sources" }).',
        );
      }
      const { windows, displays } = await helper.sources();
      if (id.startsWith("window:")) {
        const window = windows.find(({ sourceId }) => sourceId === id);
        if (!window) {
          const how = 'Call record_screen({ action: "sources" }) to pick a visible window.';
          throw missing(`window "${id}" was not found. ${how}`);
        }
        const target = asTarget(window);
        // Checked again although listing filters, because the id may never have come from a
        // listing.
        await trustGate.assertTargetAllowed(target, "record_screen");
        permissions.assertNotElevatedWindow(window.appName, window.elevated);
        return { target };
      }
      if (!id.startsWith("display:")) {
        throw invalid(`"${id}" must start with "window:" or "display:".`);
      }
      const display = displays.find(({ sourceId }) => sourceId === id);
      if (!display) {
        const how = 'Call record_screen({ action: "sources" }) to list displays.';
        throw missing(`display "${id}" was not found. ${how}`);
      }
      // An empty label falls back to the id, so appName is then "display:0", for example.
      return { target: { appName: display.label || id, isDisplay: true } };
    },
  };
}

/**
 * An empty bundleId or title is left out as a key, not passed on as an empty string.
 */
function asTarget({
  appName,
  bundleId,
  pid,
  agentDesktopWindowId,
  title,
}: RecorderSources["windows"][number]): ComputerTarget {
  return {
    appName,
    ...(bundleId && { bundleId }),
    pid,
    windowId: agentDesktopWindowId,
    ...(title && { windowTitle: title }),
  };
}
