import { filmOf } from "./cut-film.ts";
import { drawCut } from "./cut-picture.ts";
import { readTimeline } from "./timeline.ts";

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
    void send(projectId, sink_url, begun);
    return { status: "running" };
  }
  return current ? { status: current.status, error: current.error } : { status: "idle" };
}

async function send(projectId: string, address: string, render: Render) {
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

export const cut = { render, inspect };
Object.assign(window, { cut });
