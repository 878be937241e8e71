/*
 * Lists the names of files that were opened with the app: those waiting at load, and more whenever
 * the shell says they are ready.
 */
import { corner } from "./corner.ts";

const { openFiles } = window.tavrenDesktop;

const opened = corner(
  "Opened files",
  `<ul></ul><p class="empty">None since the page was loaded.</p>`,
  "studio",
).querySelector("ul") as HTMLElement;

async function take() {
  for (const { name } of await openFiles.take()) {
    opened.append(Object.assign(document.createElement("li"), { textContent: name }));
  }
}

openFiles.onReady(take);
void take();
