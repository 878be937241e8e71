/*
 * Loads a project's editor page in a hidden window and hands back that page with a function that
 * closes it. A lost page process, a move away from the project and a failed load all end in the
 * same close. What is registered under the page's id is given up on its destroyed event.
 */
import { trustPageContents } from "../../core/handle.ts";
import type { Locale } from "../../core/locales.ts";
import { scoped } from "../../core/log.ts";
import { toolHostUrl } from "../../core/navigation.ts";
import { UI_ORIGIN } from "../../core/origins.ts";
import { onProjectLeft } from "../../core/page-guards.ts";
import { workEndedFor, workForAgents } from "../../core/running-work.ts";
import { releaseAllFor } from "../../core/sleep-blockers.ts";
import type { Bridge } from "../../platform/browser/pages.ts";
import { Window } from "../../platform/browser/windows.ts";
import type { ToolHostWindow } from "./editor-tool-hosts.ts";

const log = scoped("tool-host");

/** Opens a project's editor where nobody sees it, so that agents can go on with their work. */
export function openToolHostWindow(
  projectId: string,
  { bridge, locale }: { bridge: Bridge; locale: Locale },
): ToolHostWindow {
  const window = new Window({ hidden: true, width: 1440, height: 900, bridge });
  const { page } = window;
  trustPageContents(page);
  workForAgents(page.id);
  // Nobody waits for this: a destroy that fails is logged, so callers can close without handling
  // an error.
  const close = () => {
    window.destroy().catch((error) => log.warn(`a hidden window stays: ${error.message}`));
  };

  page.once("destroyed", () => {
    releaseAllFor(page.id);
    workEndedFor(page.id, "window");
  });
  page.on("process-gone", ({ reason }) => {
    log.warn(`window for ${projectId} gone: ${reason}`);
    close();
  });
  onProjectLeft(page, projectId, (path) => {
    log.info(`could not open ${projectId} out of sight: the page went to ${path}`);
    close();
  });

  log.info(`opening ${projectId} out of sight for an agent`);
  page.loadURL(toolHostUrl(UI_ORIGIN, locale, projectId)).catch((error) => {
    // A page destroyed while it loads can make the load reject too; then there is nothing left to
    // close or to warn about.
    if (page.isDestroyed) return;
    log.warn(`could not open ${projectId}: ${error.message}`);
    close();
  });
  return { page, close };
}
