import type { UpdateRequired } from "../core/handle.ts";
import { scoped } from "../core/log.ts";
import { DESKTOP_APP_SCHEME, DESKTOP_UI_HOST } from "../core/schemes.ts";
import { defaultSession } from "../platform/browser/session.ts";
import type { SchemeHandler, SchemeRequest } from "../platform/schemes.ts";
import { forward, plainAnswer, type Site } from "./site-forward.ts";
import { fromDisk, fromSource, type UiTarget, uiTarget } from "./ui-files.ts";
import { updateRequiredResponse } from "./update-rule.ts";
import { UPDATE_PAGE_CSP, updateScreen } from "./update-screen.ts";

const DEFAULT_ASSET_PROXY_TIMEOUT_MS = 15_000;
const UI_SHELL = "index.html";

type UiOptions = Site & {
  /** The folder of the editor to serve now. */
  uiDir(): string;
  /** The general content type of a file's name. */
  mimeFor(name: string): string;
  /** In development a script may lie there as its source. */
  fromSources: boolean;
  assetTimeoutMs?: number;
};

/** Serves the app scheme: the editor on its own host, and on any other what `files` has. */
export function installAppProtocol({ files, ...options }: UiOptions & { files: SchemeHandler }) {
  const ui = uiHandler(options);
  defaultSession.schemes.handle(DESKTOP_APP_SCHEME, (request) =>
    new URL(request.url).host === DESKTOP_UI_HOST ? ui(request) : files(request),
  );
  const { uiOrigin, siteOrigin, uiDir } = options;
  scoped("ui").info(`${uiOrigin} serves ${uiDir()}; ${siteOrigin} answers its /api and /auth`);
}

/** The UI origin: the editor's files, its one page for every page address, and parts of the site. */
export function uiHandler(options: UiOptions): SchemeHandler {
  const { uiDir, mimeFor, fromSources, rule, siteOrigin } = options;
  const { assetTimeoutMs: timeoutMs = DEFAULT_ASSET_PROXY_TIMEOUT_MS } = options;

  return async (request) => {
    const { method, url } = request;
    const root = uiDir();
    const target = uiTarget(root, new URL(url).pathname);
    const required = rule.mustUpdate();
    if (required) return whileLocked(request, target, required, siteOrigin);

    const { kind } = target;
    if (kind === "site") {
      return isUisOwn(request) ? forward(request, options) : plainAnswer(403, "forbidden");
    }
    if (kind === "missing") return plainAnswer(404, "not found");
    if (method !== "GET" && method !== "HEAD") return plainAnswer(405, "method not allowed");

    if (kind === "file") {
      const file =
        (await fromDisk(request, target, mimeFor)) ?? (fromSources && (await fromSource(target)));
      if (file) return file;
      if (target.isImmutable) return plainAnswer(404, "not found");
      if (!wantsPage(request)) {
        if (!isUisOwn(request)) return plainAnswer(403, "forbidden");
        return forward(request, options, { timeoutMs });
      }
    }
    const page = await fromDisk(request, { root, name: UI_SHELL }, mimeFor);
    return page ?? plainAnswer(503, "unavailable");
  };
}

/** Nothing of the editor runs in a version that must be updated. */
function whileLocked(
  request: SchemeRequest,
  { kind }: UiTarget,
  required: UpdateRequired,
  siteOrigin: string,
): Response {
  const { method } = request;
  if (kind === "site") return updateRequiredResponse(required);
  const isPage = kind === "shell" || wantsPage(request);
  if (!isPage || (method !== "GET" && method !== "HEAD")) return plainAnswer(404, "not found");
  return new Response(method === "HEAD" ? null : updateScreen(required, siteOrigin), {
    headers: {
      "content-type": "text/html; charset=utf-8",
      "cache-control": "no-store",
      "content-security-policy": UPDATE_PAGE_CSP,
      "x-content-type-options": "nosniff",
    },
  });
}

function wantsPage({ headers }: SchemeRequest): boolean {
  return headers.get("accept")?.includes("text/html") ?? false;
}

/**
 * Whether a page of the UI origin asks. The browser says so, and no page can say it in its place. A
 * page that the application itself opens in a window has nobody who asks.
 */
function isUisOwn({ headers }: SchemeRequest): boolean {
  const from = headers.get("sec-fetch-site");
  return (
    from === "same-origin" || (from === "none" && headers.get("sec-fetch-dest") === "document")
  );
}
