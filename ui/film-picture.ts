import {
  CanvasSource,
  canEncodeVideo,
  Mp4OutputFormat,
  Output,
  StreamTarget,
  type StreamTargetChunk,
} from "mediabunny";
import type { ExportEncoding } from "../src/core/answers/exports.ts";
import { countingFilm } from "./counting-film.ts";

/** Frames from the first to the one before `endFrame`. */
export type Frames = { startFrame: number; endFrame: number };
type Size = { width: number; height: number; fps: number };
type Drawn = (frames: number) => void;

const CODECS = { h264: "avc", hevc: "hevc" } as const;

export async function canEncode({ format, width, height, bitrate }: ExportEncoding) {
  return canEncodeVideo(CODECS[format], { width, height, bitrate });
}

/** Draws frames and sends each as it is. */
export async function sendFrames(
  exportId: string,
  { startFrame, endFrame }: Frames,
  size: Size,
  drawn: Drawn,
) {
  const film = countingFilm(size);
  for (let frame = startFrame; frame < endFrame; frame++) {
    film.draw(frame);
    await window.tavrenDesktop.nativeExport.frame(exportId, film.rgba());
    drawn(frame + 1 - startFrame);
  }
}

/** Draws frames and sends them as a video file. Gives what tells its stream from another. */
export async function sendEncoded(
  exportId: string,
  { startFrame, endFrame }: Frames,
  encode: ExportEncoding,
  drawn: Drawn,
): Promise<string> {
  const film = countingFilm(encode);
  const sent = new WritableStream<StreamTargetChunk>({
    write: ({ position, data }) =>
      window.tavrenDesktop.nativeExport.write(exportId, position, data),
  });
  const output = new Output({
    format: new Mp4OutputFormat({ fastStart: false }),
    target: new StreamTarget(sent, { chunked: true, chunkSize: 2 ** 20 }),
  });
  let stream = "";
  const source = new CanvasSource(film.canvas, {
    codec: CODECS[encode.format],
    bitrate: encode.bitrate,
    onEncodedPacket(_packet, about) {
      const { codec, description } = about?.decoderConfig ?? {};
      if (codec) stream = `${codec} ${new Uint8Array(description as ArrayBuffer)}`;
    },
  });
  output.addVideoTrack(source, { frameRate: encode.fps });
  await output.start();
  for (let frame = startFrame; frame < endFrame; frame++) {
    film.draw(frame);
    await source.add((frame - startFrame) / encode.fps, 1 / encode.fps);
    drawn(frame + 1 - startFrame);
  }
  await output.finalize();
  return stream;
}
