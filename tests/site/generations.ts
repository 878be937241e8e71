/*
 * Plays the tools that list models and make media, though nothing is really made: a job has
 * succeeded by the time its id is returned. A call that is accepted leaves three traces on the
 * site: the record of what was asked, a route that serves the picture, and the job under its id.
 */
import type { Routes } from "./routes.ts";
import type { Site } from "./site.ts";

type Args = { modelId?: string; idempotencyKey?: string; [more: string]: unknown };

const IMAGES = [
  { id: "seedream", name: "Seedream", kind: "image", default: true, sizes: ["1:1", "9:16"] },
  { id: "gpt-image-2", name: "GPT Image 2", kind: "image", transparentBackground: true },
];
const VIDEOS = [
  { id: "seedance", name: "Seedance", kind: "video", default: true },
  { id: "happywan", name: "Happywan", kind: "video", edit: { sourceSec: [2, 45] } },
];
const SPEECH = [
  { id: "speech-2.8-hd", name: "Speech 2.8 HD", kind: "audio", default: true },
  { id: "speech-2.6-hd", name: "Speech 2.6 HD", kind: "audio" },
];

const PICTURE =
  '<svg xmlns="http://www.w3.org/2000/svg" width="90" height="160"><circle r="60" fill="teal"/></svg>';

const modelsOf = (kind: unknown) => {
  if (kind === "all") return [...IMAGES, ...VIDEOS, ...SPEECH];
  if (kind === "audio") return SPEECH;
  // Without a kind, as with an unknown one, images and videos come but no speech.
  return [...(kind === "video" ? [] : IMAGES), ...(kind === "image" ? [] : VIDEOS)];
};

/** A price for the seconds of a film, which only the studio can tell. */
export function priceOf(name = "", args: Args = {}) {
  if (name === "generate_image") return { credits: 4 };
  // Eight seconds cost 80 credits, and a call that tells no seconds costs 10.
  return name === "generate_video" ? { credits: 10 * Number(args.sourceVideoSeconds ?? 1) } : null;
}

/** What the site says to the tools that make media; null for any other. */
export function answerGeneration(site: Site, name = "", args: Args = {}): object | null {
  if (name === "list_models") return { ok: true, data: { models: modelsOf(args.kind) } };
  if (name !== "generate_image" && name !== "generate_video") return null;
  // The seconds serve only to ask for a price, so a call that still has them is refused here, and
  // `fix` names the argument.
  const unknown = Object.keys(args).find((key) => /Seconds$/.test(key)) ?? unreachable(args);
  if (unknown) return { ok: false, error: "bad_request", fix: unknown };
  const { idempotencyKey } = args;
  const known = site.generations.find((one) => one.args.idempotencyKey === idempotencyKey);
  // A repeated key gets the first job's id and starts nothing. The key itself has to be checked
  // too, as two calls without one would count as equal.
  if (known && idempotencyKey) return { ok: true, data: { id: known.id } };
  const id = `job_${site.generations.length + 1}`;
  site.generations.push({ id, name, args });
  const path = `/made/${id}`;
  site.routes[`GET ${path}`] = () =>
    new Response(PICTURE, { headers: { "content-type": "image/svg+xml" } });
  // An edited video comes back as its own source; anything else leads to the picture.
  const url = args.video ? Object(args.video).url : site.origin + path;
  const kind = name === "generate_image" ? "image" : "video";
  const asset = { id: `made_${id}`, kind, label: `${args.prompt}`, url };
  site.jobs.set(id, { id, status: "succeeded", assetIds: [asset.id], assets: [asset] });
  return { ok: true, data: { id } };
}

/** The maker takes what it can fetch, and nothing that only the studio's computer has. */
function unreachable({ referenceImages, video }: Args): string | undefined {
  // One reference or a list of them both work. A video without an address turns into the word
  // "undefined", which is refused like a local path.
  const given = [referenceImages ?? [], video ? Object(video).url : []].flat().map(String);
  return given.find((one) => !/^https?:/.test(one));
}

export const generations: Routes = {
  "GET /api/models": ({ url }) =>
    Response.json({ models: modelsOf(new URL(url).searchParams.get("kind")) }),
};
