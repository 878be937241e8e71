/*
 * These tests hold classifyInput to the exact object that it makes of commands, addresses, short
 * references, pasted text and local paths. Small helpers build the expected objects, and a table
 * pairs each text with one of them. The comparison is strict about keys, so an optional field that
 * doesn't apply must be absent, not present as undefined. Later tests look at how links are drawn
 * from prose and at which inputs are refused with an error.
 */
import assert from "node:assert/strict";
import test from "node:test";
import { classifyInput } from "./classify-source.ts";

/**
 * Forty hexadecimal digits pass for a full commit hash, so after "@" they are read as a ref and
 * not as a skill's name.
 */
const sha = "a".repeat(40);
const git = (owner: string, repo: string, more: object = {}) => ({
  kind: "github",
  owner,
  repo,
  ...more,
});
/**
 * A source from a command carries both fields, even when no shell tail was ignored; one from a
 * plain address has neither.
 */
const cli = (fromCliSnippet: string, ignoredShellTail = false) => ({
  fromCliSnippet,
  ignoredShellTail,
});
const web = (url: string, platform: string, more: object = {}) => {
  const { href, origin } = new URL(url);
  return { kind: "well-known-or-web", url: href, origin, platform, ...more };
};
const search = (query: string) => ({ kind: "search", query });

/**
 * An explicit --ref wins over the version behind "@". A plugin's market that is neither known nor
 * an owner/repo pair leaves only a search for the plugin, without the command's fields. A bare
 * domain is taken for an address here because an install command named it.
 */
const commands: [string, object][] = [
  [
    "npx -y skills add acme/tools --skill pdf && rm -rf x",
    git("acme", "tools", {
      skillSelector: "pdf",
      ...cli("npx -y skills add acme/tools --skill pdf && rm -rf x", true),
    }),
  ],
  [
    "$ CI=1 npx -p x skills@1 use acme/tools@1.2.0 --ref main",
    git("acme", "tools", {
      ref: "main",
      ...cli("$ CI=1 npx -p x skills@1 use acme/tools@1.2.0 --ref main"),
    }),
  ],
  [
    "clawhub install ann/grain",
    { kind: "clawhub", slug: "grain", owner: "ann", ...cli("clawhub install ann/grain") },
  ],
  [
    "claude plugin install pdf@anthropic-agent-skills",
    git("anthropics", "skills", {
      skillSelector: "pdf",
      ...cli("claude plugin install pdf@anthropic-agent-skills"),
    }),
  ],
  ["claude plugin install pdf@some-market", search("pdf")],
  [
    "skills add example.org",
    { ...web("https://example.org", "blog"), ...cli("skills add example.org") },
  ],
  [
    "skills add a/b --skill=ppt制作",
    git("a", "b", { skillSelector: "ppt制作", ...cli("skills add a/b --skill=ppt制作") }),
  ],
  ["skills remove x", search("skills remove x")],
];
/**
 * "example.com/tools" has the shape of owner/repo but becomes a search, because its first half
 * ends like a host. A link to SKILL.md names its folder, while a link to another file keeps the
 * address of the raw file.
 */
const places: [string, object][] = [
  [`acme/tools@${sha}`, git("acme", "tools", { ref: sha })],
  ["acme/tools.git@video-notes", git("acme", "tools", { skillSelector: "video-notes" })],
  ["example.com/tools", search("example.com/tools")],
  [
    "https://github.com/acme/tools/blob/main/a/b/SKILL.md",
    git("acme", "tools", { ref: "main", subpath: "a/b" }),
  ],
  [
    "https://www.github.com/acme/tools/blob/main/README.md",
    git("acme", "tools", {
      ref: "main",
      rawFileUrl: "https://raw.githubusercontent.com/acme/tools/main/README.md",
    }),
  ],
  ["https://github.com/acme/tools/tree/v1", git("acme", "tools", { ref: "v1" })],
  [
    "https://gist.github.com/ann/0123456789abcdef",
    { kind: "gist", gistId: "0123456789abcdef", owner: "ann" },
  ],
  [
    "https://skills.sh/acme/tools/pdf",
    { kind: "skills-sh", owner: "acme", repo: "tools", skillSelector: "pdf" },
  ],
  ["https://clawhub.ai/ann/skills/grain", { kind: "clawhub", slug: "grain", owner: "ann" }],
  ["clawhub:grain", { kind: "clawhub", slug: "grain" }],
  ["https://example.org/a.TGZ", { kind: "archive-url", url: "https://example.org/a.TGZ" }],
  ["https://notion.site/a", web("https://notion.site/a", "blog")],
  [
    "https://old.reddit.com/r/a#@storyboard",
    web("https://old.reddit.com/r/a#@storyboard", "reddit", { skillSelector: "storyboard" }),
  ],
  ["film grain", search("film grain")],
];
for (const [text, source] of [...commands, ...places]) {
  test(`"${text}" names its place`, () => assert.deepEqual(classifyInput(text), source));
}

// Results are ordered by kind, not by place in the text. The bracket and full stop after the first
// link aren't part of it.
test("what is pasted is read for links, skills first", () => {
  const text =
    "See https://example.org/a).\nThen `npx skills add acme/tools` or https://skills.sh/a/b";
  assert.deepEqual(classifyInput(text), {
    kind: "pasted-prose",
    text,
    extractedLinks: [
      { url: "https://skills.sh/a/b", kind: "skills-sh" },
      { url: "npx skills add acme/tools", kind: "cli-snippet" },
      { url: "https://example.org/a", kind: "other" },
    ],
  });
});

// Full-width punctuation, kana and the corner bracket end a link, but Chinese characters within a
// path stay in it and come back percent-encoded.
test("links end where a Chinese, Japanese or Korean sentence goes on without a blank", () => {
  const text =
    "装https://a.example/b。然后\nhttps://a.example/cです\n「https://a.example/d」を見て\nhttps://a.example/技能/字幕";
  const found = classifyInput(text);
  // Narrows the union, without which extractedLinks couldn't be read below.
  assert.ok(found.kind === "pasted-prose");
  const urls = found.extractedLinks.map(({ url }) => url);
  assert.deepEqual(
    urls,
    ["b", "c", "d", "技能/字幕"].map((name) => encodeURI(`https://a.example/${name}`)),
  );
});

test("a file of this computer counts only when the creator picked an archive", () => {
  const picked = { allowLocalFile: true };
  const local = { kind: "local-archive", localPath: "/a/b.skill" };
  assert.deepEqual(classifyInput("/a/b.skill", picked), local);
  // At 208 characters this is over the limit of 160 for a single name, and it holds a blank. It
  // must still be read as a path, not as pasted prose.
  const deep = `/${"long/".repeat(40)}a b.zip`;
  assert.deepEqual(classifyInput(deep, picked), { kind: "local-archive", localPath: deep });
  for (const [text, options] of [
    ["/a/b.skill", {}],
    ["/a/b.md", picked],
    ["file:///b.zip", picked],
  ] as const) {
    assert.throws(() => classifyInput(text, options), { code: "local_path_forbidden" });
  }
  assert.throws(() => classifyInput("http://example.org"), { code: "ssrf_blocked" });
});
