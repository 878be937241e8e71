/*
 * Checks how an address becomes the text, links and login-wall verdict of a page. The first tests
 * publish hosts with handlers and read them through extractSkillPage with its default
 * dependencies, so a browser may take part. The test of posts hands in listed replies and a
 * renderer that yields nothing. Those of walls and of running time call the plain functions
 * without fetching.
 */
import assert from "node:assert/strict";
import { after, test } from "node:test";
import { point, publish } from "../../../tests/public-web.ts";
import { skillWeb } from "../../../tests/skill-web.ts";
import { closeNamedSessions } from "../../platform/browser/named-session.ts";
import { defaultSession } from "../../platform/browser/session.ts";
import { detectLoginWall } from "./login-wall.ts";
import { extractFromHtml, extractSkillPage, looksLikeEmptySpaShell } from "./skill-page.ts";

after(async () => {
  await closeNamedSessions();
  await defaultSession.close();
});

test("a page that its scripts fill is read as it then stands, whatever they forge", async () => {
  publish("app.example", (_request, response) => {
    response.setHeader("content-type", "text/html");
    // The script sets innerHTML, so the less-than sign has to arrive there as an entity. Once the
    // page is filled, the script forges built-ins that a reader inside the page might call, and
    // none of that may show in the result.
    response.end(
      `<title>Grain</title><div id="root"></div><script type="module">
      root.innerHTML = '<article><p>First.</p><p>Second.</p><pre>a  < b</pre>' +
        '<a href="https://github.com/ann/looks">Get it</a></article>';
      JSON.stringify = Array.prototype.push = () => "forged";
      Object.defineProperty(HTMLElement.prototype, "innerText", { get: () => "forged" });
    </script>`.replace("a  < b", "a  &lt; b"),
    );
  });
  const page = await extractSkillPage("https://app.example/post");
  assert.deepEqual(page, {
    url: "https://app.example/post",
    title: "Grain",
    text: "First.\n\nSecond.\n\n```\na  < b\n```\n\nGet it",
    textTruncated: false,
    extractedLinks: [{ url: "https://github.com/ann/looks", kind: "github", label: "Get it" }],
    loginWall: false,
    tier: "tier2-offscreen",
  });
});

test("a page in an older character set is read as its readers see it", async () => {
  publish("old.example", (_request, response) => {
    response.setHeader("content-type", "text/html; charset=euc-kr");
    // Under latin1 an escape such as \xc7 becomes one byte. These bytes are not valid UTF-8, so
    // pageOf calls the page a shell and leaves it to the browser, which goes by the charset.
    response.end(Buffer.from("<title>\xc7\xd1\xb1\xb9</title><p>\xb0\xa1\xc0\xbb", "latin1"));
  });
  const { title, text } = await extractSkillPage("https://old.example/");
  assert.deepEqual([title, text], ["한국", "가을"]);
});

test("an address that leads inside ends it all, also by a redirect or a name that has moved", async () => {
  publish("moved.example", (_request, response) => {
    response.writeHead(302, { location: "https://inside.example/" }).end();
  });
  point("inside.example", "127.0.0.1");
  for (const address of ["https://inside.example/", "https://moved.example/", "https://[::1]/"]) {
    await assert.rejects(extractSkillPage(address), { code: "ssrf_blocked" }, address);
  }
  publish("frame.example", (_request, response) => {
    response.setHeader("content-type", "text/html");
    response.end(`<div id="app"></div><script>location = "https://inside.example/"</script>`);
  });
  // The script leaves for the inner address only once it runs in a browser. Either the refusal's
  // code comes back or a page without text; the code of another error has no text field and fails
  // the assertion.
  const read = await extractSkillPage("https://frame.example/").catch(({ code }) => code);
  assert.ok(read === "ssrf_blocked" || read.text === "", JSON.stringify(read));
});

test("posts are read from what their sites tell programs", async () => {
  const post = "https://www.reddit.com/r/film/comments/a1/grain/";
  const comment = (author: string, body: string) => ({ data: { author, body } });
  const data = {
    title: "Grain",
    author: "ann",
    selftext: "Use it.",
    url_overridden_by_dest: "https://github.com/ann/looks",
  };
  // The slash at the end of the post is cut so that .json follows grain directly.
  const web = skillWeb({
    [`${post.slice(0, -1)}.json?raw_json=1`]: JSON.stringify([
      { data: { children: [{ data }] } },
      { data: { children: [comment("bob", "No."), comment("ann", "Softly.")] } },
    ]),
    "https://x.com/ann/status/13": { status: 302 },
    "https://publish.twitter.com/oembed?omit_script=1&url=https%3A%2F%2Fx.com%2Fann%2Fstatus%2F12":
      JSON.stringify({ html: "<p>Add grain</p>", author_name: "Ann" }),
  });
  const deps = { ...web.deps, renderOffscreen: async () => null };
  const reddit = await extractSkillPage(post, deps);
  // Bob's comment is left out, since he didn't write the post.
  assert.equal(
    reddit.text,
    "# Grain\n\nUse it.\n\nLinked URL: https://github.com/ann/looks\n\n\n## Author comment\nSoftly.",
  );
  const tweet = await extractSkillPage("https://x.com/ann/status/12", deps);
  assert.deepEqual([tweet.title, tweet.text], ["Post by Ann", "Add grain"]);
  // Status 13 has no oEmbed reply here and rendering gives null, so an empty page told as a wall
  // comes back instead of an error.
  const walled = await extractSkillPage("https://x.com/ann/status/13", deps);
  assert.deepEqual([walled.text, walled.loginWall], ["", true]);
});

/**
 * Length counts as well as words: 立即登录 alone is a wall, but not with 1000 letters after it, while
 * 扫码登录 is one even then.
 */
const walls: [url: string, text: string, isWall: boolean][] = [
  ["https://www.xiaohongshu.com/a", `扫码登录${"a".repeat(1000)}`, true],
  ["https://www.xiaohongshu.com/a", `立即登录${"a".repeat(1000)}`, false],
  ["https://www.xiaohongshu.com/a", "立即登录", true],
  ["https://a.example/", "solve this captcha", true],
  ["https://a.example/", "solve these captchas", false],
  ["https://a.example/", `captcha ${"a".repeat(240)}`, false],
];
for (const [url, text, isWall] of walls) {
  test(`${text.slice(0, 25)} at ${url} is ${isWall ? "a" : "no"} wall`, () => {
    assert.equal(detectLoginWall({ url, title: "", text }), isWall);
  });
}

test("a page made to take long doesn't", () => {
  const bytes = 2 * 1024 * 1024;
  for (const piece of [
    "<meta property='og:title' ",
    "<title>",
    "<script type ",
    " id = ",
    "<pre>",
  ]) {
    // Openings that find no end make a scan that starts afresh at each of them take quadratic
    // time.
    const html = piece.repeat(bytes / piece.length);
    const before = process.threadCpuUsage(); // a clock would count other programs' time too
    const page = extractFromHtml("https://a.example/", html);
    // Ten characters stay under the limit of 200, so the search for shell signs does run over the
    // 2 MiB.
    looksLikeEmptySpaShell(html, page.text.slice(0, 10));
    const { user, system } = process.threadCpuUsage(before);
    // In microseconds, so both calls together get five seconds of this thread's time.
    assert.ok(user + system < 5_000_000, piece);
  }
});
