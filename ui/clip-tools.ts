/*
 * Reads a project's timeline in the form that tools are told, and carries out the changes they ask
 * for. Each change is a function from the present clips and media to a new list of clips, handed
 * to changeClips, and it throws when it is asked for a clip or medium that it can't find, except
 * when appending. Media are learned before a clip is added, since the change looks them up in the
 * project's list. Throughout, a clip's length in frames, the stretch of the medium it plays and
 * its speed are kept in step.
 */
import { soundAfter } from "./clip-sound.ts";
import { learnFilms } from "./listed-media.ts";
import {
  type Asset,
  CANVAS,
  type Clip,
  changeClips,
  endOf,
  LANES,
  readTimeline,
} from "./timeline.ts";

type Placed = Partial<Clip> & { mute?: boolean };
type Changed = Partial<Clip> & { clipId?: string };
type Keyframes = { clipId?: string; property?: string; keyframes?: unknown; follow?: unknown };

/**
 * Clips in these lanes are sounds themselves, so placed() gives them no separate sound.
 */
const SOUND_LANES = new Set(["sfx", "music", "narration"]);

/**
 * At 30 frames a second, 10 seconds at double speed are 150 frames. Even the shortest stretch gets
 * one frame, so no clip is empty.
 */
const framesOf = (seconds: number, speed: number) =>
  Math.max(1, Math.round((seconds / speed) * CANVAS.fps));

/** What `get_state` tells of a project's clips and media. */
export async function readClips(projectId: string) {
  const { comp, context } = (await readTimeline(projectId)) ?? { comp: {} };
  const clips = comp.clips ?? [];
  const trackIds = new Set(clips.map(({ trackId }) => trackId));
  const tracks = [...trackIds].map((id) => {
    // A track takes its role from its first clip, and a role that isn't among the lanes gets the
    // order -1.
    const own = clips.filter(({ trackId }) => trackId === id);
    const role = own[0]?.role ?? "";
    return { id, role, order: LANES.indexOf(role), clips: own.map(toldClip) };
  });
  // The 0 in the length matters for an empty timeline, where the maximum of nothing would be
  // -Infinity.
  return {
    canvas: CANVAS,
    durationFrames: Math.max(0, ...clips.map(endOf)),
    tracks,
    assets: (context?.localAssets ?? []).map(toldAsset),
    luts: comp.luts ?? [],
  };
}

/** Only what isn't as usual is told. */
function toldClip({ trackId: _, role: _role, startFrame, durationFrames, speed, ...clip }: Clip) {
  // The second number is the first frame after the clip: a start of 30 and a length of 60 give 30
  // and 90.
  const frames = [startFrame, startFrame + durationFrames];
  const { assetId, point } = clip.follow ?? {};
  return {
    ...clip,
    frames,
    ...(speed !== 1 && { speed }),
    ...(clip.follow && { follow: { assetId, point } }), // not the whole way that it goes
  };
}

function toldAsset({ assetId: id, contentSig: _, ...asset }: Asset) {
  const { kind, label, durationSec, width, height, hasAudio } = asset;
  return { id, kind, label, durationSec, width, height, hasAudio };
}

export async function addClips(
  projectId: string,
  { clips: asked = [], atFrame = 0 }: { clips?: Placed[]; atFrame?: number },
) {
  // Declared out here because the ids are returned after the change is done.
  const added: Clip[] = [];
  await learnFilms(
    projectId,
    asked.map(({ assetId }) => assetId),
  );
  await changeClips(projectId, (clips, assets) => {
    for (const one of asked) {
      const asset = assets.find(({ assetId }) => assetId === one.assetId);
      // Throwing here gives up the whole request: no list is returned, so the media found before
      // this one aren't added either.
      if (!asset) throw new Error(`unknown_asset: the project has no ${one.assetId}`);
      // Clips added a moment ago count as neighbours too, so two that are asked for at the same
      // frame get different lanes.
      added.push(placed(one, asset, one.startFrame ?? atFrame, [...clips, ...added]));
    }
    return [...clips, ...added];
  });
  return { clipIds: added.map(({ id }) => id) };
}

/** Adds a medium behind all that is seen, or a sound from the beginning on. */
export async function appendClip(projectId: string, assetId: string) {
  await learnFilms(projectId, [assetId]);
  await changeClips(projectId, (clips, assets) => {
    const asset = assets.find((one) => one.assetId === assetId);
    if (!asset) return clips;
    // For a sound nothing counts as seen, so it starts at 0. Anything else starts where the last
    // clip with a picture ends.
    const seen = asset.kind === "audio" ? [] : clips.filter(({ kind }) => kind !== "audio");
    return [...clips, placed({}, asset, Math.max(0, ...seen.map(endOf)), clips)];
  });
}

function placed(asked: Placed, asset: Asset, startFrame: number, others: Clip[]): Clip {
  const { role = asset.kind === "audio" ? "music" : "primary", speed = 1 } = asked;
  // A medium without a length of its own, such as a still, plays for 5 seconds unless told
  // otherwise.
  const [from, to] = asked.source ?? [0, asset.durationSec ?? 5];
  const durationFrames = asked.durationFrames ?? framesOf(to - from, speed);
  // A length that was asked for may not fit the stretch, so the stretch is worked out again from
  // it.
  const source = playedIn(asset, { source: [from, to], durationFrames, speed });
  const isSound = SOUND_LANES.has(role);
  const id = asked.id ?? `clip_${crypto.randomUUID().slice(0, 8)}`;
  const hasSound = !isSound && asset.kind === "video" && asset.hasAudio;
  // B-roll is silent unless the request says mute: false, and for other roles this has no say.
  const isMute = role === "broll" && asked.mute !== false;
  // Clips may touch: one that ends at frame 90 leaves its lane free for another that starts at 90.
  const isFree = (trackId: string) =>
    others.every(
      (one) =>
        one.trackId !== trackId ||
        endOf(one) <= startFrame ||
        one.startFrame >= startFrame + durationFrames,
    );
  // Lanes are tried from 1 upwards. This ends because the clips are finite in number. The result
  // counts only when no track was asked for.
  let lane = 1;
  while (!isFree(`${role}-${lane}`)) lane++;
  // What was asked comes first, so the values worked out above take its place.
  return {
    ...asked,
    id,
    assetId: asset.assetId,
    label: asset.label ?? asset.assetId,
    locator: { localSig: asset.contentSig },
    kind: isSound ? "audio" : role === "primary" ? "narrative" : "media",
    role,
    trackId: asked.trackId ?? `${role}-${lane}`,
    startFrame,
    durationFrames,
    source,
    speed,
    ...(hasSound && { audio: { clipId: `${id}_sound`, ...(isMute && { mute: true }) } }),
  };
}

export async function setClipProperties(projectId: string, { items = [] }: { items?: Changed[] }) {
  await changeClips(projectId, (clips, assets) => {
    // Items are applied one after another to this copy, so a second item for the same clip builds
    // on the first.
    const next = [...clips];
    for (const { clipId, ...changes } of items) {
      // An id can mean a clip or the sound that belongs to it.
      const at = next.findIndex(({ id, audio }) => clipId === id || clipId === audio?.clipId);
      const clip = next[at];
      if (!clip || !clipId) throw new Error(`unknown_clip: the timeline has no ${clipId}`);
      // A change to the clip also drops what its sound was told about the same property, so a new
      // volumeDb isn't hidden by an older one. A change to the sound is kept with the sound and
      // leaves the clip's length alone.
      next[at] =
        clip.id === clipId
          ? retimed({ ...clip, ...changes, ...soundAfter(clip, changes) }, changes, assets)
          : { ...clip, audio: { clipId, ...clip.audio, ...changes } };
    }
    return next;
  });
  return { clipIds: items.map(({ clipId }) => clipId) };
}

/** A medium's length follows what it plays, and how fast. What it plays follows a length that is told. */
function retimed(clip: Clip, { source, speed, durationFrames }: Changed, assets: Asset[]): Clip {
  const [from, to] = clip.source;
  // The changes are in the clip already. A new stretch or speed decides the length, even if a
  // length was told too: 8 seconds at speed 2 and 30 frames a second become 120 frames.
  if (source || speed) return { ...clip, durationFrames: framesOf(to - from, clip.speed) };
  const asset = assets.find(({ assetId }) => assetId === clip.assetId);
  return durationFrames && asset ? { ...clip, source: playedIn(asset, clip) } : clip;
}

/** What of a medium is played in a clip's frames. Their rounding cuts nothing off. */
function playedIn(
  { durationSec }: Asset,
  { source: [from, to], durationFrames, speed }: Pick<Clip, "source" | "durationFrames" | "speed">,
): Clip["source"] {
  // At 30 frames a second, 5.01 seconds round to 150 frames. Working back from those would give
  // 5.00 and lose the rest, so a stretch that fits its frames is kept as it is.
  if (!durationSec || durationFrames === framesOf(to - from, speed)) return [from, to];
  // From second 2 on, 90 frames at speed 2 and 30 frames a second reach second 8, or second 7 if
  // the medium ends there.
  return [from, Math.min(durationSec, from + (durationFrames / CANVAS.fps) * speed)];
}

/** Has a property change while a clip plays, or no longer. */
export async function setKeyframes(
  projectId: string,
  { clipId, property = "placement", keyframes, follow }: Keyframes,
) {
  // Following is told in a value of its own, all other properties in keyframes. If the value is
  // left out, the property becomes undefined.
  const value = property === "follow" ? follow : keyframes;
  await changeClip(projectId, clipId, (clip) => ({ ...clip, [property]: value }));
  return { clipId };
}

/** Lets a clip play another medium, at its place and as long as before. */
export async function swapClipMedia(
  projectId: string,
  { clipId, assetId }: { clipId?: string; assetId?: string },
) {
  await changeClip(projectId, clipId, (clip, assets) => {
    const asset = assets.find((one) => one.assetId === assetId);
    if (!asset) throw new Error(`unknown_asset: the project has no ${assetId}`);
    const label = asset.label ?? asset.assetId;
    const locator = { localSig: asset.contentSig };
    // Only what names the medium is replaced. Stretch, speed, frames and track come from the old
    // clip.
    return { ...clip, assetId: asset.assetId, label, locator };
  });
  return { clipId, assetId };
}

/**
 * Changes one clip, found by its own id and not by its sound's, and keeps the order of the list.
 */
export function changeClip(
  projectId: string,
  clipId: string | undefined,
  change: (clip: Clip, assets: Asset[]) => Clip,
) {
  return changeClips(projectId, (clips, assets) => {
    const at = clips.findIndex(({ id }) => id === clipId);
    const clip = clips[at];
    // This check also guards the line below: an unknown id has the position -1, which with() would
    // take for the last clip.
    if (!clip) throw new Error(`unknown_clip: the timeline has no ${clipId}`);
    return clips.with(at, change(clip, assets));
  });
}
