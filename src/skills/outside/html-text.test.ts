/*
 * Runs the page readers over small hand-made pages and compares exact results, then over pages of
 * a megabyte built to be slow. The table drives one test for each row; the tests after it cover
 * decoding, links and regions. The last test asserts nothing about results, so only its running
 * time tells.
 */
import assert from "node:assert/strict";
import test from "node:test";
import {
  decodeHtmlEntities,
  extractBodyHrefs,
  pickPrimaryHtmlRegion,
  stripTagsToText,
  titleOf,
} from "./html-text.ts";

const pages: [name: string, html: string, text: string][] = [
  ["paragraphs", "<h1>A</h1><p>b<br/>c &amp; d</p>\n\n\n<p>e  f</p>", "A\nb\nc & d\n\ne f"],
  ["a list", "<ul><li>a</li><li class='x'>b</li></ul>", "- a\n- b"],
  ["what nobody reads", "a<script>if (a<b) {}</script><style>x</style>b", "a b"],
  [
    "code with a sign in it",
    "<pre>if a &lt; b:<br>  <b>go</b></pre><p>c > d</p>",
    "```\nif a < b:\ngo\n```\n\nc > d",
  ],
  ["a sign that is no tag", "1 < 2 and <b>more</b>", "1 < 2 and more"],
];
for (const [name, html, text] of pages) {
  test(`a page with ${name}`, () => assert.equal(stripTagsToText(html), text));
}

test("references are read as pages write them", () => {
  // The ampersand is decoded first, so its leftover becomes a less-than sign in the next step.
  // Codes 0 and 0x110000 yield nothing, 65 and hex 42 yield A and B, and the unlisted name stays
  // as it was.
  assert.equal(decodeHtmlEntities("&amp;lt; &#0;&#x110000;&#65;&#X42; &eacute;"), "< AB &eacute;");
});

test("a page's links and its article are found", () => {
  const html = `<head><a href="/no">no</a></head><body><a class=x href='/a?b=1&amp;c=2'> <i>A</i>
    link</a><a href="#top">up</a><a href=b.md></a><article>${"x".repeat(101)}</article></body>`;
  assert.deepEqual(extractBodyHrefs(html), [
    { url: "/a?b=1&c=2", label: "A link" },
    { url: "b.md" },
  ]);
  assert.equal(pickPrimaryHtmlRegion(html), "x".repeat(101));
  // One character is too short for an article, so the whole body is returned, tags included.
  assert.equal(
    pickPrimaryHtmlRegion("<body>a<article>b</article></body>"),
    "a<article>b</article>",
  );
});

test("no page takes long, however it was made", () => {
  const openers = [
    "<",
    "<a ",
    '<a href="',
    "<pre>",
    "<script",
    "<script>",
    " ",
    "\t",
    "\n ",
    "&#",
    "&",
    "<div id=",
    '<div id="js_content" ',
    ' id="js_content"',
    "<meta ",
    "<li",
    "</a",
    "<!--",
  ];
  for (const opener of openers) {
    const many = opener.repeat(Math.ceil((1024 * 1024) / opener.length));
    // The repeated opener is tried bare, inside an unfinished tag, and with one closing bracket at
    // the very end.
    for (const html of [many, `<div${many}`, `${many}>`]) {
      stripTagsToText(html);
      extractBodyHrefs(html);
      pickPrimaryHtmlRegion(html);
      titleOf(html);
    }
  }
});
