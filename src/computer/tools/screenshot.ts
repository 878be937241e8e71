/*
 * Captures a window or a display into a temporary PNG, shrinks it if it is too large, registers it
 * with the geometry guard and returns receipt and image together. The size registered is that of
 * the image the agent gets, because later pointer coordinates count in those pixels.
 */
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { receiptContent } from "../../agents/tool-server/receipts.ts";
import type { ToolContent, ToolContext } from "../../agents/tool-server/tool-contract.ts";
import { CodedError } from "../fault.ts";
import { type Bounds, type LiveWindow, readPngDimensions } from "../geometry-guard.ts";
import type { ComputerTarget } from "../trust/target.ts";
import { type Args, wholeWithin } from "./arguments.ts";
import type { SharedNeeds } from "./needs.ts";

type Call = { args: Args; ctx: ToolContext; signal: AbortSignal };
type Scene = {
  target: ComputerTarget;
  bounds: Bounds;
  /** Either a window or a whole display. */
  window?: LiveWindow;
  /**
   * Must be set when `window` is missing, since the capture command then names the display by it.
   */
  screenIndex?: number;
};

/** The display that a call means; null when it means a window. */
export function displayIndex({ screen }: Args): number | null {
  // 1.9 means display 1, and -2 means display 0.
  return typeof screen === "number" ? Math.max(0, Math.trunc(screen)) : null;
}

/** Takes a picture whose pixels an agent can later point at. */
export async function takeScreenshot(
  { runner, geometryGuard, scratch, downscalePng }: SharedNeeds,
  { args, ctx: { sessionId }, signal }: Call,
  { target, bounds, window, screenIndex }: Scene,
): Promise<ToolContent[]> {
  // The folder is disposed of however this function ends, so the picture is read into memory
  // before that.
  await using folder = await scratch();
  const file = join(folder.path, "shot.png");
  const of = window ? ["--window-id", window.id] : ["--screen", String(screenIndex)];
  const options = { sessionId, timeoutMs: 12_000, signal };
  await runner.exec(["screenshot", ...of, file], options);
  const taken = await readFile(file);
  const size = readPngDimensions(taken);
  if (!size) {
    const broken = "captured file is not a valid PNG.";
    throw new CodedError("SCREENSHOT_DECODE_FAILED", broken);
  }
  // Only the longer edge counts: by default a capture of 3000 by 1000 is too large, and one of
  // 1500 by 1200 stays as it is.
  const maxDim = wholeWithin(args.maxDimension, 640, 2560, 1568);
  const isLarger = Math.max(size.width, size.height) > maxDim;
  const given =
    isLarger && downscalePng ? await downscalePng(taken, maxDim) : { png: taken, ...size };

  const { appName, bundleId, pid } = target;
  const { screenshotId, windowBounds, imageWidth, imageHeight, targetKind } =
    geometryGuard.registerScreenshot(sessionId, {
      targetKind: window ? "window" : "screen",
      app: appName,
      ...(bundleId && { bundleId }),
      ...(pid !== undefined && { pid }),
      ...(window && { windowId: window.id }),
      ...(window?.title && { windowTitle: window.title }),
      ...(screenIndex !== undefined && { screenIndex }),
      windowBounds: bounds,
      imageWidth: given.width,
      imageHeight: given.height,
    });
  const receipt = {
    ok: true,
    screenshotId,
    targetKind,
    app: appName,
    ...(window ? { windowId: window.id } : { screenIndex }),
    imageWidth,
    imageHeight,
    windowBounds,
  };
  const data = given.png.toString("base64");
  return receiptContent(receipt, [{ type: "image", data, mimeType: "image/png" }]);
}
