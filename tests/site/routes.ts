/*
 * Holds the site's answers in one table, keyed by method and path, which each site copies so that
 * a test can change its own. Handlers get the request and the site, and take from it what changes
 * during a test, such as the policy or the jobs. Signing in sets a cookie, and `userOf` reads it
 * back wherever an account is needed.
 */
import { readFile } from "node:fs/promises";
import { answerGeneration, generations, priceOf } from "./generations.ts";
import type { Site } from "./site.ts";
import { answerFileTool, studioMedia } from "./studio-media.ts";

export type Answer = (request: Request, site: Site) => Response | Promise<Response>;

/** By method and path. */
export type Routes = Record<string, Answer>;

const FONT = "/usr/share/fonts/truetype/liberation/LiberationSans-Regular.ttf";

const policy: Routes = {
  "GET /api/desktop/policy": (_request, { policy, requiredVersion, origin }) => {
    // Once a version is required, every request gets the refusal, whatever version it names.
    if (requiredVersion === null) return Response.json(policy);
    const download = `${origin}/download`;
    const refusal = { error: "app_update_required", min: requiredVersion, latest: null, download };
    return Response.json(refusal, { status: 426 });
  },
};

/** Who has signed in is known by a cookie. */
const account: Routes = {
  "GET /auth/sign-in": () => {
    const cookie = "session_token=ada; Path=/; HttpOnly; SameSite=Lax";
    return redirect("/auth/signed-in", { "set-cookie": cookie });
  },
  "GET /auth/renew": () => {
    // With an age of one day this cookie outlives the browser's session, unlike the one from
    // signing in.
    const cookie = "session_token=ada; Path=/; HttpOnly; SameSite=Lax; Max-Age=86400";
    return redirect("/auth/signed-in", { "set-cookie": cookie });
  },
  "GET /auth/signed-in": () => page("Signed in"),
  "GET /auth/elsewhere": (_request, { elsewhere }) => redirect(`${elsewhere}/sign-in?ticket=1`),

  "GET /api/me": ({ headers }) => {
    const user = userOf(headers);
    return user
      ? Response.json({ user_id: user, auth_method: "email", plan: "free" })
      : Response.json({ error: "signed_out" }, { status: 401 });
  },
};

type RpcRequest = {
  id?: number | string;
  method: string;
  params?: { protocolVersion?: string; name?: string; arguments?: Record<string, unknown> };
};

/** The studio tools that the site answers, and the key with which agents work for an account. */
const agents: Routes = {
  "POST /api/studio/mcp": async (request, site) => {
    const { id, method, params } = (await request.json()) as RpcRequest;
    // In JSON-RPC a message without an id is a notification, which gets no result.
    if (id === undefined) return new Response(null, { status: 202 });
    const { name, arguments: args } = params ?? {};
    // The file tools are asked first, and their null passes the call on. If both give null, the
    // text only says which tool ran.
    const receipt =
      method === "tools/call"
        ? (answerFileTool(site, name, args) ?? answerGeneration(site, name, args))
        : null;
    const text = receipt ? JSON.stringify(receipt) : `the site ran ${name}`;
    // A receipt without `ok` isn't an error; only an explicit false is.
    const isError = receipt !== null && "ok" in receipt && receipt.ok === false;
    // All results are built for every request and one is picked, so each must bear missing params.
    // An unknown method gets an empty result.
    const results: Record<string, object> = {
      initialize: {
        protocolVersion: params?.protocolVersion,
        capabilities: { tools: {} },
        serverInfo: { name: "studio", version: "1" },
        instructions: "Cut on the beat.",
      },
      "tools/list": { tools: [{ name: "list_models", inputSchema: { type: "object" } }] },
      "tools/call": { content: [{ type: "text", text }], ...(isError && { isError }) },
      "tavren/quote": { quote: priceOf(name, args) },
    };
    const answer = { jsonrpc: "2.0", id, result: results[method] ?? {} };
    if (method !== "tools/call") return Response.json(answer);
    // JSON has no raw line breaks here, so one data line holds it all, and the empty line ends the
    // event.
    const stream = `event: message\r\ndata: ${JSON.stringify(answer)}\r\n\r\n`;
    return new Response(stream, { headers: { "content-type": "text/event-stream" } });
  },
  "POST /api/studio/agent-jobs": async (request, { jobs }) => {
    const { ids, waitSec } = (await request.json()) as { ids: string[]; waitSec: number };
    // Takes 1 to 20 ids, and only a request that doesn't ask the site to wait.
    if (ids.length === 0 || ids.length > 20 || waitSec !== 0) {
      return Response.json({ ok: false, error: "bad_request" }, { status: 400 });
    }
    // Unknown ids keep their place in the list, so there are as many answers as ids.
    const found = ids.map((id) => jobs.get(id) ?? { id, status: "not_found" });
    return Response.json({ ok: true, data: { jobs: found } });
  },
  "POST /api/desktop/agent-token": ({ headers }) => {
    const user = userOf(headers);
    if (!user) return Response.json({ error: "signed_out" }, { status: 401 });
    const expiresAt = Math.floor(Date.now() / 1000) + 7 * 24 * 3600;
    // Base64url has no dots, so the token always splits into five parts; "ada" becomes "YWRh".
    const [name, session] = [user, "s1"].map((part) => Buffer.from(part).toString("base64url"));
    return Response.json({ token: `v1.${name}.${expiresAt}.${session}.signature`, expiresAt });
  },
};

/** The font library, and what the style sheet service and its file host have. */
const fonts: Routes = {
  "GET /fonts/liberation/sans.ttf": font,
  "GET /s/liberation/sans.ttf": font,
  "GET /css2": () => {
    const source = "https://fonts.gstatic.com/s/liberation/sans.ttf";
    const sheet = `@font-face { font-family: Sans; src: url(${source}) format("truetype"); }`;
    return new Response(sheet, { headers: { "content-type": "text/css; charset=utf-8" } });
  },
};

export const routes: Routes = {
  ...policy,
  ...account,
  ...agents,
  ...fonts,
  ...studioMedia,
  ...generations,
  "GET /api/echo": echo,
  "POST /api/echo": echo,
};

export function userOf(headers: Headers): string | undefined {
  // The name must stand at the start or behind "; ", so a cookie whose name merely ends in
  // "session_token" doesn't count.
  return /(?:^|; )session_token=(\w+)/.exec(headers.get("cookie") ?? "")?.[1];
}

export function page(text: string): Response {
  // The empty icon keeps a browser from asking for one, which would turn up among the site's
  // requests.
  const html = `<!doctype html><title>${text}</title><link rel="icon" href="data:,"><p>${text}</p>`;
  return new Response(html, { headers: { "content-type": "text/html; charset=utf-8" } });
}

export function redirect(location: string, headers: Record<string, string> = {}): Response {
  return new Response(null, { status: 302, headers: { location, ...headers } });
}

async function font({ headers }: Request): Promise<Response> {
  // Fails a studio that sends the creator's session along with a request for a font.
  if (headers.has("cookie")) return new Response("a font needs no name", { status: 400 });
  // Read anew each time; where the system lacks this font, the site logs the failure and drops the
  // connection.
  return new Response(await readFile(FONT), { headers: { "content-type": "font/ttf" } });
}

/** Says what has arrived. */
async function echo(request: Request): Promise<Response> {
  const { method, url, headers } = request;
  const body = await request.text();
  return Response.json({ method, url, headers: Object.fromEntries(headers), body });
}
