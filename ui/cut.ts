import { fadeOf, gainOf, isHeard } from "./clip-sound.ts";
import { filmOf } from "./cut-film.ts";
import { addressOf, contentOf } from "./cut-layers.ts";
import { drawCut } from "./cut-picture.ts";
import { factsOf, lackOf } from "./medium-facts.ts";
import { CANVAS, type Clip, endOf, readTimeline } from "./timeline.ts";

const { nativeExport } = window.tavrenDesktop;

type Question = { action?: "start" | "status" | "cancel"; sink_url?: string };
type Render = { status: string; error?: string; stop: AbortController; ended?: Promise<void> };

const PICTURE = { width: 640, height: 360 };
const renders = new Map<string, Render>();

const clipsOf = async (projectId: string) => (await readTimeline(projectId))?.comp.clips ?? [];

/** Renders the cut for whoever watches it, one at a time, and leaves the film at an address. */
async function render(projectId: string, { action, sink_url = "" }: Question) {
  const current = renders.get(projectId);
  if (action === "cancel") current?.stop.abort();
  if (action === "start") {
    if (current?.status === "running" && !current.stop.signal.aborted) return { status: "busy" };
    const begun: Render = { status: "running", stop: new AbortController() };
    renders.set(projectId, begun);
    // One that was stopped may still be on its way out.
    begun.ended = Promise.resolve(current?.ended).then(() => deliver(projectId, sink_url, begun));
    return { status: "running" };
  }
  return current ? { status: current.status, error: current.error } : { status: "idle" };
}

async function deliver(projectId: string, address: string, render: Render) {
  const { signal } = render.stop;
  try {
    signal.throwIfAborted();
    const film = await filmOf(projectId, await clipsOf(projectId), signal);
    try {
      const answer = await fetch(address, { method: "PUT", body: film.file, signal });
      if (!answer.ok) throw new Error(`the film was not taken (${answer.status})`);
    } finally {
      await film.remove();
    }
    render.status = "done";
  } catch (error) {
    render.status = "failed";
    render.error = (error as Error).message;
  }
}

/** Pictures of the timeline as they will be in the film, as base64. */
async function inspect(projectId: string, { frames = [0] }: { frames?: number[] }) {
  const canvas = new OffscreenCanvas(PICTURE.width, PICTURE.height);
  const images: string[] = [];
  const inOrder = frames.toSorted((a, b) => a - b);
  const wanted = { canvas, signal: new AbortController().signal };
  await drawCut(projectId, await clipsOf(projectId), inOrder, wanted, async () => {
    const jpeg = await canvas.convertToBlob({ type: "image/jpeg", quality: 0.9 });
    images.push(await base64Of(jpeg));
  });
  return { frames: inOrder, images };
}

async function base64Of(picture: Blob): Promise<string> {
  const reader = new FileReader();
  reader.readAsDataURL(picture);
  await new Promise((resolve) => {
    reader.onload = resolve;
  });
  return String(reader.result).replace(/^.*,/, "");
}

/** The whole timeline as a film. */
const film = async (projectId: string, drawn: (share: number) => void) =>
  filmOf(projectId, await clipsOf(projectId), new AbortController().signal, drawn);

/** Has the studio mix the sound: that of an hour would be too much for a page. */
async function mix(exportId: string, all: Clip[]) {
  const clips = all.filter(isHeard);
  if (clips.length === 0) return;
  for (const clip of clips) if (!contentOf(clip)) await addressOf(clip); // says where it is
  const totalSec = Math.max(...all.map(endOf)) / CANVAS.fps;
  const segs = clips.map((clip) => {
    const [srcStart, srcEnd] = clip.source;
    const timelineStart = clip.startFrame / CANVAS.fps;
    const timelineEnd = timelineStart + (srcEnd - srcStart) / clip.speed;
    return {
      key: contentOf(clip), // pieces of one recording share a decoder
      srcStart,
      srcEnd,
      timelineStart,
      timelineEnd,
      gain: gainOf(clip),
      envelope: { fade: fadeOf(clip, clips, CANVAS.fps) },
    };
  });
  const sources = Object.fromEntries(clips.map((clip) => [contentOf(clip), contentOf(clip)]));
  const plan = { totalSec, segs, sources, clips: [], tones: [] };
  if (await nativeExport.mix(exportId, plan)) return;
  for (const clip of clips) await addressOf(clip); // says which one is missing
  throw new Error("the sound could not be mixed: try again");
}

export const cut = { render, inspect, factsOf, lackOf, film, draw: drawCut, mix };
Object.assign(window, { cut });
