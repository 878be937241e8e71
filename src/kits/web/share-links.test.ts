/*
 * Checks the three steps from a shared text to a usable video address: finding the link in the
 * text, bringing an address into its one canonical form, and following short links. The first two
 * run from tables, one test for each row. The last uses a made-up web of redirects, with `fetch`
 * and `check` passed in, so no request leaves the machine and the requests can be counted.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { canonicalizeVideoUrl, expandShortUrl, extractVideoUrl } from "./share-links.ts";

const texts: [text: string, url: string | null][] = [
  ["7.99 复制打开抖音 https://v.douyin.com/iAbC_d/ 看看，好！", "https://v.douyin.com/iAbC_d/"],
  ["看 https://v.kuaishou.com/3xY，很好", "https://v.kuaishou.com/3xY"],
  ["(see https://a.example/b_(c))", "https://a.example/b_(c)"],
  ["([https://a.example/b])。", "https://a.example/b"],
  ["看《https://youtu.be/a_B-9》！", "https://youtu.be/a_B-9"],
  ["https://a.example/영상/2026가을-여행.mp4", "https://a.example/영상/2026가을-여행.mp4"],
  ["https://a.example/می\u200cخواهم.mp4", "https://a.example/می\u200cخواهم.mp4"],
  ["v.douyin.com/x1 and HTTPS://b.example/2.", "HTTPS://b.example/2"],
  ["watch youtu.be/dQw4!", "https://youtu.be/dQw4"],
  ["www.douyin.com", null],
  ["  ", null],
];
for (const [text, url] of texts) {
  test(`the link in "${text}"`, () => assert.equal(extractVideoUrl(text), url));
}

const NOTE = "64f1a2b3c4d5e6f708192a3b";
/**
 * The third entry holds what is returned beside `url`. Rows without it expect nothing more, so a
 * site that is wrongly marked as Douyin or Kuaishou fails the comparison.
 */
const addresses: [from: string, to: string, mark?: object][] = [
  [
    "https://www.iesdouyin.com/share/video/7312345678901234567/?region=CN",
    "https://www.douyin.com/video/7312345678901234567",
    { douyin: { id: "7312345678901234567", isNote: false } },
  ],
  [
    "https://www.douyin.com/note/7312345678?modal_id=1234567",
    "https://www.douyin.com/video/7312345678",
    { douyin: { id: "7312345678", isNote: true } },
  ],
  // The same path on another site is no post of this one.
  [
    "https://www.tiktok.com/@a/video/7312345678901234567",
    "https://www.tiktok.com/@a/video/7312345678901234567",
  ],
  ["https://a.example/photo/3xabcdefgh", "https://a.example/photo/3xabcdefgh"],
  [
    "https://v.m.chenzhongtech.com/fw/photo/3xabcdefgh?fid=1",
    "https://www.kuaishou.com/short-video/3xabcdefgh",
    { kuaishou: { id: "3xabcdefgh" } },
  ],
  ["https://www.kuaishou.com/brilliant", "https://www.kuaishou.com/brilliant", { kuaishou: {} }],
  [
    `https://www.xiaohongshu.com/user/profile/5f/${NOTE}?xsec_source=pc&a=1&xsec_token=AB%3D`,
    `https://www.xiaohongshu.com/explore/${NOTE}?xsec_token=AB%3D&xsec_source=pc`,
  ],
  [
    `https://m.xiaohongshu.com/discovery/item/${NOTE}?a=1`,
    `https://www.xiaohongshu.com/discovery/item/${NOTE}`,
  ],
  [
    `https://www.xiaohongshu.com/explore/${NOTE}?a=1`,
    `https://www.xiaohongshu.com/explore/${NOTE}?a=1`,
  ],
  ["https://m.bilibili.com/video/BV1x?p=3&from=a", "https://www.bilibili.com/video/BV1x?p=3"],
  ["https://weibo.com/Detail/4991", "https://m.weibo.cn/detail/4991"],
  ["https://m.tiktok.com/v/731.html", "https://www.tiktok.com/@_/video/731"],
];
for (const [from, to, mark = {}] of addresses) {
  test(`the one address of ${from}`, () => {
    const { url, ...marks } = canonicalizeVideoUrl(new URL(from));
    assert.deepEqual([url.href, marks], [to, mark]);
  });
}

test("a share link is followed as far as it must, and each step is checked", async () => {
  // Each key redirects to its value. "/reel/C1" must be resolved against the address that sent it,
  // "/1" leads back to itself, and the empty one stands for a redirect without a location.
  const leads: Record<string, string> = {
    "https://t.cn/a": "https://v.douyin.com/b",
    "https://v.douyin.com/b": "https://www.iesdouyin.com/share/video/7312345678/",
    "https://www.instagram.com/share/r": "/reel/C1",
    "https://b23.tv/home": "http://192.168.0.1/",
    "https://t.co/1": "/1",
    "https://t.co/dead": "",
  };
  // Notes each request, so that the test can tell an address that was asked from one that was
  // returned untouched.
  const asked: string[] = [];
  const fetch = async (url: string) => {
    asked.push(url);
    const location = leads[url];
    return new Response(null, { status: 302, headers: location ? { location } : {} });
  };
  // Stands in for the check of public addresses and refuses the one private target in `leads`.
  async function check(address: string) {
    if (address.includes("192.168")) throw new Error("not public");
    return new URL(address);
  }
  const follow = async (address: string, signal = new AbortController().signal) =>
    (await expandShortUrl(address, { fetch, check, signal })).href;

  assert.equal(await follow("https://t.cn/a"), "https://www.iesdouyin.com/share/video/7312345678/");
  assert.equal(
    await follow("https://www.instagram.com/share/r"),
    "https://www.instagram.com/reel/C1",
  );
  assert.equal(await follow("https://t.co/dead"), "https://t.co/dead");
  // The short link itself passes the check; the error comes from the address it leads to.
  await assert.rejects(follow("https://b23.tv/home"), /not public/);
  asked.length = 0;
  assert.equal(await follow("https://t.co/1"), "https://t.co/1");
  // A link that leads to itself is given up after five requests, and the address reached by then
  // is returned rather than an error.
  assert.equal(asked.length, 5);
  // Here "t.co" is in the path and not the host, so nothing is asked.
  assert.equal(await follow("https://a.example/t.co"), "https://a.example/t.co");
  await assert.rejects(follow("https://t.co/1", AbortSignal.abort()), /^Error: cancelled: the/);
  // The count is still five: neither the ordinary address nor the call with an aborted signal made
  // a request.
  assert.equal(asked.length, 5);
});
