import type { CdpSession } from "../cdp/cdp-session.ts";

const OPTIONS = { timeoutMs: 5000 };

/** Lets a page work as if it stood in front, or no longer. It never fails. */
export async function applyCdpFocusGuard(cdp: CdpSession, enabled: boolean): Promise<void> {
  if (!cdp.isConnected) return;
  await cdp.send("Emulation.setFocusEmulationEnabled", { enabled }, OPTIONS).catch(() => {});
  if (!enabled) return;
  // The browser may have frozen it in the background.
  await cdp.send("Page.setWebLifecycleState", { state: "active" }, OPTIONS).catch(() => {});
}
