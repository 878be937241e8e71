/*
 * Opens a post's page in a browser session and turns what it holds into a PageVideoDetail. Two
 * resolvers, one for Douyin and one for other public pages, hand an address, a script and a judge
 * to one shared loop. The loop runs the script inside the page with a pause between looks, and
 * ends at the first detail that the judge returns. When no look satisfies the judge, the resolvers
 * still answer with a fallback detail, whereas a stop or a page that does not open throws.
 */
import { setTimeout as wait } from "node:timers/promises";
import { asRecord } from "../../agents/runtimes/loosely.ts";
import { browsingSession } from "../../browser/browsing-session.ts";
import { faultOf, loadWithin } from "../../browser/load-within.ts";
import type { PageAnswer } from "../../platform/browser/page-guard.ts";
import { SessionPage } from "../../platform/browser/session-page.ts";
import { deadline } from "../../platform/deadline.ts";
import { DOWNLOAD_STOPPED, ifStopped } from "./download-stopped.ts";
import {
  DOUYIN_HOME,
  extractDouyinDetailFromPayload,
  extractPublicPageVideoDetail,
  IGNORED_CAPTURED_MEDIA_RE,
  LOGIN_WALL_RE,
  type PageProbe,
  type PageVideoDetail,
  VERIFICATION_WALL_RE,
} from "./page-details.ts";

const SCREEN = { width: 1280, height: 800, scale: 1 };
const PAGE_LOAD_TIMEOUT_MS = 20_000;
const PAGE_EVAL_TIMEOUT_MS = 10_000;
/**
 * Six looks have five pauses of 800 ms between them, so a page that stays open without an answer
 * is held for at least 4 seconds, and a slow script adds to that.
 */
const DOUYIN_DETAIL_ATTEMPTS = 6;
const PUBLIC_PAGE_ATTEMPTS = 4;
const PAGE_POLL_PAUSE_MS = 800;
/** Smaller ones are no posts. */
const MIN_CAPTURED_VIDEO_BYTES = 50 * 1024;
/** A page that asks to sign in and shows little else gives nothing more. */
const SHORT_TEXT = 400;

/**
 * Title and text are read before the request, so they come back even when it fails. A reply that
 * does not start with "{" or does not parse leaves `detail` unset, and the judge then goes by the
 * text alone.
 */
const DOUYIN_SCRIPT = `async (id) => {
  const answer = { title: document.title, text: document.body?.innerText.slice(0, 1200) ?? "" };
  try {
    const asked = await fetch("/aweme/v1/web/aweme/detail/?aweme_id=" + id, { credentials: "include" });
    const text = (await asked.text()).trim();
    if (text.startsWith("{")) answer.detail = JSON.parse(text);
  } catch {}
  return answer;
}`;

/**
 * The page's state objects go through JSON, which leaves plain data; a missing or circular one
 * throws there and becomes undefined. An empty meta tag also counts as undefined, so that `??`
 * moves on to the next one. Sources such as "blob:" addresses are dropped, as they mean nothing
 * outside the page.
 */
const PROBE_SCRIPT = `(() => {
  const meta = (property) =>
    document.querySelector('meta[property="' + property + '"]')?.content.trim() || undefined;
  const copied = (state) => {
    try {
      return JSON.parse(JSON.stringify(state));
    } catch {
      return undefined;
    }
  };
  const videoSrcs = [...document.querySelectorAll("video")]
    .flatMap((one) => [
      one.currentSrc,
      one.getAttribute("src"),
      ...[...one.querySelectorAll("source")].map((source) => source.getAttribute("src")),
    ])
    .filter((src) => /^https?:/.test(src ?? ""));
  return {
    url: location.href,
    title: document.title,
    text: document.body?.innerText.slice(0, 1500) ?? "",
    ogVideo: meta("og:video:secure_url") ?? meta("og:video"),
    videoSrcs,
    apolloState: copied(window.__APOLLO_STATE__),
    initialState: copied(window.__INITIAL_STATE__),
  };
})()`;

type Looking = {
  /** What the page is called in messages. */
  name: string;
  url: string;
  signal: AbortSignal | undefined;
  script: string;
  attempts: number;
  /**
   * Called before the page loads, so that a listener added here hears the first answers too.
   */
  opened?(page: SessionPage): void;
};

/** Opens a post's page and looks into it until `judge` has an answer, or it has been looked at enough. */
async function lookInto(
  { name, url, signal, script, attempts, opened }: Looking,
  judge: (found: Record<string, unknown>, attempt: number) => PageVideoDetail | null,
): Promise<PageVideoDetail | null> {
  ifStopped(signal);
  const page = await SessionPage.open(browsingSession(), SCREEN);
  const close = () => void page.close();
  signal?.addEventListener("abort", close);
  try {
    // A signal that was aborted while the page was opening does not fire the listener added
    // afterwards, so it has to be asked again.
    ifStopped(signal);
    opened?.(page);
    await loadWithin(page, url, PAGE_LOAD_TIMEOUT_MS).catch((error) => {
      // The stop is looked at first, because an abort closes the page and would otherwise be told
      // as a failed load.
      ifStopped(signal);
      if (page.isGone) return;
      throw new Error(`the ${name} did not open: ${faultOf(error)}`);
    });
    ifStopped(signal);
    if (page.isGone) throw new Error(`the ${name} closed unexpectedly`);
    for (let attempt = 1; attempt <= attempts && !page.isGone; attempt++) {
      if (attempt > 1) await sleepAbortable(PAGE_POLL_PAUSE_MS, signal);
      // A script that fails or outlasts its limit counts as a look that found nothing, and the
      // next attempt follows.
      const found = await deadline(page.run(script), PAGE_EVAL_TIMEOUT_MS, "").catch(() => null);
      ifStopped(signal);
      const detail = found ? judge(asRecord(found), attempt) : null;
      if (detail) return detail;
    }
    return null;
  } finally {
    signal?.removeEventListener("abort", close);
    // After an abort this closes the same page a second time.
    await page.close();
  }
}

export async function sleepAbortable(ms: number, signal: AbortSignal | undefined) {
  await wait(ms, undefined, { ref: false, ...(signal && { signal }) }).catch(() => {
    throw new Error(DOWNLOAD_STOPPED);
  });
}

/** Asks the site for a post as its own page does, with that page's cookies. */
export async function defaultResolveDouyinPage(
  id: string,
  signal?: AbortSignal,
): Promise<PageVideoDetail> {
  const pageUrl = `${DOUYIN_HOME}video/${id}`;
  const script = `(${DOUYIN_SCRIPT})(${JSON.stringify(id)})`;
  const looking = { name: "Douyin page", url: pageUrl, signal, script };
  const found = await lookInto(
    { ...looking, attempts: DOUYIN_DETAIL_ATTEMPTS },
    ({ title, text, detail }, attempt) => {
      const post = extractDouyinDetailFromPayload(pageUrl, detail);
      if (post && (post.streams.length > 0 || post.isPhotoPost || post.unavailable)) return post;
      const sample = `${title}\n${text}`;
      if (VERIFICATION_WALL_RE.test(sample)) {
        return { pageUrl, streams: [], verificationRequired: true };
      }
      const isWalled = String(text).trim().length < SHORT_TEXT && LOGIN_WALL_RE.test(sample);
      // A verification wall is believed at once, a login wall only from the third look and with
      // under 400 characters of text, since a page that is still loading can look the same.
      return attempt > 2 && isWalled ? { pageUrl, streams: [], loginRequired: true } : null;
    },
  );
  return found ?? { pageUrl, streams: [], loginRequired: true };
}

/** Reads a post's public page, and notes which videos it is sent. */
export async function defaultResolvePublicPage(
  url: string,
  signal?: AbortSignal,
): Promise<PageVideoDetail> {
  const captured = new Map<string, number>();
  let latest: PageVideoDetail | undefined;
  const looking = { name: "page", url, signal, script: PROBE_SCRIPT };
  const found = await lookInto(
    {
      ...looking,
      attempts: PUBLIC_PAGE_ATTEMPTS,
      opened: (page) => page.on("answer", (answer) => noteVideo(answer, captured)),
    },
    (probe, attempt) => {
      const capturedMedia = Array.from(captured, ([url, bytes]) => ({ url, bytes }));
      latest = extractPublicPageVideoDetail(url, { ...(probe as PageProbe), capturedMedia });
      const { streams, isPhotoPost, verificationRequired, unavailable, loginRequired } = latest;
      // A login wall alone is final from the second look on. Any other unfinished detail stays in
      // `latest`, which is the answer if the looks run out.
      const isFinal = streams.length > 0 || isPhotoPost || verificationRequired || unavailable;
      return isFinal || (loginRequired && attempt > 1) ? latest : null;
    },
  );
  return found ?? latest ?? { pageUrl: url, streams: [] };
}

/** Keeps the address of a video, with the greatest size that was told of it. */
function noteVideo({ url, status, headers }: PageAnswer, captured: Map<string, number>) {
  if (status < 200 || status > 299) return;
  if (!/^https?:/i.test(url) || IGNORED_CAPTURED_MEDIA_RE.test(url)) return;
  const header = (name: string) =>
    Object.entries(headers).find(([one]) => one.toLowerCase() === name)?.[1] ?? "";
  if (!header("content-type").toLowerCase().includes("video/")) return;
  // A partial answer tells the whole size after the slash: "bytes 0-1023/2097152" gives 2097152,
  // where content-length would say 1024. With "*" for the total, content-length is used.
  const [, whole] = /\/(\d+)$/.exec(header("content-range").trim()) ?? [];
  const bytes = Number(whole ?? header("content-length")) || 0;
  // A size of 0 means that none was told, and such a video is kept.
  if (bytes > 0 && bytes < MIN_CAPTURED_VIDEO_BYTES) return;
  captured.set(url, Math.max(bytes, captured.get(url) ?? 0));
}
