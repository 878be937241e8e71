/*
 * Turns a stretch of frames into what the desktop's native export takes, either as raw RGBA pixels
 * or as an MP4 stream encoded in the page. Both ways make one canvas for the whole stretch and
 * give the drawer a callback, which has to finish with the canvas before the next frame is drawn
 * over it. What draws is chosen apart from how the result is sent, so each sender works with the
 * real timeline and with trial numbers. Progress is reported as a count from the start of the
 * stretch, not as a frame number of the film.
 */
import {
  CanvasSource,
  canEncodeVideo,
  Mp4OutputFormat,
  Output,
  StreamTarget,
  type StreamTargetChunk,
} from "mediabunny";
import type { ExportEncoding } from "../src/core/answers/exports.ts";
import { drawNumbers } from "./counting-film.ts";
import { cutDrawer } from "./load.ts";
import type { Clip } from "./timeline.ts";

/** Frames from the first to the one before `endFrame`. */
export type Frames = { startFrame: number; endFrame: number };
type Size = { width: number; height: number };
type Drawn = (frames: number) => void;
/** Draws frames in their order. Each is taken before the next one is drawn. */
export type Draw = (
  frames: number[],
  on: { canvas: OffscreenCanvas; signal: AbortSignal },
  take: (frame: number) => Promise<unknown>,
) => Promise<void>;
export type Picture = { draw: Draw; signal: AbortSignal };

const CODECS = { h264: "avc", hevc: "hevc" } as const;

/** What draws a project's timeline, or numbers to try exports with where there is none. */
export async function drawerOf(projectId: string, clips?: Clip[]): Promise<Draw> {
  if (!clips) return drawNumbers;
  const { draw } = await cutDrawer();
  return (frames, on, take) => draw(projectId, clips, frames, on, take);
}

export async function canEncode({ format, width, height, bitrate }: ExportEncoding) {
  return canEncodeVideo(CODECS[format], { width, height, bitrate });
}

/**
 * The end is exclusive: from 30 to 33 gives 30, 31 and 32, and equal ends give an empty list.
 */
const listed = ({ startFrame, endFrame }: Frames) =>
  Array.from({ length: endFrame - startFrame }, (_, at) => startFrame + at);

/** Draws frames and sends each as it is. */
export async function sendFrames(
  exportId: string,
  frames: Frames,
  { draw, signal }: Picture,
  { width, height }: Size,
  drawn: Drawn,
) {
  const canvas = new OffscreenCanvas(width, height);
  const brush = canvas.getContext("2d", { willReadFrequently: true });
  if (!brush) throw new Error("this page can't draw");
  await draw(listed(frames), { canvas, signal }, async (frame) => {
    const { data } = brush.getImageData(0, 0, width, height);
    // Waiting here holds the drawer back until the desktop has answered, so frames go out one at a
    // time and in order.
    await window.tavrenDesktop.nativeExport.frame(exportId, new Uint8Array(data.buffer));
    drawn(frame + 1 - frames.startFrame);
  });
}

/** Draws frames and sends them as a video file. Gives what tells its stream from another. */
export async function sendEncoded(
  exportId: string,
  frames: Frames,
  { draw, signal }: Picture,
  encode: ExportEncoding,
  drawn: Drawn,
): Promise<string> {
  const canvas = new OffscreenCanvas(encode.width, encode.height);
  const sent = new WritableStream<StreamTargetChunk>({
    // The position has to go along with the bytes: the muxer may return to an earlier place, for
    // instance to fill in a size that is known only at the end.
    write: ({ position, data }) =>
      window.tavrenDesktop.nativeExport.write(exportId, position, data),
  });
  const output = new Output({
    format: new Mp4OutputFormat({ fastStart: false }),
    target: new StreamTarget(sent, { chunked: true, chunkSize: 2 ** 20 }),
  });
  let stream = "";
  const source = new CanvasSource(canvas, {
    codec: CODECS[encode.format],
    bitrate: encode.bitrate,
    // The decoder configuration doesn't come with each packet, so the text is kept from the last
    // one that named a codec. It joins the codec and its description bytes, such as "avc1.640028
    // 1,100,0".
    onEncodedPacket(_packet, about) {
      const { codec, description } = about?.decoderConfig ?? {};
      if (codec) stream = `${codec} ${new Uint8Array(description as ArrayBuffer)}`;
    },
  });
  output.addVideoTrack(source, { frameRate: encode.fps });
  await output.start();
  await draw(listed(frames), { canvas, signal }, async (frame) => {
    const at = frame - frames.startFrame;
    // Times count from the start of the stretch, so a part that begins at frame 60 still starts at
    // zero: at 30 fps its frame 75 lies at 15 / 30 = 0.5 s.
    await source.add(at / encode.fps, 1 / encode.fps);
    drawn(at + 1);
  });
  // Packets still held by the encoder come out here, so the file is complete, and `stream`
  // settled, only after this.
  await output.finalize();
  return stream;
}
