/*
 * Feeds small made-up answers and page states to the readers of page-details.ts and compares whole
 * results, so a member too many fails as well as one too few. Three tests cover the sites that
 * have a reader of their own, a table covers the general look at a page, and the last test checks
 * the order in which streams are tried.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import {
  extractDouyinDetailFromPayload,
  extractKuaishouDetailFromState,
  extractPublicPageVideoDetail,
  extractXiaohongshuDetailFromState,
  type PageProbe,
  type VideoStream,
} from "./page-details.ts";
import { pickDouyinStream } from "./pick-streams.ts";

const PAGE = "https://a.example/post";
const referer = (site: string) => `https://www.${site}.com/`;

test("a Douyin post's streams each know their size and codec", () => {
  // The blob address stands in each list to show that only web addresses become streams.
  const played = (url: string, size = {}) => ({ url_list: [url, "blob:x"], ...size });
  const post = {
    desc: " Sea ",
    author: { nickname: "Mei" },
    video: {
      width: 1080,
      height: 1920,
      bit_rate: [
        { bit_rate: 900, is_h265: 1, play_addr: played("http://v.example/1") },
        { codec_type: 1, play_addr: played("https://v.example/2", { width: 720, height: 1280 }) },
      ],
      play_addr: played("https://v.example/3"),
    },
  };
  const size = { width: 1080, height: 1920 };
  // The first and third stream have no size of their own and take the video's; the second keeps
  // its 720 by 1280.
  assert.deepEqual(extractDouyinDetailFromPayload(PAGE, { aweme_detail: post }), {
    pageUrl: PAGE,
    referer: referer("douyin"),
    title: "Sea",
    uploader: "Mei",
    streams: [
      { url: "http://v.example/1", ...size, codec: "h265", bitrate: 900 },
      { url: "https://v.example/2", width: 720, height: 1280, codec: "h265" },
      { url: "https://v.example/3", ...size, codec: "h264" },
    ],
  });
  const about = { pageUrl: PAGE, referer: referer("douyin"), streams: [] };
  const photos = { aweme_detail: { images: [1], video: {} } };
  assert.deepEqual(extractDouyinDetailFromPayload(PAGE, photos), { ...about, isPhotoPost: true });
  // Without a post, a status other than 0 means that it is unavailable.
  const gone = { aweme_detail: null, status_code: 10 };
  assert.deepEqual(extractDouyinDetailFromPayload(PAGE, gone), { ...about, unavailable: true });
  // With no answer yet, or a status of 0, the result is null, which tells the caller that a post
  // may still come.
  for (const early of [undefined, "", { status_code: 0 }]) {
    assert.equal(extractDouyinDetailFromPayload(PAGE, early), null);
  }
});

test("a Kuaishou page's state is searched, but not without end", () => {
  // Holds one address of each form: without a scheme, as a plain text, inside an object and in an
  // adaptation set. All come out as https.
  const video = {
    caption: "Sea",
    photoUrl: "//k.example/1",
    width: 720,
    height: 1280,
    mainMvUrls: ["http://k.example/2", { url: "https://k.example/3" }],
    videoResource: {
      hevc: { adaptationSet: [{ representation: [{ url: "http://k.example/4", avgBitrate: 8 }] }] },
    },
  };
  // The author lies in another object than the video; the search puts the two together.
  const found = extractKuaishouDetailFromState(PAGE, { a: [{ author: { name: "Mei" } }, video] });
  assert.deepEqual(found, {
    pageUrl: PAGE,
    referer: referer("kuaishou"),
    title: "Sea",
    uploader: "Mei",
    streams: [
      { url: "https://k.example/1", width: 720, height: 1280, codec: "h264" },
      { url: "https://k.example/2", codec: "h264" },
      { url: "https://k.example/3", codec: "h264" },
      { url: "https://k.example/4", bitrate: 8, codec: "h265" },
    ],
  });
  // Wraps the video in so many objects. At depth 8 it is still read, with all four streams, and at
  // 9 it is out of reach.
  const deep = (levels: number): unknown => (levels ? { in: deep(levels - 1) } : video);
  assert.equal(extractKuaishouDetailFromState(PAGE, deep(8))?.streams.length, 4);
  assert.equal(extractKuaishouDetailFromState(PAGE, deep(9)), null);
  // An atlas marks a post of pictures even when it is empty.
  assert.equal(extractKuaishouDetailFromState(PAGE, { atlas: {} })?.isPhotoPost, true);
});

test("a Xiaohongshu note has a video, pictures or nothing yet", () => {
  // The empty entry before the real one has no note and must be skipped.
  const read = (note: object) =>
    extractXiaohongshuDetailFromState(PAGE, { note: { noteDetailMap: { a: {}, b: { note } } } });
  const h264 = [{ masterUrl: "http://x.example/1", backupUrls: ["http://x.example/2"], width: 9 }];
  const av1 = [{ masterUrl: "http://x.example/3", videoBitrate: 5 }];
  // The blank title gives way to the description, and h264 comes out first although av1 is written
  // first.
  const note = { title: " ", desc: "Sea", video: { media: { stream: { av1, h264 } } } };
  assert.deepEqual(read(note), {
    pageUrl: PAGE,
    referer: referer("xiaohongshu"),
    title: "Sea",
    streams: [
      { url: "https://x.example/1", width: 9, codec: "h264" },
      { url: "https://x.example/2", width: 9, codec: "h264" },
      { url: "https://x.example/3", bitrate: 5, codec: "other" },
    ],
  });
  assert.equal(read({ type: "normal" })?.isPhotoPost, true);
  // The note says it is a video but has no stream, so it counts as not loaded yet.
  assert.equal(read({ type: "video" }), null);
});

/**
 * A look that found nothing; each row below changes only what it is about.
 */
const probe: PageProbe = { url: PAGE, title: "", text: "", videoSrcs: [], capturedMedia: [] };
/**
 * In the first row the page's named video leads and the captured ones follow by size: 9 bytes
 * before 0, while the placeholder is dropped despite its 99. Its sign-in text doesn't count,
 * because videos were found. The second row holds both walls, and the test for humans wins.
 */
const pages: [what: string, probe: Partial<PageProbe>, told: object][] = [
  [
    "its videos, the largest first",
    {
      ogVideo: "//a.example/0.mp4",
      text: "请先登录",
      capturedMedia: [
        { url: "https://a.example/1.mp4", bytes: 0 },
        { url: "https://a.example/2.mp4", bytes: 9 },
        { url: "https://a.example/placeholder.mp4", bytes: 99 },
      ],
    },
    {
      referer: "https://a.example/",
      streams: [0, 2, 1].map((n) => ({ url: `https://a.example/${n}.mp4`, codec: "other" })),
    },
  ],
  [
    "a test for humans before a sign-in",
    { text: "验证码 请先登录" },
    { verificationRequired: true },
  ],
  ["a sign-in", { title: "Log in to Instagram" }, { loginRequired: true }],
  ["that it was removed", { text: "作品不存在" }, { unavailable: true }],
  ["nothing", {}, {}],
];
for (const [what, found, told] of pages) {
  test(`a public page shows ${what}`, () => {
    const detail = extractPublicPageVideoDetail(PAGE, { ...probe, ...found });
    assert.deepEqual(detail, { pageUrl: PAGE, streams: [], ...told });
  });
}

test("what plays everywhere and fits is fetched first", () => {
  // Sizes are upright: a width of 1080 gives a height of 1920. A zero leaves the size or bitrate
  // out, as sites do that don't tell it.
  const stream = (url: string, codec: VideoStream["codec"], width = 0, bitrate = 0) => ({
    url,
    codec,
    ...(width && { width, height: (width * 16) / 9 }),
    ...(bitrate && { bitrate }),
  });
  const offered = [
    stream("http://v/newer", "h265", 1080),
    stream("http://v/720", "h264", 720),
    stream(" http://v/1080 ", "h264", 1080, 2000),
    stream("http://v/1080-best", "h264", 1080, 3000),
    stream("http://v/2160", "h264", 2160),
    stream("http://v/unknown", "h264"),
    stream("http://v/other", "other"),
    stream("http://v/1080", "h264", 1080),
    stream("ftp://v/1", "h264"),
  ];
  // Nine streams go in and seven come out: the ftp address is dropped, and the two 1080 addresses
  // are one once the blanks are trimmed. H264 within the limit leads, larger and richer first,
  // then the unknown size, then 2160, which is too large. Other codecs follow, with h265 last.
  assert.deepEqual(
    pickDouyinStream(offered, 1080).map(({ url }) => url.slice("http://v/".length)),
    ["1080-best", "1080", "720", "unknown", "2160", "other", "newer"],
  );
});
