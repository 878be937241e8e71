/*
 * Plays the account's file storage: a request gets an upload address, the upload is kept in the
 * site's files, and later requests open it for reading or register it as a sound. The tool answers
 * read the same files, so a voice can be cloned only after its sample was uploaded and then
 * registered with the role `voice`.
 */
import { createHash, randomUUID } from "node:crypto";
import type { Answer, Routes } from "./routes.ts";
import type { Site } from "./site.ts";

/** A file that somebody sent to their account. */
export type SentFile = {
  id: string;
  bytes: Buffer;
  type: string;
  label?: string;
  role?: string;
};

type Question = {
  action: string;
  key?: string;
  size?: number;
  content_type?: string;
  label?: string;
  role?: string;
};

const CACHE = "private, max-age=60";

/** A signed address: it takes one file, just as its ticket says. */
function placeFor(site: Site, key: string, { size, content_type = "" }: Question): Response {
  const path = `/account-files/${key}`;
  site.routes[`PUT ${path}`] = async (request) => {
    const { headers } = request;
    const said = ["content-type", "cache-control"].map((name) => headers.get(name));
    // A header that is absent joins as an empty string, so an upload without a content type fits a
    // ticket that named none. The cache header must always be there.
    if (said.join("|") !== [content_type, CACHE].join("|")) return fault("not as signed", 403);
    // The length has to be declared up front and equal the ticket's size; a ticket without a size
    // matches no upload.
    if (headers.has("transfer-encoding") || headers.get("content-length") !== String(size)) {
      return fault("a length is needed", 411);
    }
    const bytes = Buffer.from(await request.arrayBuffer());
    // The id comes from the content, so equal bytes under two keys share one id. The key finds the
    // file here, the id finds it in `answerFileTool`.
    const id = createHash("sha256").update(bytes).digest("hex").slice(0, 12);
    site.files.set(key, { id, bytes, type: content_type });
    return new Response(null, { status: 204 });
  };
  const url = site.origin + path;
  return Response.json({ url, key, content_type, cache_control: CACHE });
}

const media: Answer = async (request, site) => {
  if (!/session_token=/.test(request.headers.get("cookie") ?? "")) return fault("signed_out", 401);
  const asked = (await request.json()) as Question;
  const { action, key = "", label = "", role = "" } = asked;
  if (action === "put" || action === "put-audio-asset") return placeFor(site, randomUUID(), asked);
  // The file is looked up before the action is judged, so an unknown action with an unknown key
  // gives 404, not 400.
  const file = site.files.get(key);
  if (!file) return fault("no such file", 404);
  const path = `/account-files/${key}`;
  site.routes[`GET ${path}`] = () => new Response(new Uint8Array(file.bytes));
  const url = site.origin + path;
  if (action === "get") return Response.json({ url });
  if (action !== "register-audio-asset") return fault("unknown action", 400);
  // Changes the stored object itself, which is how the role reaches `answerFileTool`.
  Object.assign(file, { label, role });
  return Response.json({ id: file.id, url });
};

const fault = (error: string, status: number) => Response.json({ error }, { status });

/** The media of the creator's account. */
export const studioMedia: Routes = { "POST /api/studio/media": media };

type Args = { action?: string; audioAssetId?: string; name?: string };

/** What the site says to the tools that have to do with files; null for any other. */
export function answerFileTool(site: Site, name = "", args: Args = {}): object | null {
  if (name === "import_media") return { ok: true, token: "t1", base_url: site.origin };
  if (name !== "manage_voices") return null;
  if (args.action !== "clone") return { ok: true, data: { voices: [] } };
  const sample = [...site.files.values()].find(({ id }) => id === args.audioAssetId);
  // A sample that doesn't exist and one registered for another role get the same error.
  if (sample?.role !== "voice") return { ok: false, error: "unknown_audio_asset" };
  return { ok: true, data: { voiceId: `voice_${sample.id}`, name: args.name } };
}
