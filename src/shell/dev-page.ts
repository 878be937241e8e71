import { readFileSync } from "node:fs";
import { join } from "node:path";
import { UI_FROM_DEV_SERVER, UI_ORIGIN } from "../core/origins.ts";
import type { Window } from "../platform/browser/windows.ts";
import { writeAtomic } from "../platform/files/write-file.ts";
import { folder } from "../platform/identity.ts";

const FILE = join(folder("userData"), "dev-last-page.txt");
const isEditorPage = (url: string) => url.startsWith(`${UI_ORIGIN}/`);

/** With the UI from a development server, the next start opens the page that was open last. */
export function rememberDevPage({ page }: Window) {
  if (!UI_FROM_DEV_SERVER) return;
  const remember = (url: string) => {
    if (isEditorPage(url)) writeAtomic(FILE, url, { sync: false }).catch(() => {});
  };
  page.on("did-navigate", remember);
  page.on("did-navigate-in-page", remember);
}

export function lastDevPage(): string | undefined {
  if (!UI_FROM_DEV_SERVER) return;
  try {
    const url = readFileSync(FILE, "utf8").trim();
    if (isEditorPage(url)) return url;
  } catch {
    // nothing is remembered yet
  }
}
