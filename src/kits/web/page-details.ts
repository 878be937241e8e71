/*
 * Turns what a video post's page or its site's answer holds into one shape: streams to try, words
 * about the post, or the reason why there is no video. Douyin posts are read from an answer of the
 * site, Kuaishou and Xiaohongshu posts from the state inside the page.
 * extractPublicPageVideoDetail picks the reader by the page's host and otherwise goes by the
 * addresses seen on the page, then by its text. The site readers give null while there is no post,
 * so a caller can tell "not yet" from "no video".
 */
import { asList, asRecord, asText } from "../../agents/runtimes/loosely.ts";
import { KUAISHOU_HOST_RE, XHS_HOST_RE } from "./video-sites.ts";

/**
 * One address to fetch a video from. Mirrors of the same video are streams of their own, with
 * equal size and codec.
 */
export type VideoStream = {
  url: string;
  width?: number;
  height?: number;
  /** Only good for comparing. */
  bitrate?: number;
  codec: "h264" | "h265" | "other";
};

/** What a post's page told of its video. */
export type PageVideoDetail = {
  pageUrl: string;
  /** What the site's video hosts want to be told. */
  referer?: string;
  title?: string;
  uploader?: string;
  /**
   * Empty when no video was found; the flags below then may say why.
   */
  streams: VideoStream[];
  /** It has pictures and no video. */
  isPhotoPost?: boolean;
  verificationRequired?: boolean;
  loginRequired?: boolean;
  unavailable?: boolean;
};

/** What one look into a public post's page found. */
export type PageProbe = {
  url: string;
  title: string;
  text: string;
  ogVideo?: string;
  videoSrcs: string[];
  apolloState?: unknown;
  initialState?: unknown;
  /** The videos that the page was sent, with their sizes, 0 when unknown. */
  capturedMedia: { url: string; bytes: number }[];
};

export const DOUYIN_HOME = "https://www.douyin.com/";
const KUAISHOU_HOME = "https://www.kuaishou.com/";
const XHS_HOME = "https://www.xiaohongshu.com/";

/**
 * Matched against a page's title and text together, in Chinese or English.
 */
export const VERIFICATION_WALL_RE =
  /安全验证|人机验证|拖动滑块|请完成验证|验证码|verify you are human|captcha|滑块验证/i;
export const LOGIN_WALL_RE =
  /扫码登录|请先登录|登录后查看更多|登录后继续|登录探索更多|立即登录|login required|log in to continue|sign in to continue|log in to instagram/i;
const REMOVED_RE =
  /页面不见了|无法浏览|作品不存在|视频不存在|content isn't available|page isn't available/i;
/** Sites play these themselves; no post is in them. */
export const IGNORED_CAPTURED_MEDIA_RE = /uuu_265\.mp4|favicon|sprite|preview-loop|placeholder/i;

/** How deep into a page's state its video may lie. */
const MAX_DEPTH = 8;

const isWeb = (text: string) => /^https?:\/\//i.test(text);

export function asHttps(value: unknown): string | null {
  const text = asText(value).trim();
  if (text.startsWith("//")) return `https:${text}`;
  return isWeb(text) ? text.replace(/^http:/i, "https:") : null;
}

/** The members that have a value: neither empty texts nor zero. */
function known<T extends object>(members: T): { [Name in keyof T]?: NonNullable<T[Name]> } {
  // NaN goes too, so a number that couldn't be read is absent and can't overwrite a known one when
  // the result is spread over another.
  const kept = Object.entries(members).filter(([, value]) => Boolean(value));
  return Object.fromEntries(kept) as { [Name in keyof T]?: NonNullable<T[Name]> };
}

const sizeOf = ({ width, height }: Record<string, unknown>) =>
  known({ width: Number(width), height: Number(height) });
const blankless = (value: unknown) => asText(value).trim();

/** Null when the answer holds no post yet. */
export function extractDouyinDetailFromPayload(
  pageUrl: string,
  payload: unknown,
): PageVideoDetail | null {
  const about = { pageUrl, referer: DOUYIN_HOME };
  const answer = asRecord(payload);
  const { aweme_detail: post } = answer;
  if (!post || typeof post !== "object") {
    // A missing status becomes NaN and counts like 0: no refusal, only no post yet.
    const isRefused = Boolean(Number(answer.status_code));
    return isRefused ? { ...about, streams: [], unavailable: true } : null;
  }
  const { desc, author, video, images } = asRecord(post);
  const words = known({ title: blankless(desc), uploader: blankless(asRecord(author).nickname) });
  const streams = douyinStreams(asRecord(video));
  // Pictures count only without a stream, as a video post may carry images too.
  const isPhotoPost = streams.length === 0 && asList(images).length > 0;
  return { ...about, ...words, streams, ...(isPhotoPost && { isPhotoPost }) };
}

/**
 * Lists the rated versions first and the two plain addresses after them. Mirrors in one block
 * share its size and codec.
 */
function douyinStreams(video: Record<string, unknown>): VideoStream[] {
  const streamsAt = (block: unknown, about: Pick<VideoStream, "codec" | "bitrate">) => {
    const { url_list, ...sizes } = asRecord(block);
    // The block's own size wins over the video's: 720 by 1280 in a video of 1080 by 1920 stays 720
    // by 1280. A block without a size takes the video's.
    const size = { ...sizeOf(video), ...sizeOf(sizes) };
    // Addresses keep their scheme here: http stays http, and one without a scheme is dropped.
    const urls = asList(url_list).map(asText).filter(isWeb);
    return urls.map((url) => ({ url, ...size, ...about }));
  };
  const rates = asList(video.bit_rate).map(asRecord);
  return [
    ...rates.flatMap(({ play_addr, is_h265, codec_type, bit_rate }) => {
      // Either of the two fields is enough to mark h265; without them the stream counts as h264.
      const isNewer = is_h265 === 1 || is_h265 === true || codec_type === 1;
      const bitrate = known({ bitrate: Number(bit_rate) });
      return streamsAt(play_addr, { codec: isNewer ? "h265" : "h264", ...bitrate });
    }),
    ...streamsAt(video.play_addr_h264, { codec: "h264" }),
    ...streamsAt(video.play_addr, { codec: "h264" }),
  ];
}

/** Null when the state holds no post yet. */
export function extractKuaishouDetailFromState(
  pageUrl: string,
  state: unknown,
): PageVideoDetail | null {
  const streams: VideoStream[] = [];
  let title = "";
  let uploader = "";
  let hasPictures = false;
  // Tells whether the address could be used, so that callers can try another one when it couldn't.
  const add = (address: unknown, about: Omit<VideoStream, "url">) => {
    const url = asHttps(address);
    if (url) streams.push({ url, ...about });
    return url !== null;
  };

  // Reads an object before what lies in it, so outer words win over inner ones. Arrays aren't read
  // themselves but use up a level of depth. The limit also ends the walk in a state that refers to
  // itself.
  function visit(value: unknown, depth: number) {
    if (!value || typeof value !== "object" || depth > MAX_DEPTH) return;
    if (!Array.isArray(value)) read(value as Record<string, unknown>);
    for (const inner of Object.values(value)) visit(inner, depth + 1);
  }

  function read(found: Record<string, unknown>) {
    // The first text that isn't blank stays; objects visited later can't replace it.
    title ||= blankless(found.caption);
    uploader ||= blankless(found.userName) || blankless(asRecord(found.author).name);
    hasPictures ||= Boolean(found.atlas) && typeof found.atlas === "object";
    const about = { ...sizeOf(found), codec: found.photoUrl ? "h264" : "h265" } as const;
    // The second address is only tried when the first gave no stream.
    add(found.photoUrl, about) || add(found.photoH265Url, about);
    // The first of the two that is an array is taken, even an empty one.
    const mirrors = [found.mainMvUrls, found.main_mv_urls].find(Array.isArray) ?? [];
    for (const one of mirrors) {
      add(typeof one === "string" ? one : asRecord(one).url, { codec: "h264" });
    }
    const { h264, hevc } = asRecord(found.videoResource);
    for (const [block, codec] of [
      [h264, "h264"],
      [hevc, "h265"],
    ] as const) {
      const sets = asList(asRecord(block).adaptationSet).map(asRecord);
      for (const one of sets.flatMap((set) => asList(set.representation)).map(asRecord)) {
        const how = { ...sizeOf(one), ...known({ bitrate: Number(one.avgBitrate) }), codec };
        // Backup addresses carry the same size and bitrate as the main one.
        for (const address of [one.url, ...asList(one.backupUrl)]) add(address, how);
      }
    }
  }

  visit(state, 0);
  // Pictures alone are enough for a result; with neither streams nor pictures the page may still
  // be loading.
  if (streams.length === 0 && !hasPictures) return null;
  const about = { pageUrl, referer: KUAISHOU_HOME, ...known({ title, uploader }) };
  return { ...about, streams, ...(streams.length === 0 && { isPhotoPost: true }) };
}

/** Null when the state holds no post yet. */
export function extractXiaohongshuDetailFromState(
  pageUrl: string,
  state: unknown,
): PageVideoDetail | null {
  const notes = Object.values(asRecord(asRecord(asRecord(state).note).noteDetailMap));
  // Takes the first entry that holds a note; entries without one may stand before it.
  const entry = notes.map(asRecord).find(({ note }) => note && typeof note === "object");
  if (!entry) return null;
  const note = asRecord(entry.note);
  const { stream } = asRecord(asRecord(note.video).media);
  const { h264, h265, av1 } = asRecord(stream);
  const streams: VideoStream[] = [];
  // This order is the order of the streams, whatever order the state has them in.
  for (const [list, codec] of [
    [h264, "h264"],
    [h265, "h265"],
    [av1, "other"],
  ] as const) {
    for (const one of asList(list).map(asRecord)) {
      const how = { ...sizeOf(one), ...known({ bitrate: Number(one.videoBitrate) }), codec };
      // An address that can't be used becomes an empty list and so vanishes, while its neighbours
      // stay.
      const urls = [one.masterUrl, ...asList(one.backupUrls)].flatMap((url) => asHttps(url) ?? []);
      streams.push(...urls.map((url) => ({ url, ...how })));
    }
  }
  // Either the type or a list of images will do. A note with neither, and without streams, gives
  // null below.
  const isPhotoPost = note.type === "normal" || asList(note.imageList).length > 0;
  if (streams.length === 0 && !isPhotoPost) return null;
  const title = blankless(note.title) || blankless(note.desc);
  const words = known({ title, uploader: blankless(asRecord(note.user).nickname) });
  const about = { pageUrl, referer: XHS_HOME, ...words };
  return { ...about, streams, ...(streams.length === 0 && { isPhotoPost }) };
}

/** What a look into a post's page tells, on any site. */
export function extractPublicPageVideoDetail(opened: string, probe: PageProbe): PageVideoDetail {
  const pageUrl = probe.url || opened;
  // An address that can't be parsed gives null instead of an error: the host is then empty, no
  // site reader fits, and no referer is told.
  const page = URL.parse(pageUrl);
  const host = page?.hostname ?? "";
  // For Kuaishou the Apollo state goes first, and the initial state is only read when there is
  // none.
  const own = KUAISHOU_HOST_RE.test(host)
    ? extractKuaishouDetailFromState(pageUrl, probe.apolloState ?? probe.initialState)
    : XHS_HOST_RE.test(host)
      ? extractXiaohongshuDetailFromState(pageUrl, probe.initialState)
      : null;
  // When the site's reader finds no post, the page is still searched like any other.
  if (own) return own;

  // Sorted into a copy, so the probe's list keeps its order. Videos of unknown size count as 0 and
  // come last.
  const captured = probe.capturedMedia.toSorted((a, b) => b.bytes - a.bytes);
  // The video that the page names itself goes first, then those in its players, then the captured
  // ones. With captures of 0 and 9 bytes, the one of 9 is tried before the other.
  const urls = [probe.ogVideo, ...probe.videoSrcs, ...captured.map(({ url }) => url)]
    .flatMap((url) => asHttps(url) ?? [])
    .filter((url) => !IGNORED_CAPTURED_MEDIA_RE.test(url));
  if (urls.length > 0) {
    return {
      pageUrl,
      ...(page && { referer: `${page.origin}/` }),
      ...known({ title: blankless(probe.title) }),
      streams: urls.map((url) => ({ url, codec: "other" })),
    };
  }
  // The text is only judged when no video was found, since a page may ask for a sign-in and play
  // its video all the same.
  return { pageUrl, streams: [], ...wallIn(`${probe.title}\n${probe.text}`) };
}

/**
 * The order matters, as one page can match several: a test for humans is told before a sign-in,
 * and a removal last. A text that matches none adds nothing.
 */
function wallIn(sample: string): Partial<PageVideoDetail> {
  if (VERIFICATION_WALL_RE.test(sample)) return { verificationRequired: true };
  if (LOGIN_WALL_RE.test(sample)) return { loginRequired: true };
  return REMOVED_RE.test(sample) ? { unavailable: true } : {};
}
