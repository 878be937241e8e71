import { type DebuggerConnection, noteGone } from "./debugger-pipe.ts";
import { untilThere } from "./until-answered.ts";

/** Lets a page that nobody sees work as if it stood in front of a user. */
export async function workUnseen(
  connection: DebuggerConnection,
  { width, height, scale = 1 }: { width: number; height: number; scale?: number },
  /** Whether somebody else answers the page's dialogs. */
  isAttended = () => false,
) {
  connection.on("Page.javascriptDialogOpening", ({ type }) => {
    // It would wait for good, since nobody can answer.
    const refused = { accept: false };
    if (type !== "beforeunload" && !isAttended())
      connection.call("Page.handleJavaScriptDialog", refused).catch(noteGone);
  });
  // The question whether an objecting page may be left brings its window up.
  connection.on("Page.javascriptDialogClosed", () => minimize(connection).catch(noteGone));
  const metrics = { width, height, deviceScaleFactor: scale, mobile: false };
  await Promise.all([
    connection.call("Emulation.setFocusEmulationEnabled", { enabled: true }),
    connection.call("Emulation.setDeviceMetricsOverride", metrics),
  ]);
}

/**
 * Without any pictures a page that nobody sees is drawn once a second, and may never give one that is asked for.
 * These cost next to nothing. They end with the connection.
 */
export function keepAwake(connection: DebuggerConnection) {
  const smallest = { format: "jpeg", maxWidth: 1, maxHeight: 1 } as const;
  untilThere(() => connection.call("Page.startScreencast", smallest)).catch(noteGone);
}

export async function minimize(connection: DebuggerConnection) {
  const { windowId, bounds } = await connection.call("Browser.getWindowForTarget");
  if (bounds.windowState === "minimized") return;
  const minimized = { windowState: "minimized" } as const;
  await connection.call("Browser.setWindowBounds", { windowId, bounds: minimized });
}
