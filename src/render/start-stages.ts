/*
 * Connects the editor's IPC channels to the objects that draw overlays, serve code stages and
 * capture code stages. All three are created once per start and share the same work folders, and
 * the capture renderer also uses the code stage host to resolve its addresses. Handlers add the
 * caller's owner id to each request, and that id is what the returned release() later uses to free
 * everything held for a page. Closing at shutdown is registered before the first handler.
 */
import { readFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { handle } from "../core/handle.ts";
import { IPC } from "../core/ipc-table.ts";
import { scoped } from "../core/log.ts";
import { whilePageAsks } from "../core/page-asks.ts";
import { shellLanguage } from "../core/settings.ts";
import { onShutdown } from "../core/shutdown.ts";
import { because, messageOf } from "../platform/because.ts";
import { send } from "../platform/browser/ipc.ts";
import { closeNamedSessions } from "../platform/browser/named-session.ts";
import type { Page } from "../platform/browser/pages.ts";
import { folder } from "../platform/identity.ts";
import { OverlayRenderer } from "./capture/overlay-renderer.ts";
import { ANIMATION_LIBRARY, type LoadAnimationLibrary } from "./capture/overlay-session.ts";
import { CodeStageHost } from "./stage/code-stage-host.ts";
import { CAPTURE_CLOSED, CodeStageRenderer } from "./stage/code-stage-renderer.ts";
import type { WorkFolders } from "./work-folders/work-folders.ts";

type Needs = {
  workFolders: WorkFolders;
  /** The folder in which a project's agents work, and then those of other accounts. */
  workspacesOf(projectId: string): Promise<string[]>;
  /** The folder of the editor that is served now. */
  uiDir(): string;
};

/** Lets the editor play and draw web pages: its own overlays, and the code stages of agents. */
export function startStages({ workFolders, workspacesOf, uiDir }: Needs) {
  // The function itself is passed on, not its result, so the folder is asked for when the library
  // is first loaded.
  const loadAnimationLibrary = defaultLoadAnimationLibrary(uiDir);
  const overlays = new OverlayRenderer({ workFolders, loadAnimationLibrary });
  const codeStageHost = new CodeStageHost<Page>({
    workFolders,
    workspacesOf,
    push: (page, change) => send(page, IPC.codeStageChanged, change),
    log: (line) => scoped("code-stage").warn(line),
  });
  const codeStageRenderer = new CodeStageRenderer({ host: codeStageHost, workFolders });
  onShutdown("code stage host", () => codeStageHost.closeAll());
  onShutdown("overlay renderer", () => overlays.closeAll());
  onShutdown("code stage renderer", () => codeStageRenderer.closeAll());
  onShutdown("sessions of drawn pages", closeNamedSessions);

  handle(IPC.overlayCaptureOpen, ({ ownerId }, spec) => overlays.open(ownerId, spec));
  handle(IPC.overlayCaptureFrame, ({ ownerId }, { sessionId, t, blockIds }) =>
    overlays.captureFrame(ownerId, sessionId, t, blockIds),
  );
  handle(IPC.overlayCaptureClose, ({ ownerId }, { sessionId }) =>
    overlays.close(ownerId, sessionId),
  );
  handle(IPC.codeStageResolve, ({ ownerId }, { projectId, entry, query }) =>
    codeStageHost.resolveUrl(ownerId, projectId, entry, query),
  );
  handle(IPC.codeStageWatch, ({ ownerId, sender }, { projectId }) =>
    codeStageHost.watch(ownerId, projectId, sender),
  );
  handle(IPC.codeStageUnwatch, ({ ownerId }, { projectId }) =>
    codeStageHost.unwatch(ownerId, projectId),
  );
  // The ticket ties the opening to the page's request and is kept out of the spec. The signal from
  // whilePageAsks reaches the renderer as its "givenUp", and a null result is turned into an error
  // so that the page never receives null as a session id.
  handle(IPC.codeStageCaptureOpen, async ({ ownerId, sender }, { ticket, ...spec }) => {
    const open = (signal: AbortSignal) => codeStageRenderer.open(ownerId, spec, signal);
    const sessionId = await whilePageAsks(sender, ticket, open);
    if (sessionId === null) throw new Error(CAPTURE_CLOSED);
    return sessionId;
  });
  handle(IPC.codeStageCaptureFrame, ({ ownerId }, { sessionId, t }) =>
    codeStageRenderer.frame(ownerId, sessionId, t).catch((error) => {
      // For advice in other languages: what the page's own script throws doesn't say where it comes from.
      const isKnown = shellLanguage() === "en" || messageOf(error).includes("code stage");
      // With a shell language other than English, "code stage frame draw timed out" passes
      // unchanged, while a bare "x is not defined" is wrapped with the frame's time. In English
      // both pass as they are.
      throw isKnown ? error : because(`code stage frame error at t=${t}`, error);
    }),
  );
  handle(IPC.codeStageCaptureClose, ({ ownerId }, { sessionId }) =>
    codeStageRenderer.close(ownerId, sessionId),
  );

  return {
    /** Frees all that is held for a page. */
    release(ownerId: number) {
      // The renderers' closings are started but not awaited, so release() returns before they have
      // finished.
      void overlays.closeAllFor(ownerId);
      codeStageHost.release(ownerId);
      void codeStageRenderer.release(ownerId);
    },
  };
}

/** Reads the library when first asked, once. */
function defaultLoadAnimationLibrary(uiDir: () => string): LoadAnimationLibrary {
  const load: LoadAnimationLibrary = async () => {
    const application = folder("application");
    const places = [dirname(application), application, process.cwd()];
    // The first readable file wins, and the served editor's folder is tried first. With the
    // application in /opt/app/main, the next places are /opt/app/public/vendor,
    // /opt/app/main/public/vendor and then the same under the working directory. A failed read
    // only moves the search on.
    for (const vendor of [uiDir(), ...places.map((place) => join(place, "public"))]) {
      const file = await readFile(join(vendor, "vendor", ANIMATION_LIBRARY)).catch(() => null);
      if (file) return file;
    }
    const missing = "the local animation library was not found for offscreen overlay capture";
    scoped("overlay-render").warn(missing);
    // A missing library is a null result and a warning, not a rejection, so the caller has to
    // handle null.
    return null;
  };
  let loaded: ReturnType<LoadAnimationLibrary> | undefined;
  return () => {
    // Keeps the promise rather than the file, so calls that come during the first read share it. A
    // null result is kept as well: a library added later isn't looked for again by this loader.
    loaded ??= load();
    return loaded;
  };
}
