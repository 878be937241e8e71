/*
 * Has a browser page decode a picture and paint it on a canvas, then takes the result back as PNG
 * bytes. The picture travels in as an argument within the script's text and returns as a base64
 * address. Once the page is open, a failure in loading, drawing or reading becomes the one
 * UNREADABLE error, and the page is closed either way.
 */
import { browsingSession } from "../../browser/browsing-session.ts";
import { SessionPage } from "../../platform/browser/session-page.ts";
import { deadline } from "../../platform/deadline.ts";

const MAX_WIDTH = 1600;
/**
 * A vector picture of 300 by 150 is drawn at 1200 by 600; a photo 3200 wide is halved to 1600, and
 * a smaller one keeps its size.
 */
const VECTOR_WIDTH = 1200;
/**
 * Holds for loading and for drawing separately.
 */
const PATIENCE_MS = 15_000;
const PNG = "data:image/png;base64,";
const EMPTY_PAGE = "data:text/html,<!doctype html><title>picture</title>";
export const UNREADABLE = "the picture could not be read";

/** A vector picture has no width of its own that would count. */
const DRAW = `async (src, most, vectorWidth) => {
  const image = new Image();
  await new Promise((resolve, reject) => Object.assign(image, { onload: resolve, onerror: reject, src }));
  const width = image.naturalWidth || 300;
  const height = image.naturalHeight || 150;
  const wanted = src.startsWith("data:image/svg") ? vectorWidth : width;
  const scale = Math.min(most, wanted) / width;
  const canvas = document.createElement("canvas");
  canvas.width = Math.max(1, Math.round(width * scale));
  canvas.height = Math.max(1, Math.round(height * scale));
  const pen = canvas.getContext("2d");
  pen.imageSmoothingQuality = "high";
  pen.drawImage(image, 0, 0, canvas.width, canvas.height);
  return canvas.toDataURL("image/png");
}`;

/** Draws a picture of any kind that a browser shows, given as a "data:" address, as a PNG. */
export async function rasterizeImage(picture: string, maxWidth = MAX_WIDTH): Promise<Buffer> {
  const page = await SessionPage.open(browsingSession(), { width: 100, height: 100, scale: 1 });
  try {
    await deadline(page.load(EMPTY_PAGE), PATIENCE_MS, UNREADABLE);
    // The array turns into text joined by commas, which makes its three JSON literals the
    // arguments of DRAW.
    const given = [picture, maxWidth, VECTOR_WIDTH].map((one) => JSON.stringify(one));
    const work = page.run(`(${DRAW})(${given})`);
    const drawn = String(await deadline(work, PATIENCE_MS, UNREADABLE));
    if (!drawn.startsWith(PNG)) throw new Error(UNREADABLE); // it is too large for a canvas
    return Buffer.from(drawn.slice(PNG.length), "base64");
  } catch {
    throw new Error(UNREADABLE);
  } finally {
    await page.close();
  }
}
