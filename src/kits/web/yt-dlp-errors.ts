/*
 * Turns the error output of a failed video download into a YtDlpError, which carries a kind for
 * code to branch on and a message to show. The output is first cut down to the complaint itself,
 * then tried against a Douyin rule that depends on the host, then against an ordered table of
 * patterns. When nothing fits, the kind is other and the message is taken from the complaint's own
 * last error line.
 */
import { DOUYIN_HOST_RE } from "./video-sites.ts";

export type YtDlpErrorKind =
  | "douyin_cookies"
  | "too_large"
  | "verification"
  | "empty_media"
  | "auth"
  | "unavailable"
  | "unsupported"
  | "network"
  | "other";

export const TOO_LARGE = "the video is larger than 2 GB";
const MESSAGE_LENGTH = 260;

/** Why the program gave no video, as the agent is told. */
export class YtDlpError extends Error {
  readonly ytDlpKind: YtDlpErrorKind;
  constructor(kind: YtDlpErrorKind, message: string) {
    super(message);
    this.ytDlpKind = kind;
  }
}

/**
 * A bare 403 counts only together with a Douyin host; the table below has no pattern for it, so
 * elsewhere it ends as other.
 */
const DOUYIN_WANTS_A_BROWSER = /fresh cookies|http error 403|failed to download web detail/i;

/** The first that fits decides. */
const KINDS: [kind: YtDlpErrorKind, words: RegExp, message: string][] = [
  ["too_large", /max-filesize/i, TOO_LARGE],
  [
    "verification",
    /captcha|verify you are human|confirm you.?re not a bot|人机验证|安全验证/i,
    "verification_required: this site asked for human verification; ask the creator to download the video locally and share the file.",
  ],
  [
    "empty_media",
    /empty media response/i,
    "sign_in_required: this post returned no public media without sign-in; ask the creator to provide the local video file.",
  ],
  [
    "auth",
    /sign in to confirm|login required|requires authentication|private video|members-only|only available to registered|only works when logged-in|cookies|请先登录|登录后/i,
    "sign_in_required: this video requires sign-in or is private; ask the creator to provide the local video file.",
  ],
  [
    "unavailable",
    /video unavailable|this video is not available|has been removed|404|not found|geo-restricted|not available in your country/i,
    "video_unavailable: this video is unavailable, deleted, or region-restricted.",
  ],
  [
    "unsupported",
    /unsupported url|no video formats found/i,
    "unsupported_url: no downloadable video was found at this address.",
  ],
  [
    "network",
    /timed out|unable to download webpage(?!: http error)|temporary failure|enotfound|econnrefused|econnreset|network is unreachable|ssl|connection aborted/i,
    "network_error: could not reach the video site; check the network connection and try again.",
  ],
];

/** Reads what the program complained of as it fetched something from a host. */
export function classifyYtDlpError(stderr: string, host: string): YtDlpError {
  // What ffmpeg writes before that is no complaint, and its figures may look like one. After it the
  // program may tell where in its own files it failed.
  const from = stderr.slice(Math.max(0, stderr.search(/^ERROR:/im)));
  // The limit of 1 keeps just the piece before the first traceback line, so a path such as ssl.py
  // can't pass for a network failure.
  const [text = ""] = from.trim().split(/\n(?: {2}File "|Traceback )/, 1);
  // This has to come before the table, whose auth pattern would also match "fresh cookies".
  if (DOUYIN_HOST_RE.test(host) && DOUYIN_WANTS_A_BROWSER.test(text)) {
    const message = "Douyin requires a browser session for public video details.";
    return new YtDlpError("douyin_cookies", message);
  }
  // Order matters: "Sign in to confirm you’re not a bot. Use --cookies" fits both verification and
  // auth, and verification stands first.
  const found = KINDS.find(([, words]) => words.test(text));
  return found ? new YtDlpError(found[0], found[2]) : new YtDlpError("other", lastWords(text));
}

function lastWords(text: string): string {
  const lines = text.split(/\r?\n/).filter((line) => line.trim());
  // The last ERROR line wins over later lines without that prefix; with no such line, the last
  // line that isn't blank is used.
  const last = lines.findLast((line) => /^ERROR:/i.test(line)) ?? lines.at(-1) ?? "";
  const words = last.replace(/^ERROR:\s*/i, "").trim();
  // Empty output, or a bare "ERROR:", leaves no words and gets the fixed sentence.
  return words.slice(0, MESSAGE_LENGTH) || "the video could not be downloaded";
}
