/*
 * Builds the page that takes the editor's place while this version is refused. `updateScreen`
 * hands `plainPage` the escaped texts, an address chosen by `downloadUrl` and one inline script.
 * That script follows the updater's state through `window.tavrenDesktop` and shows either the
 * waiting line, the restart button or the download link; without that object it shows the link.
 */
import { createHash } from "node:crypto";
import { escapeHtml } from "../core/escape-html.ts";
import type { UpdateRequired } from "../core/handle.ts";
import type { ShellMessageKey } from "../core/shell-messages/en.ts";
import { ownText } from "./own-text.ts";
import { plainPage } from "./plain-page.ts";

/** All that may run on the UI origin while this version must update. */
const SCRIPT = `
const [waiting, restart, download] = ["waiting", "restart", "download"].map((id) =>
  document.getElementById(id));
const studio = window.tavrenDesktop;
const show = (state) => {
  const status = studio && state?.status;
  const isReady = status === "downloaded";
  const isStuck = !status || ["up-to-date", "error", "disabled"].includes(status);
  restart.hidden = !isReady;
  download.hidden = isReady || !isStuck;
  waiting.hidden = isReady || isStuck;
};
const start = async () => {
  restart.onclick = () => studio.installUpdate().catch(() => {});
  studio.onUpdateState(show);
  const state = await studio.getUpdateState();
  show(state);
  if (state?.status !== "downloaded") await studio.checkForUpdates().then(show, () => {});
};
if (studio) start().catch(() => show()); else show();
`;

/**
 * The browser hashes the exact text between the script tags, so even a line break added there in
 * the template stops the script, and the page would stay at the waiting line.
 */
const SCRIPT_HASH = `'sha256-${createHash("sha256").update(SCRIPT).digest("base64")}'`;

export const UPDATE_PAGE_CSP = [
  "default-src 'none'",
  "style-src 'unsafe-inline'",
  `script-src ${SCRIPT_HASH}`,
  "base-uri 'none'",
  "form-action 'none'",
  "frame-ancestors 'none'",
].join("; ");

/** What the UI origin shows in place of the editor while this version must update. */
export function updateScreen(required: UpdateRequired, siteOrigin: string): string {
  const text = (key: ShellMessageKey) => escapeHtml(ownText(key));
  return plainPage({
    policy: UPDATE_PAGE_CSP,
    content: `
<main role="alertdialog" aria-modal="true" aria-labelledby="title">
<h1 id="title">${text("update.title")}</h1>
<p>${text("update.detail")}</p>
<p id="waiting">${text("update.downloading")}</p>
<button id="restart" hidden>${text("update.restart")}</button>
<a id="download" href="${escapeHtml(downloadUrl(required, siteOrigin))}" hidden>${text("update.download")}</a>
</main>
<script>${SCRIPT}</script>`,
  });
}

/** Only the site itself may say where on it the new version lies. */
export function downloadUrl({ download }: UpdateRequired, siteOrigin: string): string {
  // Origins are compared as whole text, so `siteOrigin` must have no slash at its end. Another
  // scheme, host or port, or text that is no absolute address, leads to the site's own
  // `/download`.
  return URL.parse(download)?.origin === siteOrigin ? download : `${siteOrigin}/download`;
}
