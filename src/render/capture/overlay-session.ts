/*
 * Prepares the browser session that overlay pages load in and decides which addresses they may ask
 * for. Requests are first judged by `isOverlaySessionUrlAllowed`; those under the two schemes are
 * then answered by the handlers here. The work scheme's handler puts in the animation library at
 * one path and passes the rest to the default session.
 */
import { DESKTOP_APP_SCHEME, DESKTOP_FILES_HOST, WORK_SCHEME } from "../../core/schemes.ts";
import { type NamedSession, namedSession } from "../../platform/browser/named-session.ts";
import { askDefaultSession } from "../work-folders/work-scheme.ts";

/** Where an overlay's document finds what moves its parts. */
export const ANIMATION_LIBRARY = "animation.js";

export type LoadAnimationLibrary = () => Promise<Uint8Array<ArrayBuffer> | null>;

export function isOverlaySessionUrlAllowed(address: string): boolean {
  const url = URL.parse(address);
  if (!url) return false;
  if (["data:", "blob:", `${WORK_SCHEME}:`].includes(url.protocol)) return true;
  // For the application's scheme the host has to match as well. An address that can't be parsed
  // has been refused above.
  return url.protocol === `${DESKTOP_APP_SCHEME}:` && url.host === DESKTOP_FILES_HOST;
}

/** What overlays reach: their own folder, the animation library and the application's files. */
export function overlaySession(loadLibrary: LoadAnimationLibrary): NamedSession {
  const session = namedSession("tavren-overlay-render");
  session.mayRequest = isOverlaySessionUrlAllowed;
  session.addressesOf = async () => [];
  session.schemes.handle(WORK_SCHEME, async (request) => {
    // Only the path counts, so the library is found under whatever token the document's folder
    // has.
    const isLibrary = new URL(request.url).pathname === `/vendor/${ANIMATION_LIBRARY}`;
    const library = isLibrary && (await loadLibrary().catch(() => null));
    // A library that is null or fails to load isn't an error here: the request goes on as for an
    // ordinary file.
    if (!library) return askDefaultSession(request);
    const headers = {
      "content-type": "text/javascript; charset=utf-8",
      "cache-control": "public, max-age=3600",
    };
    return new Response(library, { headers });
  });
  session.schemes.handle(DESKTOP_APP_SCHEME, (request) =>
    new URL(request.url).host === DESKTOP_FILES_HOST
      ? askDefaultSession(request)
      : new Response("forbidden", { status: 403, headers: { "content-type": "text/plain" } }),
  );
  return session;
}
