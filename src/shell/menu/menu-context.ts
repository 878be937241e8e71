import type { MenuSetContext } from "../../core/payloads/system.ts";

/** What the editor page shows, as far as the menu depends on it. */
export type MenuContext = {
  inProject: boolean;
  /** Only of the project that is open. */
  projectId: string | null;
  sidebarOpen: boolean;
  rightPanelOpen: boolean;
  timelineOpen: boolean;
};

export const DEFAULT_MENU_CONTEXT: MenuContext = {
  inProject: false,
  projectId: null,
  sidebarOpen: false,
  rightPanelOpen: false,
  timelineOpen: false,
};

const RESERVED_STUDIO_SEGMENTS = ["projects", "skills", "brands", "welcome", "connectors"];

export function menuContext(sent: MenuSetContext): MenuContext {
  return { ...sent, projectId: (sent.inProject && sent.projectId) || null };
}

/** The project that an address of the editor shows. */
export function projectIdFromUrl(url: string): string | null {
  const path = URL.parse(url)?.pathname ?? "";
  const segment = /^\/[^/]+\/studio\/([^/]+)\/?$/.exec(path)?.[1] ?? "";
  try {
    const id = decodeURIComponent(segment);
    return !id || RESERVED_STUDIO_SEGMENTS.includes(id) ? null : id;
  } catch {
    return null;
  }
}
