/*
 * Authorizes upload sources and then gives the files to a page element. It first tries to set them
 * directly, on a file input or on the only one inside the element. If there is none and the mode
 * allows it, it clicks the element and answers the file chooser that the page opens. Both ways get
 * the same authorized paths, and nothing reaches the page before authorization has passed.
 */
import type { CdpSession } from "../cdp/cdp-session.ts";
import { type ActionableNode, releaseObject, resolveActionableNode } from "./actionability.ts";
import type { AriaSnapshotEngine } from "./aria-snapshot.ts";
import type { ElementTarget } from "./element-target.ts";
import type { TrustedInputDriver } from "./input-driver.ts";
import {
  authorizeSources,
  type UploadContext,
  type UploadDeps,
  type UploadSource,
} from "./upload-sources.ts";

export type UploadOptions = {
  timeoutMs?: number;
  signal?: AbortSignal | undefined;
  /** "direct-only" never opens the page's file chooser. */
  mode?: "direct-only" | "auto";
  /** Hears which files the page is given. */
  given?: (paths: string[]) => Promise<void>;
};
export type Uploaded = { resolvedCount: number; labels: string[]; totalBytes: number };

/** The one way by which files of this computer get into a page. */
export type FileUploadGuard = {
  setFiles(
    target: ElementTarget,
    sources: UploadSource[],
    context: UploadContext,
    options?: UploadOptions,
  ): Promise<Uploaded>;
};

const UPLOAD_MS = 10_000;
const INTERCEPT_MS = 5000;
const RESTORE_MS = 3000;
/**
 * Two or more inputs give null just as none does, so the choice is never a guess.
 */
const ONLY_INPUT = `function () {
  const inputs = this.querySelectorAll('input[type="file" i]');
  return inputs.length === 1 ? inputs[0] : null;
}`;

type How = { timeoutMs: number; signal: AbortSignal | undefined };

export function createFileUploadGuard(
  cdp: CdpSession,
  aria: AriaSnapshotEngine,
  input: TrustedInputDriver,
  deps: UploadDeps = {},
): FileUploadGuard {
  /** Puts files into the file input that an element is, or the only one inside it. */
  async function fillInput(node: ActionableNode, files: string[], how: How): Promise<boolean> {
    const { sessionId, objectId, backendNodeId } = node;
    // Node and object ids hold only within their own session, so the commands go to the element's.
    const asked = { ...how, sessionId };
    if (node.tagName === "input" && node.inputType === "file") {
      const element = backendNodeId === undefined ? { objectId } : { backendNodeId };
      await cdp.send("DOM.setFileInputFiles", { files, ...element }, asked);
      return true;
    }
    const question = { objectId, functionDeclaration: ONLY_INPUT };
    // A question that fails counts as "no input found", which leaves the chooser as the next way.
    const answer = await cdp.send("Runtime.callFunctionOn", question, asked).catch(() => undefined);
    const inner = answer?.result?.objectId;
    if (!inner) return false;
    try {
      await cdp.send("DOM.setFileInputFiles", { files, objectId: inner }, asked);
      return true;
    } finally {
      // The inner input is a remote object of its own; it is released even when setting the files
      // fails.
      await releaseObject(cdp, { objectId: inner, sessionId });
    }
  }

  /** Clicks an element that opens the page's file chooser, and answers that. */
  async function answerChooser(
    target: ElementTarget,
    files: string[],
    { frameSession, ...how }: How & { frameSession: string | undefined },
  ) {
    // A frame of another site tells only its own session.
    const sessions = new Set([undefined, frameSession]);
    // For an element without a session of its own the set holds just undefined, so one command is
    // sent; otherwise two.
    const intercept = (enabled: boolean, timeoutMs: number, signal?: AbortSignal) =>
      Promise.all(
        Array.from(sessions, (sessionId) => {
          const options = { sessionId, timeoutMs, signal };
          return cdp.send("Page.setInterceptFileChooserDialog", { enabled }, options);
        }),
      );
    try {
      // Must be on before the click, or the browser would show its own dialog. It stands inside
      // the try so that a half successful start is undone too.
      await intercept(true, INTERCEPT_MS, how.signal);
      let asking: string | undefined;
      // The wait begins before the click, as the chooser may open before the click has returned.
      const opened = cdp.waitForEvent(
        "Page.fileChooserOpened",
        ({ backendNodeId }, sessionId) => {
          // Remembers who reported the chooser, because the node id that came with it is valid in
          // that session.
          asking = sessionId;
          return typeof backendNodeId === "number";
        },
        how,
      );
      opened.catch(() => {}); // a failed click says more
      await input.click(target, how);
      const { backendNodeId } = await opened;
      const element = backendNodeId === undefined ? {} : { backendNodeId };
      await cdp.send("DOM.setFileInputFiles", { files, ...element }, { ...how, sessionId: asking });
    } finally {
      // No signal is passed, so interception is also turned off after an abort. A failure here
      // doesn't replace the real error.
      await intercept(false, RESTORE_MS).catch(() => {});
    }
  }

  return {
    async setFiles(target, sources, context, { timeoutMs = UPLOAD_MS, signal, mode, given } = {}) {
      const uploads = await authorizeSources(sources, context, deps);
      const files = uploads.map(({ path }) => path);
      // Awaited, so a listener that rejects stops the upload before the page is touched.
      await given?.(files);
      // Each step gets the full limit, so several steps together may take longer than timeoutMs.
      const how = { timeoutMs, signal };
      // Pages often hide their file input behind a styled button, so it need not be visible or
      // clickable here.
      const anyhow = { requireVisible: false, requireEnabled: false, requireHitTest: false };
      const node = await resolveActionableNode(cdp, aria, target, { ...anyhow, ...how });
      const isFilled = await fillInput(node, files, how).finally(() => node.release());
      // A mode left out behaves like "auto".
      if (!isFilled && mode === "direct-only") {
        const refused = 'target element is not an <input type="file"> and mode is direct-only';
        throw new Error(`not_file_input: ${refused}`);
      }
      if (!isFilled) await answerChooser(target, files, { ...how, frameSession: node.sessionId });
      return {
        resolvedCount: uploads.length,
        labels: uploads.map(({ label }) => label),
        totalBytes: uploads.reduce((sum, { size }) => sum + size, 0),
      };
    },
  };
}
