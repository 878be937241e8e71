/*
 * Puts clips on the timeline that are drawn by code: an agent's page, or graphics given as HTML.
 * Both ways work out the new list of clips inside `changeClips`, from the clips it hands them, and
 * keep what they made for their answer. New and changed clips go through one function that fills
 * in what a clip needs, so a change only has to name what differs.
 */
import { type Clip, changeClips, endOf } from "./timeline.ts";

type Stage = {
  entry?: string;
  query?: string;
  opaque?: boolean;
  label?: string;
  startFrame?: number;
  durationFrames?: number;
  clipId?: string;
  remove?: boolean;
};
type Graphic = Partial<Clip> & { clipId?: string; html?: string; data?: string };

const USUAL_ENTRY = "edit/page.html";

/** Puts an agent's page on the timeline, or takes it from there. */
export async function mountCodeStage(projectId: string, { clipId, remove, ...asked }: Stage) {
  const { entry, startFrame = 0 } = asked;
  // An id decides alone. Without one the entry decides, and with neither any page is meant, so a
  // bare `remove` takes all of them away.
  const isMeant = (clip: Clip) =>
    clip.kind === "codeStage" && (clipId ? clip.id === clipId : !entry || clip.entry === entry);
  let mounted: Clip | undefined;
  await changeClips(projectId, (clips) => {
    if (remove) return clips.filter((clip) => !isMeant(clip));
    const known = clips.find(isMeant);
    const end = Math.max(0, ...clips.map(endOf));
    // A length that is asked for wins, then the one the page had. Otherwise it reaches to the end
    // of the timeline: with clips up to frame 300 and a start at 60 it lasts 240 frames.
    const durationFrames = asked.durationFrames ?? known?.durationFrames ?? end - startFrame;
    if (durationFrames < 1) throw new Error("empty_timeline: pass durationFrames");
    const revision = Number(known?.revision ?? 0) + 1;
    // Later parts win: what is asked replaces what was known, and that replaces the usual entry.
    // The revision starts at 1 and rises by one each time the page is mounted again.
    const clip = { entry: USUAL_ENTRY, ...known, ...asked, durationFrames, revision };
    mounted = liveClip("codeStage", clip, String(clip.entry));
    return [...clips.filter((one) => one !== known), mounted];
  });
  return mounted ? { clip: mounted } : {};
}

/** Puts graphics on the timeline that are code, or changes them. */
export async function placeGraphics(projectId: string, { items = [] }: { items?: Graphic[] }) {
  const placed: Clip[] = [];
  await changeClips(projectId, (clips) => {
    const next = [...clips];
    for (const { clipId, ...item } of items) {
      // An item without an id finds nothing and becomes a new clip, while an id that isn't there
      // is an error.
      const at = next.findIndex(({ id }) => id === clipId);
      if (clipId && at < 0) throw new Error(`unknown_clip: the timeline has no ${clipId}`);
      if (item.on)
        throw new Error("not_here: the plain page has no spoken words. Pass startFrame.");
      const clip = liveClip("graphic", { ...next[at], ...item }, "Graphic");
      if (!clip.html) throw new Error("not_here: the plain page only draws graphics given as html");
      // A new clip is inserted at the end. A known one is replaced in its place, so the order
      // stays.
      next.splice(at < 0 ? next.length : at, 1, clip);
      placed.push(clip);
    }
    return next;
  });
  const told = placed.map(({ id, startFrame, durationFrames }) => {
    // The second number is the frame after the last: a start at 30 with 90 frames gives [30, 120].
    return { clipId: id, frames: [startFrame, startFrame + durationFrames] };
  });
  return { placed: told, clipIds: placed.map(({ id }) => id) };
}

/** A clip that is drawn by its code and has no medium. */
function liveClip(kind: "codeStage" | "graphic", clip: Partial<Clip>, label: string): Clip {
  // These defaults give way to the clip's own values, and so do the fresh id and the label below.
  // Only `kind` comes last and can't be replaced.
  const lasting = { startFrame: 0, durationFrames: 90, speed: 1, ...clip };
  return {
    id: `${kind}_${crypto.randomUUID().slice(0, 8)}`,
    assetId: "",
    label,
    role: kind,
    trackId: `${kind}-1`,
    source: [0, 0],
    ...lasting,
    kind,
  };
}
