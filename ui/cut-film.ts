import {
  AudioBufferSource,
  CanvasSource,
  getFirstEncodableAudioCodec,
  getFirstEncodableVideoCodec,
  Mp4OutputFormat,
  Output,
  QUALITY_HIGH,
  StreamTarget,
} from "mediabunny";
import { isHeard } from "./clip-sound.ts";
import { drawCut } from "./cut-picture.ts";
import { soundOf } from "./cut-sound.ts";
import { pageFile } from "./page-file.ts";
import { CANVAS, type Clip, endOf } from "./timeline.ts";

/** A preview has half the film's sides. */
const SCALE = 0.5;

/** Sound and picture take turns, or one would have to be held until the other has come. */
const TURN_FRAMES = 10 * CANVAS.fps;

/** A film that lies on disk until it is removed. */
export type DrawnFilm = { file: File; remove(): Promise<void> };

/** Makes a film of the whole timeline, with its sound. */
export async function filmOf(
  projectId: string,
  clips: Clip[],
  signal: AbortSignal,
  drawn: (share: number) => void = () => {},
): Promise<DrawnFilm> {
  const size = { width: CANVAS.width * SCALE, height: CANVAS.height * SCALE };
  const canvas = new OffscreenCanvas(size.width, size.height);
  const length = Math.max(...clips.map(endOf));
  const codec = await getFirstEncodableVideoCodec(["avc", "vp9"], size);
  if (!codec) throw new Error("this page can't encode a film");
  const { handle, remove } = await pageFile();
  const output = new Output({
    format: new Mp4OutputFormat({ fastStart: false }),
    target: new StreamTarget(await handle.createWritable(), { chunked: true, chunkSize: 2 ** 20 }),
  });
  const picture = new CanvasSource(canvas, { codec, bitrate: QUALITY_HIGH });
  output.addVideoTrack(picture, { frameRate: CANVAS.fps });
  const heard = clips.filter(isHeard);
  const soundCodec = heard.length > 0 && (await getFirstEncodableAudioCodec(["aac", "opus"]));
  const sound = soundCodec && new AudioBufferSource({ codec: soundCodec, bitrate: QUALITY_HIGH });
  if (sound) output.addAudioTrack(sound);
  const mixed = soundOf(heard, length, TURN_FRAMES);
  await output.start();
  try {
    const frames = Array.from({ length }, (_, frame) => frame);
    await drawCut(projectId, clips, frames, { canvas, signal }, async (frame) => {
      signal.throwIfAborted();
      if (sound && frame % TURN_FRAMES === 0)
        await sound.add((await mixed.next()).value as AudioBuffer);
      await picture.add(frame / CANVAS.fps, 1 / CANVAS.fps);
      drawn((frame + 1) / length);
    });
    await output.finalize();
    return { file: await handle.getFile(), remove };
  } catch (error) {
    await output.cancel().catch(() => {}); // it may have no room for its last bytes
    await remove();
    if ((error as Error).name !== "QuotaExceededError") throw error;
    throw new Error("the disk is full: free some space, then try again");
  } finally {
    await mixed.return();
  }
}
