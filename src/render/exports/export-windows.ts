/*
 * Opens a hidden window that loads the studio page of a project with an export token, and gives
 * back a handle to close it. A crash, a failed load, leaving the project and destruction all meet
 * in one flag, so the caller hears of an end at most once. Closing through the handle sets that
 * flag first and therefore stays silent.
 */
import { trustPageContents } from "../../core/handle.ts";
import { scoped } from "../../core/log.ts";
import { UI_ORIGIN } from "../../core/origins.ts";
import { onProjectLeft } from "../../core/page-guards.ts";
import { releaseAllFor } from "../../core/sleep-blockers.ts";
import type { LoadError } from "../../platform/browser/page-navigation.ts";
import type { Bridge } from "../../platform/browser/pages.ts";
import { Window } from "../../platform/browser/windows.ts";

const log = scoped("export-parts");

export type PartWindow = { ownerId: number; close(): void };

export type PartWindowRequest = {
  projectId: string;
  locale: string;
  /** By which its page asks for what to draw. */
  token: string;
  /** Told once, when the window ends without having been closed here. */
  onEnd(reason: string): void;
};

/** Opens hidden windows in which the editor's own page draws a part of a film. */
export function exportPartWindows(needs: {
  bridge: () => Bridge;
  /** Frees all that is held for a page. */
  releaseOwned(ownerId: number): void;
}) {
  return async ({ projectId, locale, token, onEnd }: PartWindowRequest): Promise<PartWindow> => {
    const window = new Window({ hidden: true, width: 1280, height: 800, bridge: needs.bridge() });
    const { page } = window;
    trustPageContents(page);
    await page.ready;

    let hasEnded = false;
    const end = (reason: string) => {
      if (!hasEnded) onEnd(reason);
      hasEnded = true;
    };
    const destroy = () => {
      window.destroy().catch((error) => log.warn(`an export window stays: ${error.message}`));
    };
    const giveUp = (reason: string) => {
      // The reason is told before the window goes, so the "closed" of the destroyed event can't
      // take its place.
      end(reason);
      destroy();
    };

    // Runs after close() too: what is held for the page is freed here, whichever way the window
    // went.
    page.once("destroyed", () => {
      releaseAllFor(page.id);
      needs.releaseOwned(page.id);
      end("closed");
    });
    page.on("process-gone", ({ reason }) => {
      log.warn(`export window for ${projectId} gone: ${reason}`);
      giveUp(reason);
    });
    page.on("did-fail-load", ({ code, description }) =>
      giveUp(`the page did not load (${code} ${description})`),
    );
    onProjectLeft(page, projectId, (path) => giveUp(`the page went to ${path}`));
    page.loadURL(exportPartUrl(locale, projectId, token)).catch((error: LoadError) => {
      // An aborted load was cut short, as by another navigation or by closing the window, and is
      // no fault in itself.
      if (error.code !== "ERR_ABORTED") giveUp(`the page did not load: ${error.message}`);
    });

    return {
      ownerId: page.id,
      close() {
        hasEnded = true;
        destroy();
      },
    };
  };
}

function exportPartUrl(locale: string, projectId: string, token: string): string {
  // The project's id may hold characters that a path can't: "trip 1" becomes "trip%201".
  return `${UI_ORIGIN}/${locale}/studio/${encodeURIComponent(projectId)}?exportPart=${token}`;
}
