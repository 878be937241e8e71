const { projects } = window.tavrenDesktop;

/** What this page knows of a project's timeline. */
export type Timeline = {
  title: string;
  comp: {
    notes?: string;
    clips?: Clip[];
    /** The clips before each of the last changes, the newest last. */
    earlierClips?: Clip[][];
    luts?: ProjectLut[];
  };
  context?: { localAssets?: Asset[] };
  updatedAt?: number;
};

/** A medium that the project lists. */
export type Asset = {
  assetId: string;
  contentSig?: string;
  label?: string;
  kind?: string;
  durationSec?: number;
  width?: number;
  height?: number;
  hasAudio?: boolean;
  /** Where it lies when it isn't on this computer. */
  url?: string;
};

/** A colour look of the project's own. */
export type ProjectLut = { ref: string; label: string; size: number; file: string };

/** A medium on the timeline. Frames are the timeline's, the source's times are in seconds. */
export type Clip = {
  id: string;
  assetId: string;
  label: string;
  kind: "narrative" | "media" | "audio" | "codeStage" | "graphic";
  role: string;
  trackId: string;
  startFrame: number;
  durationFrames: number;
  source: [from: number, to: number];
  speed: number;
  /** The sound of a film, which can be changed by an id of its own. */
  audio?: { clipId: string; [property: string]: unknown };
  /** Its medium was replaced by one without sound. */
  isSilent?: boolean;
  /** What is seen of another medium, to which this one is tied. */
  follow?: { assetId: string; point?: string };
  /** The key of the mattes of what is cut out. */
  objects?: string;
  [property: string]: unknown;
};

/** The picture of all films that this page makes. */
export const CANVAS = { width: 1920, height: 1080, fps: 30 };

/** The lanes, from the lowest to the one on top. */
export const LANES = ["sfx", "music", "narration", "primary", "broll", "codeStage", "graphic"];

export const endOf = ({ startFrame, durationFrames }: Clip) => startFrame + durationFrames;

const UNDO_STEPS = 20;
/** In all steps together: those of a long talk's many cuts would be more than a project may hold. */
const MAX_EARLIER_CLIPS = 20_000;

let last: Promise<unknown> = Promise.resolve();
let waiting = 0;

/** Settles when all changes so far are on disk, or have failed. */
export const changesStored = () => last;

/** Whether a change is still on its way: a page that goes now would take it along. */
export const isStoring = () => waiting > 0;

/**
 * Reads wait for changes, too: the studio lists new files as a project is read, and a change that was begun
 * before would take them out again.
 */
export const readTimeline = (id: string) => inTurn(id, () => read(id));

/** Also with what agents' hidden windows do to it. */
const inTurn = <T>(id: string, job: () => Promise<T>): Promise<T> =>
  navigator.locks.request(`timeline ${id}`, job);

async function read(id: string): Promise<Timeline | null> {
  return JSON.parse((await projects.read(id, "project")) ?? "null");
}

/** Changes a timeline. One change waits for the other, so that none is lost. */
export function changeTimeline(id: string, change: (timeline: Timeline) => Timeline) {
  waiting++;
  const saved = inTurn(id, async () => {
    const timeline = change((await read(id)) ?? { title: "", comp: {} });
    await projects.write(id, "project", JSON.stringify({ ...timeline, updatedAt: Date.now() }));
  }).finally(() => waiting--);
  const earlier = last;
  last = saved.then(
    () => earlier,
    () => earlier,
  );
  return saved;
}

/** Changes the clips in one step, which the creator can undo. */
export function changeClips(id: string, change: (clips: Clip[], assets: Asset[]) => Clip[]) {
  return changeTimeline(id, (timeline) => {
    const { clips = [], earlierClips = [] } = timeline.comp;
    const next = change(clips, timeline.context?.localAssets ?? []);
    const steps = Math.min(UNDO_STEPS, Math.ceil(MAX_EARLIER_CLIPS / (next.length + 1)));
    const earlier = [...earlierClips, clips].slice(-steps);
    return { ...timeline, comp: { ...timeline.comp, clips: next, earlierClips: earlier } };
  });
}

export function undoClips(id: string) {
  return changeTimeline(id, (timeline) => {
    const earlierClips = [...(timeline.comp.earlierClips ?? [])];
    const clips = earlierClips.pop() ?? timeline.comp.clips ?? [];
    return { ...timeline, comp: { ...timeline.comp, clips, earlierClips } };
  });
}
