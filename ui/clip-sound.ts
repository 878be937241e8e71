type Settings = { [property: string]: unknown };
/** How many frames they last. */
type Fades = { in?: number; out?: number };
type Clip = Settings & {
  kind: string;
  /** The sound of a film, which can be told other things than its clip. They count first. */
  audio?: { clipId: string } & Settings;
};

const told = (clip: Clip): Settings => ({ ...clip, ...clip.audio });

export const isMuted = (clip: Clip) => told(clip).mute === true;

export const isHeard = (clip: Clip) =>
  clip.enabled !== false &&
  !clip.isSilent &&
  (clip.kind === "audio" || clip.audio !== undefined) &&
  !isMuted(clip);

export const gainOf = (clip: Clip) => 10 ** (Number(told(clip).volumeDb ?? 0) / 20);

type Placed = Clip & {
  assetId: string;
  startFrame: number;
  durationFrames: number;
  source: [from: number, to: number];
  speed: number;
};

/** How a clip's sound begins and ends among the others, for whoever mixes it: a bare cut would pop. */
export function fadeOf(clip: Placed, others: Placed[], fps: number) {
  const { in: inFrames = 0, out: outFrames = 0 } = Object(told(clip).fades) as Fades;
  const [from, to] = clip.source;
  return {
    audioFadeInSec: inFrames / fps,
    audioFadeOutSec: outFrames / fps,
    lenSec: (to - from) / clip.speed,
    headSpliced: from > 0 && !others.some((one) => goesOnIn(one, clip, fps)),
    tailSpliced: !others.some((one) => goesOnIn(clip, one, fps)),
  };
}

/** Whether two clips play a medium as one would. */
const goesOnIn = (clip: Placed, next: Placed, fps: number) =>
  clip.assetId === next.assetId &&
  clip.speed === next.speed &&
  clip.startFrame + clip.durationFrames === next.startFrame &&
  Math.abs(clip.source[1] - next.source[0]) < 0.5 / fps;

/** What a film's clip is told holds for its sound too, whatever that was told before. */
export function soundAfter({ audio }: Clip, changes: object): Pick<Clip, "audio"> {
  if (!audio) return {};
  const { clipId, ...own } = audio;
  const kept = Object.entries(own).filter(([property]) => !Object.hasOwn(changes, property));
  return { audio: { clipId, ...Object.fromEntries(kept) } };
}
