/*
 * Keeps the desktop menu told of the open project, and shows which action was chosen in it. Undo
 * and redo go back to the shell as native edits, so they act on the text in focus.
 */
import { corner } from "./corner.ts";

const { menu } = window.tavrenDesktop;

const chosen = corner(
  "Menu",
  "<p>Press Alt to open it.</p><output></output>",
  "studio",
).querySelector("output");

const tellContext = (projectId: string) =>
  menu.setContext({
    inProject: projectId !== "",
    projectId: projectId || null,
    sidebarOpen: false,
    rightPanelOpen: false,
    timelineOpen: false,
  });
tellContext("");
document.addEventListener("project", (event) => {
  tellContext((event as CustomEvent<string>).detail);
});
menu.onAction((action) => {
  // Here there is nothing to undo but text.
  if (action === "undo" || action === "redo") menu.nativeEdit(action);
  else if (chosen) chosen.textContent = `Chosen: ${action}`;
});
