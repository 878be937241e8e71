import { ALL_FORMATS, Input, UrlSource } from "mediabunny";
import type { PublicMediaEntry } from "../src/core/answers/media.ts";
import { filmOf, soundOf } from "./cut-film.ts";
import { drawCut } from "./cut-picture.ts";
import { mediaAddress } from "./media-address.ts";
import { type Asset, CANVAS, endOf, readTimeline } from "./timeline.ts";

const { nativeExport } = window.tavrenDesktop;

type Question = { action?: "start" | "status" | "cancel"; sink_url?: string };
type Render = { status: string; error?: string; stop: AbortController };

const PICTURE = { width: 640, height: 360 };
const renders = new Map<string, Render>();

const clipsOf = async (projectId: string) => (await readTimeline(projectId))?.comp.clips ?? [];

/** Renders the cut for whoever watches it, one at a time, and leaves the film at an address. */
async function render(projectId: string, { action, sink_url = "" }: Question) {
  const current = renders.get(projectId);
  if (action === "cancel") current?.stop.abort();
  if (action === "start") {
    if (current?.status === "running") return { status: "busy" };
    const begun: Render = { status: "running", stop: new AbortController() };
    renders.set(projectId, begun);
    void deliver(projectId, sink_url, begun);
    return { status: "running" };
  }
  return current ? { status: current.status, error: current.error } : { status: "idle" };
}

async function deliver(projectId: string, address: string, render: Render) {
  const { signal } = render.stop;
  try {
    const film = await filmOf(projectId, await clipsOf(projectId), signal);
    const answer = await fetch(address, { method: "PUT", body: film, signal });
    if (!answer.ok) throw new Error(`the film was not taken (${answer.status})`);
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
  await drawCut(projectId, await clipsOf(projectId), inOrder, canvas, async () => {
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

/** What agents cut by: how long a medium is, how large, and whether it has sound. */
async function factsOf(medium: PublicMediaEntry): Promise<Partial<Asset>> {
  const source = new UrlSource(mediaAddress(medium));
  const input = new Input({ source, formats: ALL_FORMATS });
  try {
    const picture = await input.getPrimaryVideoTrack();
    return {
      durationSec: await input.computeDuration(),
      hasAudio: (await input.getPrimaryAudioTrack()) !== null,
      ...(picture && {
        width: await picture.getDisplayWidth(),
        height: await picture.getDisplayHeight(),
      }),
    };
  } catch {
    return {}; // a photo, or a kind that the page can't read
  } finally {
    input.dispose();
  }
}

/** The whole timeline as a film. */
const film = async (projectId: string, drawn: (share: number) => void) =>
  filmOf(projectId, await clipsOf(projectId), new AbortController().signal, drawn);

/** Sends the whole timeline to an export: first its sound, then frame by frame. */
async function send(
  projectId: string,
  exportId: string,
  size: { width: number; height: number },
  drawn: (share: number) => void,
) {
  const clips = await clipsOf(projectId);
  const length = Math.max(...clips.map(endOf));
  const sound = await soundOf(clips, length / CANVAS.fps);
  for (let at = 0; sound && at < sound.length; at += sound.sampleRate) {
    const second = new Float32Array(2 * Math.min(sound.sampleRate, sound.length - at));
    const [left, right] = [sound.getChannelData(0), sound.getChannelData(1)];
    for (let i = 0; i < second.length; i++) second[i] = (i % 2 ? right : left)[at + (i >> 1)] ?? 0;
    await nativeExport.audio(exportId, new Uint8Array(second.buffer), sound.sampleRate, 2);
  }
  const canvas = new OffscreenCanvas(size.width, size.height);
  const brush = canvas.getContext("2d", {
    willReadFrequently: true,
  }) as OffscreenCanvasRenderingContext2D;
  const frames = Array.from({ length }, (_, frame) => frame);
  await drawCut(projectId, clips, frames, canvas, async (frame) => {
    const { data } = brush.getImageData(0, 0, size.width, size.height);
    await nativeExport.frame(exportId, new Uint8Array(data.buffer));
    drawn((frame + 1) / length);
  });
}

export const cut = { render, inspect, factsOf, film, send };
Object.assign(window, { cut });
