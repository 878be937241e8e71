import { escapeHtml } from "../core/escape-html.ts";
import { scoped } from "../core/log.ts";
import { startUrl } from "../core/origins.ts";
import type { Page } from "../platform/browser/pages.ts";
import { ownText } from "./own-text.ts";
import { plainPage } from "./plain-page.ts";

const log = scoped("window");

/** Opens an address in a page, which may fail. */
export async function loadPage(page: Page, url: string): Promise<void> {
  try {
    await page.loadURL(url);
  } catch (error) {
    log.info(`did not open ${pageName(url)}: ${loadFault(error)}`);
  }
}

/** A page's address as the log names it. */
export function pageName(url: string): string {
  return url.startsWith("data:") ? "the offline page" : (URL.parse(url)?.pathname ?? "");
}

export function loadFault(error: unknown): string {
  const { code, message } = error as { code?: string; message: string };
  return code ?? message;
}

/** Says that the product can't be reached, and leads back to the editor. It needs nothing but itself. */
export function offlineText(): string {
  return plainPage({
    policy: "default-src 'none'; style-src 'unsafe-inline'",
    content: `<h1>${escapeHtml(ownText("offline.title"))}</h1>
<a href="${escapeHtml(startUrl())}">${escapeHtml(ownText("offline.retry"))}</a>`,
  });
}

/** What the window shows when the editor can't be reached. */
export function offlinePage(): string {
  return `data:text/html;charset=utf-8,${encodeURIComponent(offlineText())}`;
}
