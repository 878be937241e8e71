/*
 * Draws a share of a film in a window that knows nothing but its token. It takes the job, settles
 * with the other side whether pictures are encoded here or sent as frames, and then draws range
 * after range until no more are handed out. A failure anywhere is reported under the same token.
 */
import type { ExportPart } from "../src/core/answers/exports.ts";
import {
  canEncode,
  drawerOf,
  type Frames,
  type Picture,
  sendEncoded,
  sendFrames,
} from "./film-picture.ts";
import type { Clip } from "./timeline.ts";

const { exportPart } = window.tavrenDesktop;

/** Draws the ranges of a film that this window is given, one after the other. */
export async function drawPart(token: string) {
  try {
    const part = await exportPart.take(token);
    const able = part.encode ? await canEncode(part.encode) : false;
    // The settings for encoding, or something falsy when this window is not to encode; `drawRange`
    // then sends frames.
    const encode = (await exportPart.encoder(token, able)) && part.encode;
    const draw = await drawerOf(part.projectId, part.document.clips as Clip[] | undefined);
    const picture = { draw, signal: new AbortController().signal };
    // The job itself carries the first range; later ones are claimed one at a time, so a quick
    // window draws more of them.
    for (let range: Frames | null = part; range; ) {
      const { more } = await drawRange(token, range, picture, part, encode);
      range = more ? await exportPart.claim(token) : null;
    }
  } catch (error) {
    await exportPart.fail(token, (error as Error).message);
  }
}

async function drawRange(
  token: string,
  range: Frames,
  picture: Picture,
  { document, render }: ExportPart,
  encode: ExportPart["encode"] | false,
) {
  const { fps } = render;
  const size = { width: Number(document.width), height: Number(document.height), fps };
  const partId = await exportPart.open(token, size);
  const drawn = (frames: number) => exportPart.progress(token, frames);
  if (encode) {
    return exportPart.finish(token, await sendEncoded(partId, range, picture, encode, drawn));
  }
  await sendFrames(partId, range, picture, size, drawn);
  return exportPart.finish(token);
}
