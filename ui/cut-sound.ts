import { AudioBufferSink } from "mediabunny";
import { segmentFadeFn } from "../src/studio/clip-gain.ts";
import { fadeOf, gainOf } from "./clip-sound.ts";
import { addressOf, notRead } from "./cut-layers.ts";
import { openMedium } from "./open-medium.ts";
import { CANVAS, type Clip } from "./timeline.ts";

const SAMPLE_RATE = 48_000;
/** Media tell roughly when each of their parts is heard. Only where more is missing, there is silence. */
const GAP_SEC = 0.05;
/** What a decoder needs to hear before its sound is right. */
const WARM_UP_SEC = 0.2;

type Sound = {
  /** Times are in seconds, from the clip's beginning on. */
  read(from: number, to: number): Promise<AudioBuffer | null>;
  close(): void;
};

/** Mixes the timeline's sound, `step` frames of it at a time. */
export async function* soundOf(clips: Clip[], frames: number, step: number) {
  const sounds = new Map<Clip, Sound>();
  const fades = new Map(clips.map((clip) => [clip, fadeFnOf(clip, clips)]));
  try {
    for (let at = 0; at < frames; at += step) {
      const until = Math.min(frames, at + step);
      const mix = new OfflineAudioContext(
        2,
        ((until - at) * SAMPLE_RATE) / CANVAS.fps,
        SAMPLE_RATE,
      );
      for (const clip of clips) {
        const { startFrame, speed, source } = clip;
        const from = (Math.max(0, at - startFrame) / CANVAS.fps) * speed;
        const to = Math.min(((until - startFrame) / CANVAS.fps) * speed, source[1] - source[0]);
        if (from < to) {
          const sound = sounds.get(clip) ?? (await openSound(clip));
          sounds.set(clip, sound);
          const buffer = await sound.read(from, to);
          const fadeAt = fades.get(clip);
          if (buffer && fadeAt) soften(buffer, (sec) => fadeAt((from + sec) / speed));
          const player = new AudioBufferSourceNode(mix, { buffer, playbackRate: speed });
          player.connect(new GainNode(mix, { gain: gainOf(clip) })).connect(mix.destination);
          player.start(Math.max(0, startFrame - at) / CANVAS.fps);
        } else if (to > 0) {
          sounds.get(clip)?.close();
          sounds.delete(clip);
        }
      }
      yield await mix.startRendering();
    }
  } finally {
    for (const sound of sounds.values()) sound.close();
  }
}

function fadeFnOf(clip: Clip, clips: Clip[]) {
  const fade = fadeOf(clip, clips, CANVAS.fps);
  return segmentFadeFn(fade, fade.lenSec, fade.headSpliced, fade.tailSpliced);
}

/** Changes a sound by the gain that it has at each of its seconds. */
function soften(sound: AudioBuffer, gainAt: (sec: number) => number) {
  for (let channel = 0; channel < sound.numberOfChannels; channel++) {
    const samples = sound.getChannelData(channel);
    samples.set(samples.map((sample, at) => sample * gainAt(at / sound.sampleRate)));
  }
}

/** Opens what is heard of a clip, to be read from its beginning on. */
async function openSound(clip: Clip): Promise<Sound> {
  const input = openMedium(await addressOf(clip));
  const track = await input.getPrimaryAudioTrack().catch(() => null);
  if (!track || !(await track.canDecode())) {
    input.dispose();
    throw new Error(`“${clip.label}” can't be heard here: mute it, or add it as an MP4 with AAC`);
  }
  const [start] = clip.source;
  const parts = new AudioBufferSink(track).buffers(Math.max(0, start - WARM_UP_SEC));
  /** In samples, from the clip's beginning on. */
  let end = Number.NEGATIVE_INFINITY;
  let held: { at: number; buffer: AudioBuffer }[] = [];

  async function readOn() {
    const { value } = await parts.next().catch(() => notRead(clip));
    if (!value) return false;
    const { buffer, timestamp } = value;
    const told = Math.round((timestamp - start) * buffer.sampleRate);
    const at = Math.abs(told - end) > GAP_SEC * buffer.sampleRate ? told : end;
    held.push({ at, buffer });
    end = at + buffer.length;
    return true;
  }

  return {
    async read(from, to) {
      if (!held.length && !(await readOn())) return null;
      const { sampleRate = SAMPLE_RATE, numberOfChannels = 1 } = held[0]?.buffer ?? {};
      const first = Math.round(from * sampleRate);
      const length = Math.ceil((to - from) * sampleRate) + 1; // what lies between samples needs both
      while (end < first + length && (await readOn()));
      held = held.filter(({ at, buffer }) => at + buffer.length > first);
      const heard = new AudioBuffer({ length, sampleRate, numberOfChannels });
      for (const { at, buffer } of held) {
        for (let channel = 0; channel < numberOfChannels; channel++) {
          const own = buffer.getChannelData(Math.min(channel, buffer.numberOfChannels - 1));
          heard.copyToChannel(
            own.subarray(Math.max(0, first - at)),
            channel,
            Math.max(0, at - first),
          );
        }
      }
      return heard;
    },
    close() {
      void parts.return();
      input.dispose();
    },
  };
}
