import {
  AudioBufferSource,
  BufferTarget,
  CanvasSource,
  getFirstEncodableAudioCodec,
  getFirstEncodableVideoCodec,
  Mp4OutputFormat,
  Output,
  QUALITY_HIGH,
} from "mediabunny";
import { addressOf } from "./cut-layers.ts";
import { drawCut } from "./cut-picture.ts";
import { CANVAS, type Clip, endOf } from "./timeline.ts";

const SAMPLE_RATE = 48_000;
/** A preview has half the film's sides. */
const SCALE = 0.5;

/** Makes a film of the whole timeline, with its sound. */
export async function filmOf(
  projectId: string,
  clips: Clip[],
  signal: AbortSignal,
  drawn: (share: number) => void = () => {},
) {
  const size = { width: CANVAS.width * SCALE, height: CANVAS.height * SCALE };
  const canvas = new OffscreenCanvas(size.width, size.height);
  const length = Math.max(...clips.map(endOf));
  const codec = await getFirstEncodableVideoCodec(["avc", "vp9"], size);
  if (!codec) throw new Error("this page can't encode a film");
  const output = new Output({ format: new Mp4OutputFormat(), target: new BufferTarget() });
  const picture = new CanvasSource(canvas, { codec, bitrate: QUALITY_HIGH });
  output.addVideoTrack(picture, { frameRate: CANVAS.fps });
  const heard = await soundOf(clips, length / CANVAS.fps);
  const soundCodec = heard && (await getFirstEncodableAudioCodec(["aac", "opus"]));
  const sound = soundCodec && new AudioBufferSource({ codec: soundCodec, bitrate: QUALITY_HIGH });
  if (sound) output.addAudioTrack(sound);
  await output.start();
  try {
    if (sound && heard) await sound.add(heard);
    const frames = Array.from({ length }, (_, frame) => frame);
    await drawCut(projectId, clips, frames, { canvas, signal }, async (frame) => {
      signal.throwIfAborted();
      await picture.add(frame / CANVAS.fps, 1 / CANVAS.fps);
      drawn((frame + 1) / length);
    });
    await output.finalize();
  } catch (error) {
    await output.cancel();
    throw error;
  }
  return new Blob([output.target.buffer as ArrayBuffer]);
}

export const isHeard = ({ kind, mute, audio }: Clip) =>
  kind === "audio" ? !mute : audio !== undefined && !audio.mute;

export function gainOf(clip: Clip): number {
  const { volumeDb = 0 } = (clip.audio ?? clip) as { volumeDb?: number };
  return 10 ** (volumeDb / 20);
}

async function soundOf(clips: Clip[], seconds: number): Promise<AudioBuffer | null> {
  const sounding = clips.filter(isHeard);
  if (sounding.length === 0) return null;
  const mix = new OfflineAudioContext(2, Math.ceil(seconds * SAMPLE_RATE), SAMPLE_RATE);
  for (const clip of sounding) {
    const file = await (await fetch(await addressOf(clip))).arrayBuffer();
    const source = mix.createBufferSource();
    source.buffer = await mix.decodeAudioData(file);
    source.playbackRate.value = clip.speed;
    const volume = mix.createGain();
    volume.gain.value = gainOf(clip);
    source.connect(volume).connect(mix.destination);
    const [from, to] = clip.source;
    source.start(clip.startFrame / CANVAS.fps, from, to - from);
  }
  return mix.startRendering();
}
