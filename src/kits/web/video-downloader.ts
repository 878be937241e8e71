/*
 * Fetches one public video into a folder and reports what it is. The link is reduced to a
 * canonical address, whose mark picks the route: Douyin, Kuaishou or any other site. Each route
 * combines up to three ways, namely yt-dlp, the streams a page reveals, and the address itself,
 * and leaves a file in a work folder made for this request. That file is probed before it is moved
 * out under its final name, and the work folder goes whatever happens. The functions inside share
 * the needs but keep no state between downloads; what belongs to one travels in its Work.
 */
import { mkdir, mkdtemp, readdir, rm, stat } from "node:fs/promises";
import { basename, extname, join } from "node:path";
import { webFetch } from "../../browser/browsing-session.ts";
import { faultMessage } from "../../core/log.ts";
import { probeFile } from "../../models/runtime/films/probe-file.ts";
import { sliceUtf16Safe } from "../../platform/files/file-names.ts";
import { move } from "../../platform/files/move.ts";
import type { Logger } from "../../platform/log.ts";
import { checkPublicUrl } from "../../platform/public-address.ts";
import { run } from "../../platform/run.ts";
import { ifStopped } from "./download-stopped.ts";
import { downloadStreamToFile, type StreamNeeds } from "./download-stream.ts";
import { hostOf, slugFileName } from "./file-names.ts";
import type { ManagedYtDlp } from "./managed-yt-dlp.ts";
import type { PageVideoDetail, VideoStream } from "./page-details.ts";
import { defaultResolveDouyinPage, defaultResolvePublicPage } from "./page-resolvers.ts";
import { pickDouyinStream } from "./pick-streams.ts";
import { canonicalizeVideoUrl, expandShortUrl, extractVideoUrl } from "./share-links.ts";
import { classifyYtDlpError, TOO_LARGE, YtDlpError } from "./yt-dlp-errors.ts";
import { buildYtDlpArgs, runYtDlpProcess } from "./yt-dlp-run.ts";

export const DEFAULT_MAX_VIDEO_HEIGHT = 1080;
export const NO_LINK = "`url` must contain a public http(s) video link";
const MAX_VIDEO_BYTES = 2 * 1024 ** 3;
const FFMPEG_TIMEOUT_MS = 10 * 60_000;
const TRIM_FAULT_LENGTH = 200;
const LABEL_LENGTH = 100;
/**
 * Serves three ends: which extension a finished file may keep, which addresses look like a video,
 * and which files in the work folder may be the result.
 */
const VIDEO_EXTS = [".mp4", ".mov", ".webm", ".m4v", ".mkv", ".ts", ".flv", ".avi"];

/** Others may only be lists of further files, and name those of this computer. */
const CONTAINERS = ["mov", "matroska", "mpegts", "mpeg", "flv", "avi", "asf", "ogg", "gif"];

type Needs = {
  ytDlp: ManagedYtDlp;
  ffmpeg(): string;
  ffprobe(): string;
  /** The application's own script runtime, if it has one. */
  scriptRuntime(): string | null;
  /** What keeps the download program to the public internet. */
  programEnv(): Promise<NodeJS.ProcessEnv>;
  log: Pick<Logger, "info">;
  fetch?: StreamNeeds["fetch"];
  check?: StreamNeeds["check"];
  resolveDouyinPage?: typeof defaultResolveDouyinPage;
  resolvePublicPage?: typeof defaultResolvePublicPage;
  maxBytes?: number;
};

/**
 * The second number is the end, not the length: [1.5, 3.5] is two seconds.
 */
type Range = [fromSec: number, toSec: number];
type Report = (fraction: number) => void;

export type VideoDownloadRequest = {
  /** A link, or the text that a video app has copied with one. */
  input: string;
  outDir: string;
  name?: string | undefined;
  range?: Range | undefined;
  /** That of the short side. */
  maxHeight?: number;
  signal?: AbortSignal;
  report?: Report;
};

export type DownloadedVideo = {
  path: string;
  /** The address that it came from. */
  source: string;
  label: string;
  title?: string;
  uploader?: string;
  width: number;
  height: number;
  durationSec?: number;
  hasAudio: boolean;
  via: "yt-dlp" | "douyin-page" | "public-page" | "direct";
};

/** A video in the work folder, before anything has looked at it. */
type Fetched = { file: string; source: string; title?: string; uploader?: string };
type Found = Fetched & Pick<DownloadedVideo, "via">;
/** One download. */
type Work = {
  /**
   * The canonical address, not the one that was handed in.
   */
  url: URL;
  /**
   * Lies within the output folder and is removed at the end, so nothing in it may be handed out.
   */
  folder: string;
  range: Range | undefined;
  maxHeight: number;
  signal: AbortSignal | undefined;
  report: Report;
};

export type VideoDownloader = ReturnType<typeof createVideoDownloader>;

/** Brings public videos from links onto this computer. */
export function createVideoDownloader(needs: Needs) {
  const { ytDlp, log, maxBytes = MAX_VIDEO_BYTES } = needs;
  const { fetch = webFetch, check = checkPublicUrl } = needs;
  const { resolveDouyinPage = defaultResolveDouyinPage } = needs;
  const { resolvePublicPage = defaultResolvePublicPage } = needs;
  // Direct and page downloads use the same limit and the same address check.
  const streams = { fetch, check, maxBytes };

  async function download(request: VideoDownloadRequest): Promise<DownloadedVideo> {
    const { input, outDir, name = "", range, signal, report = () => {} } = request;
    const { maxHeight = DEFAULT_MAX_VIDEO_HEIGHT } = request;
    const link = extractVideoUrl(input);
    if (!link) throw new Error(NO_LINK);
    const reached = await expandShortUrl(link, { fetch, check, signal });
    // At most one mark is left over, and it decides the route below.
    const { url, ...marks } = canonicalizeVideoUrl(reached);
    await mkdir(outDir, { recursive: true });
    const folder = await mkdtemp(join(outDir, "dl-"));
    try {
      const work = { url, folder, range, maxHeight, signal, report };
      // Kuaishou's mark may be an empty object, which still counts: those posts are read off their
      // page even without an id.
      const found = marks.douyin
        ? await fetchFromDouyin(work, marks.douyin.id)
        : marks.kuaishou
          ? await downloadWithPublicPage(work, "Kuaishou")
          : await fetchFromAnywhere(work);
      const { file, ...about } = found;
      const facts = await probeFile(needs.ffprobe(), file, signal).catch(() => null);
      // The line above turns any failure into null, so without this a stopped download would be
      // reported as an unreadable video.
      ifStopped(signal);
      // ffprobe may name several formats at once, as in "mov,mp4,m4a,3gp,3g2,mj2"; one known name
      // is enough. A playlist is "hls" and has none.
      const isFilm = facts?.container.split(",").some((name) => CONTAINERS.includes(name));
      if (!facts?.video || !isFilm) {
        throw new Error("the downloaded file is not a readable video");
      }
      const { width, height } = facts.video;
      const title = found.title ?? "";
      const extension = extname(file).toLowerCase();
      const host = hostOf(url);
      // A name or title made of blanks counts as none, and then the host serves.
      const stamped = slugFileName(name.trim() || title.trim() || `${host}-video`, "video");
      // "video.webm" keeps its extension; one that isn't in the list is replaced by ".mp4".
      const path = join(outDir, stamped + (VIDEO_EXTS.includes(extension) ? extension : ".mp4"));
      // Has to happen before the clean-up below, which deletes whatever is still in the work
      // folder.
      await move(file, path);
      report(1);
      return {
        ...about,
        path,
        label: sliceUtf16Safe(name.trim() || title.trim(), LABEL_LENGTH) || `${host} video`,
        width,
        height,
        ...(facts.durationSec && { durationSec: facts.durationSec }),
        hasAudio: facts.hasAudio,
      };
    } finally {
      // Also runs after a failure or a stop. Its own fault is swallowed, so that it can't replace
      // the result or the error that matters.
      await rm(folder, { recursive: true, force: true }).catch(() => {});
    }
  }

  /** The site gives little to programs, so none is fetched for it. */
  async function fetchFromDouyin(work: Work, id: string): Promise<Found> {
    const program = await ytDlp.availableNow();
    if (program) {
      try {
        return await downloadWithYtDlp(work, program);
      } catch (error) {
        const kind = kindOf(error);
        // For these kinds another way to the same post is not tried. Any other error, even one
        // without a kind, leads on to the page.
        const isFinal = ["too_large", "unavailable", "verification"].includes(kind ?? "");
        if (work.signal?.aborted || isFinal) throw error;
        const read = `yt-dlp could not read Douyin (${kind ?? "error"})`;
        log.info(`video-downloader: ${read}, resolving public page`);
      }
    }
    return downloadWithDouyinPage(work, id);
  }

  async function downloadWithDouyinPage(work: Work, id: string): Promise<Found> {
    // Progress on the page routes: 0.1 while the page is read, 0.15 to 0.9 for the stream, 0.92
    // when a trim follows, and 1 once the file is in place.
    work.report(0.1);
    const detail = await resolveDouyinPage(id, work.signal);
    return { ...(await downloadResolvedDetail(work, detail, "Douyin")), via: "douyin-page" };
  }

  async function downloadWithPublicPage(work: Work, site: string): Promise<Found> {
    work.report(0.1);
    const detail = await resolvePublicPage(work.url.href, work.signal);
    return { ...(await downloadResolvedDetail(work, detail, site)), via: "public-page" };
  }

  // Tries yt-dlp first. The other ways are for when the program can't be had, or when it finds
  // nothing it can read at the address.
  async function fetchFromAnywhere(work: Work): Promise<Found> {
    const { url, signal } = work;
    let program: string;
    try {
      program = await ytDlp.ensure(signal);
    } catch (error) {
      // Without the program only an address that ends like a video file is tried; if that fails
      // too, the program's own error is the one thrown.
      const found = !signal?.aborted && isVideoPath(url.pathname) && (await downloadDirect(work));
      if (found) return found;
      throw error;
    }
    try {
      return await downloadWithYtDlp(work, program);
    } catch (error) {
      const kind = kindOf(error);
      // Errors without a kind stop here as well, unlike on the Douyin route.
      if (signal?.aborted || (kind !== "unsupported" && kind !== "empty_media")) throw error;
      // With "empty_media" the address itself is skipped and the page comes next.
      const found = kind === "unsupported" && (await downloadDirect(work));
      if (found) return found;
      const { hostname } = url;
      log.info(`video-downloader: yt-dlp returned ${kind} for ${hostname}, checking public page`);
      return downloadWithPublicPage(work, hostOf(url));
    }
  }

  async function downloadWithYtDlp(work: Work, binary: string): Promise<Found> {
    const { url, folder, range, maxHeight, signal, report } = work;
    const options = buildYtDlpArgs({
      url: url.href,
      outTemplate: join(folder, "video.%(ext)s"),
      maxHeight,
      maxBytes,
      ffmpeg: needs.ffmpeg(),
      scriptRuntime: needs.scriptRuntime(),
      range,
    });
    // The later spread wins, so proxy settings from programEnv replace inherited ones.
    const env = { ...process.env, ...(await needs.programEnv()) };
    const { code, stderr, isTooLarge, meta } = await runYtDlpProcess({
      binary,
      options,
      env,
      signal,
      report,
    });
    // Asked before the exit code, so that a video over the limit is reported as such however the
    // program ended.
    if (isTooLarge) throw new YtDlpError("too_large", TOO_LARGE);
    if (code !== 0) throw classifyYtDlpError(stderr, url.hostname);
    const file = await findOutputVideo(folder, meta.filepath);
    if (!file) throw new Error("the video download finished without producing a video file");
    const { title, uploader, webpageUrl: source = url.href } = meta;
    // Blank words are left out, so the fields are missing rather than empty.
    const words = { ...(title && { title }), ...(uploader && { uploader }) };
    return { file, source, ...words, via: "yt-dlp" };
  }

  /** Null when there is no video at the address itself. */
  async function downloadDirect(work: Work): Promise<Found | null> {
    const { url, folder, signal, report } = work;
    const raw = join(folder, "direct.mp4");
    try {
      const type = await downloadStreamToFile(streams, url.href, raw, { signal, report });
      // Either sign is enough: "/film.mp4" sent as "application/octet-stream" passes, while a web
      // page at "/watch" gives null.
      if (!type.startsWith("video/") && !isVideoPath(url.pathname)) return null;
      const file = await trimVideo(work, raw, "direct-trimmed.mp4");
      return { file, source: url.href, via: "direct" };
    } catch {
      // Any failure, that of the trim included, counts as no video here, and the caller goes on or
      // throws the error it already has.
      return null;
    }
  }

  async function downloadResolvedDetail(
    work: Work,
    detail: PageVideoDetail,
    site: string,
  ): Promise<Fetched> {
    const problem = problemOf(detail, site);
    if (problem) throw new Error(problem);
    const raw = join(work.folder, "page-raw.mp4");
    // Streams of other sites are picked by this function too.
    await fetchFirst(pickDouyinStream(detail.streams, work.maxHeight), work, {
      file: raw,
      referer: detail.referer,
      none: `video_unavailable: ${site} did not return a playable video stream for this link.`,
    });
    if (work.range) work.report(0.92);
    const file = await trimVideo(work, raw, "page-trimmed.mp4");
    const { title, uploader, pageUrl } = detail;
    const words = { ...(title && { title }), ...(uploader && { uploader }) };
    return { file, source: pageUrl || work.url.href, ...words };
  }

  /** Fetches the first stream that can be had. */
  async function fetchFirst(
    offered: VideoStream[],
    { signal, report }: Work,
    { file, referer, none }: { file: string; referer: string | undefined; none: string },
  ) {
    // Thrown as it is when the list is empty; otherwise the fault of the last stream tried
    // replaces it.
    let fault: unknown = new Error(none);
    for (const { url } of offered) {
      try {
        const how = {
          referer,
          signal,
          // Maps the stream's own progress into the whole: half of it gives 0.15 + 0.375 = 0.525.
          report: (fraction: number) => report(0.15 + 0.75 * fraction),
        };
        await downloadStreamToFile(streams, url, file, how);
        return;
      } catch (error) {
        // After a stop the remaining streams must not be tried.
        if (signal?.aborted) throw error;
        fault = error;
      }
    }
    throw fault;
  }

  /** The stretch that is wanted, from exactly where it begins. */
  async function trimVideo({ range, folder, signal }: Work, file: string, name: string) {
    // Callers have to use the path that is returned: it is the old file without a range, a new one
    // with it.
    if (!range) return file;
    const [from, to] = range;
    const ffmpeg = needs.ffmpeg();
    const made = join(folder, name);
    const args = ["-hide_banner", "-loglevel", "error", "-y"];
    // An input option, so it must come before "-i". It keeps ffmpeg from opening a playlist that
    // names other files; the probe comes only after the trim.
    args.push("-format_whitelist", CONTAINERS.join());
    // "-t" takes a length: [1.5, 3.5] gives "-ss 1.500 -t 2.000". Fixed decimals also turn a start
    // of 5.5e-17 into "0.000".
    args.push("-ss", from.toFixed(3), "-t", (to - from).toFixed(3), "-i", file);
    // Encoded anew, because copied video could begin only at a key frame and not at the exact
    // start.
    args.push("-c:v", "libx264", "-preset", "veryfast", "-crf", "18", "-c:a", "aac");
    args.push("-movflags", "+faststart", made);
    const limit = AbortSignal.timeout(FFMPEG_TIMEOUT_MS);
    await run(ffmpeg, args, signal ? AbortSignal.any([signal, limit]) : limit).catch((error) => {
      // A stop makes ffmpeg fail too, and should be reported as a stop rather than a failed trim.
      ifStopped(signal);
      // Takes off the program's path, so that the shortened message has room for the reason.
      const fault = faultMessage(error).replace(`${ffmpeg} failed: `, "");
      throw new Error(`trim failed: ${fault.slice(0, TRIM_FAULT_LENGTH).trim()}`);
    });
    await rm(file);
    return made;
  }

  return { download };
}

const kindOf = (error: unknown) => (error instanceof YtDlpError ? error.ytDlpKind : undefined);
const isVideoPath = (path: string) => VIDEO_EXTS.includes(extname(path).toLowerCase());

/** Why a post's page has no video to give. */
function problemOf(detail: PageVideoDetail, site: string): string | null {
  const share = "ask the creator to provide the local video file.";
  if (detail.isPhotoPost) {
    return `photo_post: this ${site} link is a photo post rather than a video; use open_page and save_image to keep its pictures.`;
  }
  if (detail.verificationRequired) {
    return `verification_required: ${site} asked for human verification on this link; ${share}`;
  }
  if (detail.unavailable) {
    return `video_unavailable: this ${site} video is unavailable or has been removed.`;
  }
  // A page that gives no reason and no streams is taken to want a sign-in.
  return detail.loginRequired || detail.streams.length === 0
    ? `sign_in_required: this ${site} video could not be accessed without sign-in; ${share}`
    : null;
}

/** The file that the program says it has made, or else the largest one that may be it. */
async function findOutputVideo(folder: string, told = ""): Promise<string | undefined> {
  const names = await readdir(folder).catch(() => []);
  const found = await Promise.all(
    names.map(async (name) => {
      const path = join(folder, name);
      const file = await stat(path).catch(() => null);
      // Empty files are dropped, as are folders and files that vanish meanwhile.
      return file?.isFile() && file.size > 0 ? [{ path, bytes: file.size }] : [];
    }),
  );
  // Largest first, which makes the fallback below pick the largest video.
  const files = found.flat().sort((a, b) => b.bytes - a.bytes);
  // What a site says may end up in the program's lines, too: nothing outside the folder is meant.
  const own = files.find(({ path }) => path === join(folder, basename(told)));
  // Only the last part of the told path was compared, so a path elsewhere matches nothing unless
  // the folder holds a file of that name. The fallback asks for a video extension, which passes
  // over leftovers such as "video.mp4.part".
  return (own ?? files.find(({ path }) => isVideoPath(path)))?.path;
}
