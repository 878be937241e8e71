import { readFile } from "node:fs/promises";
import type { Site } from "./site.ts";

export type Answer = (request: Request, site: Site) => Response | Promise<Response>;

/** By method and path. */
export type Routes = Record<string, Answer>;

const FONT = "/usr/share/fonts/truetype/liberation/LiberationSans-Regular.ttf";

const policy: Routes = {
  "GET /api/desktop/policy": (_request, { policy, requiredVersion, origin }) => {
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
  "GET /auth/signed-in": () => page("Signed in"),
  "GET /auth/elsewhere": (_request, { elsewhere }) => redirect(`${elsewhere}/sign-in?ticket=1`),

  "GET /api/me": ({ headers }) => {
    const user = /(?:^|; )session_token=(\w+)/.exec(headers.get("cookie") ?? "")?.[1];
    return user
      ? Response.json({ user_id: user, auth_method: "email", plan: "free" })
      : Response.json({ error: "signed_out" }, { status: 401 });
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
  ...fonts,
  "GET /api/echo": echo,
  "POST /api/echo": echo,
};

export function page(text: string): Response {
  const html = `<!doctype html><title>${text}</title><link rel="icon" href="data:,"><p>${text}</p>`;
  return new Response(html, { headers: { "content-type": "text/html; charset=utf-8" } });
}

export function redirect(location: string, headers: Record<string, string> = {}): Response {
  return new Response(null, { status: 302, headers: { location, ...headers } });
}

async function font(): Promise<Response> {
  return new Response(await readFile(FONT), { headers: { "content-type": "font/ttf" } });
}

/** Says what has arrived. */
async function echo(request: Request): Promise<Response> {
  const { method, url, headers } = request;
  const body = await request.text();
  return Response.json({ method, url, headers: Object.fromEntries(headers), body });
}
