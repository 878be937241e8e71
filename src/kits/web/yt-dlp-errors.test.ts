/*
 * Runs sample error output through classifyYtDlpError, one test per row, and checks both the kind
 * and the message that come back.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { classifyYtDlpError, type YtDlpErrorKind } from "./yt-dlp-errors.ts";

/**
 * Rows come in pairs where a small difference decides: the same 403 is douyin_cookies on one host
 * and other on the next. The bitrate 4043 contains 404, and the File line holds both ssl and 404,
 * so those rows fail if text around the complaint is matched too.
 */
const complaints: [stderr: string, host: string, kind: YtDlpErrorKind, words?: RegExp][] = [
  ["ERROR: [x] HTTP Error 403: Forbidden", "www.douyin.com", "douyin_cookies"],
  ["ERROR: [x] HTTP Error 403: Forbidden", "a.example", "other", /^\[x\] HTTP Error 403/],
  [
    "ERROR: [x] 1: Unable to download webpage: HTTP Error 403: Forbidden (caused by x)",
    "a.example",
    "other",
    /HTTP Error 403: Forbidden/,
  ],
  ["ERROR: [x] 1: Unable to download webpage: <urlopen error x>", "a.example", "network"],
  ["ERROR: Sign in to confirm you’re not a bot. Use --cookies", "a.example", "verification"],
  ["ERROR: Private video. Sign in", "a.example", "auth"],
  // A film's rate, before the complaint.
  ["frame=1 bitrate=4043 kb/s\nERROR: [x] Connection aborted", "a.example", "network"],
  ["frame=1 bitrate=4043 kb/s\nERROR: odd thing", "a.example", "other", /^odd thing$/],
  ['ERROR: odd\n  File "/usr/lib/ssl.py", line 404', "a.example", "other", /^odd$/],
  ["ERROR: Unsupported URL: https://a.example", "a.example", "unsupported"],
  ["", "a.example", "other", /^the video could not be downloaded$/],
  [`first\n${"x".repeat(400)}`, "a.example", "other", /^x{260}$/],
];
// A row without its own pattern falls back to /./, which still demands a message that isn't empty.
for (const [stderr, host, kind, words = /./] of complaints) {
  test(`a complaint about ${host}: ${stderr.slice(0, 60)}`, () => {
    const { ytDlpKind, message } = classifyYtDlpError(stderr, host);
    assert.equal(ytDlpKind, kind);
    assert.match(message, words);
  });
}
