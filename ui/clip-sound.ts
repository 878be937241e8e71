type Settings = { [property: string]: unknown };
type Clip = Settings & {
  kind: string;
  /** The sound of a film, which can be told other things than its clip. They count first. */
  audio?: { clipId: string } & Settings;
};

const told = (clip: Clip): Settings => ({ ...clip, ...clip.audio });

export const isMuted = (clip: Clip) => told(clip).mute === true;

export const isHeard = (clip: Clip) =>
  !clip.isSilent && (clip.kind === "audio" || clip.audio !== undefined) && !isMuted(clip);

export const gainOf = (clip: Clip) => 10 ** (Number(told(clip).volumeDb ?? 0) / 20);

/** What a film's clip is told holds for its sound too, whatever that was told before. */
export function soundAfter({ audio }: Clip, changes: object): Pick<Clip, "audio"> {
  if (!audio) return {};
  const { clipId, ...own } = audio;
  const kept = Object.entries(own).filter(([property]) => !Object.hasOwn(changes, property));
  return { audio: { clipId, ...Object.fromEntries(kept) } };
}
