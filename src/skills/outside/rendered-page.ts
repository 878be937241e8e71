import { setTimeout as wait } from "node:timers/promises";
import { z } from "zod";
import { browsingSession } from "../../browser/browsing-session.ts";
import { loadWithin } from "../../browser/load-within.ts";
import { isRefused } from "../../browser/refused-request.ts";
import { SessionPage } from "../../platform/browser/session-page.ts";
import { deadline } from "../../platform/deadline.ts";
import { NOT_PUBLIC } from "./guarded-fetch.ts";
import { MAX_TITLE, SKILL_PAGE_TEXT_LIMIT } from "./page-limits.ts";
import { PageExtractSsrfError } from "./skill-source-error.ts";

const SCREEN = { width: 1280, height: 900, scale: 1 };
const OFFSCREEN_LOAD_TIMEOUT_MS = 20_000;
const SETTLE_MS = 1200;
const OFFSCREEN_EVAL_TIMEOUT_MS = 10_000;

const MAX_ANCHORS = 200;
const MAX_LABEL = 120;

/** What is read of a page comes from the page, however it was read. */
const Rendered = z.object({
  url: z.string(),
  title: z.string().max(MAX_TITLE),
  text: z.string().max(SKILL_PAGE_TEXT_LIMIT),
  textTruncated: z.boolean(),
  rawHrefs: z
    .array(z.object({ url: z.string(), label: z.string().max(MAX_LABEL).optional() }))
    .max(MAX_ANCHORS),
});
export type RenderedPage = z.infer<typeof Rendered>;

/** The copy is shown in place of the page, since a text that is not laid out has no lines. */
const SKILL_EXTRACT_SCRIPT = `(() => {
  const inLine = (text) => (text ?? "").replace(/\\s+/g, " ").trim();
  const rawHrefs = [];
  const seen = new Set();
  for (const anchor of document.querySelectorAll("a[href]")) {
    const url = URL.parse(anchor.getAttribute("href"), document.baseURI);
    if (!url || !/^https?:$/.test(url.protocol) || seen.has(url.href)) continue;
    seen.add(url.href);
    const label = inLine(anchor.innerText || anchor.getAttribute("aria-label")).slice(0, ${MAX_LABEL});
    rawHrefs.push({ url: url.href, ...(label && { label }) });
    if (rawHrefs.length === ${MAX_ANCHORS}) break;
  }
  const root = document.getElementById("js_content") ?? document.querySelector("article") ??
    document.querySelector("main") ?? document.body;
  const copy = root.cloneNode(true);
  for (const unread of copy.querySelectorAll("script, style, noscript, svg, template")) unread.remove();
  for (const pre of copy.querySelectorAll("pre")) {
    const code = document.createElement("div");
    code.style.whiteSpace = "pre";
    code.textContent = "\\n\\n\`\`\`\\n" + pre.innerText.trim() + "\\n\`\`\`\\n\\n";
    pre.replaceWith(code);
  }
  root.replaceWith(copy);
  const text = (copy.innerText || copy.textContent || "").replaceAll("\\r\\n", "\\n")
    .split("\\n").map((line) => line.trimEnd()).join("\\n").replace(/\\n{3,}/g, "\\n\\n").trim();
  return {
    url: location.href,
    title: inLine(document.title).slice(0, ${MAX_TITLE}),
    text: text.slice(0, ${SKILL_PAGE_TEXT_LIMIT}),
    textTruncated: text.length > ${SKILL_PAGE_TEXT_LIMIT},
    rawHrefs,
  };
})()`;

/** Reads a page as it stands once its scripts have run. Null when there is nothing to be had of it. */
export async function defaultOffscreenRender(
  address: string,
  signal: AbortSignal = new AbortController().signal,
): Promise<RenderedPage | null> {
  if (signal.aborted) return null;
  const page = await SessionPage.open(browsingSession(), SCREEN);
  const close = () => void page.close();
  signal.addEventListener("abort", close);
  const isOver = () => signal.aborted || page.isGone;
  try {
    await load(page, address, signal);
    if (isOver() || ["", "about:blank"].includes(page.getURL())) return null;
    await wait(SETTLE_MS, undefined, { signal, ref: false }).catch(() => {});
    if (isOver()) return null;
    const read = page.runApart(SKILL_EXTRACT_SCRIPT);
    const late = "skill page extraction timed out";
    const rendered = Rendered.parse(await deadline(read, OFFSCREEN_EVAL_TIMEOUT_MS, late));
    // A page that has led itself elsewhere may stand at what the browser says of a failure.
    return /^https?:/.test(rendered.url) ? rendered : null;
  } finally {
    signal.removeEventListener("abort", close);
    await page.close();
  }
}

async function load(page: SessionPage, address: string, signal: AbortSignal) {
  try {
    await loadWithin(page, address, OFFSCREEN_LOAD_TIMEOUT_MS);
  } catch (error) {
    if (signal.aborted) return;
    if (page.isGone || isRefused(error)) throw new PageExtractSsrfError(NOT_PUBLIC);
    throw error;
  }
}
