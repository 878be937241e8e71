/*
 * These tests run fetchExternalSource against a web held in memory, where skillWeb maps addresses
 * to canned answers and records in web.asked what was requested. An address without an entry
 * answers as HTTP 404, so a test steers the path taken by what it leaves out as much as by what it
 * lists. The successful cases go through textsOf, which makes file contents comparable, and the
 * refused ones share one table at the end that checks both the error and the requests made.
 */
import assert from "node:assert/strict";
import { createHash } from "node:crypto";
import test from "node:test";
import { packedRepo, skillWeb } from "../../../tests/skill-web.ts";
import { fetchExternalSource } from "./fetch-source.ts";
import type { FetchedSkillFiles, SkillSourceResult } from "./fetched-skill.ts";

/**
 * Forty hex digits, the length of a full Git commit id.
 */
const SHA = "ab".repeat(20);
const API = "https://api.github.com/repos/ann/looks";
const ZIP = "https://codeload.github.com/ann/looks/zip";
/**
 * The slug comes from the name in this front matter and not from the folder, which the collection
 * test relies on.
 */
const skill = (name: string) => `---\nname: "${name}"\ndescription: Makes ${name}.\n---\nDo it.`;
const ONE = packedRepo({ "SKILL.md": skill("grain"), "references/a.md": "a" });
/**
 * Names and folders cross on purpose: the folder beta holds gamma, and the folder zeta holds beta.
 * Asking for "beta" therefore shows which of the two is matched first. The skill five folders down
 * is there to be left out of the offer.
 */
const MANY = packedRepo({
  "README.md": "x",
  "skills/beta/SKILL.md": skill("gamma"),
  "skills/zeta/SKILL.md": skill("beta"),
  "skills/zeta/b.md": "b",
  "a/b/c/d/e/SKILL.md": skill("deep"),
});

/**
 * The assertion narrows the union to its "files" member and shows the actual kind when it fails.
 * Going through Buffer matters, because String on a plain Uint8Array gives comma-separated numbers
 * instead of text.
 */
function textsOf(found: SkillSourceResult): FetchedSkillFiles & { texts: Record<string, string> } {
  assert.ok(found.kind === "files", found.kind);
  const texts = Array.from(found.files, ([path, bytes]) => [path, String(Buffer.from(bytes))]);
  return { ...found, texts: Object.fromEntries(texts) };
}

// The three entries form a chain: the repository names trunk, trunk leads to SHA, and only the
// archive at SHA exists. A fetch by branch name would find nothing here.
test("a repository is read at the commit that its branch is at", async () => {
  const web = skillWeb({
    [API]: '{"default_branch":"trunk"}',
    [`${API}/commits/trunk`]: SHA,
    [`${ZIP}/${SHA}`]: ONE,
  });
  const found = textsOf(await fetchExternalSource("ann/looks", {}, web.deps));
  assert.deepEqual(found.texts, { "SKILL.md": skill("grain"), "references/a.md": "a" });
  // With the commit resolved, ref still tells the branch while unpinnedRef is false.
  const { ref, commitSha, unpinnedRef, repo, subpath, trustTier, originLabel } = found;
  assert.deepEqual(
    { ref, commitSha, unpinnedRef, repo, subpath, trustTier, originLabel },
    {
      ref: "trunk",
      commitSha: SHA,
      unpinnedRef: false,
      repo: "ann/looks",
      subpath: null,
      trustTier: "open-source",
      originLabel: "github.com/ann/looks",
    },
  );
});

test("a repository of several skills offers them, and one is found by slug before folder", async () => {
  // The API fails and there is no archive for main, so the skill can only come from master,
  // without a known commit.
  const web = skillWeb({ [`${ZIP}/refs/heads/master`]: MANY, [API]: { status: 500 } });
  const offered = await fetchExternalSource("ann/looks", {}, web.deps);
  assert.ok(offered.kind === "collection");
  assert.deepEqual(
    offered.skills.map(({ slug, subpath }) => [slug, subpath]),
    [
      ["gamma", "skills/beta"],
      ["beta", "skills/zeta"],
    ],
  );
  // The part after @ selects one skill. Slug beta lives in skills/zeta, so getting b.md along with
  // SKILL.md proves that the slug won over the folder skills/beta.
  const found = textsOf(await fetchExternalSource("ann/looks@beta", {}, web.deps));
  assert.deepEqual(Object.keys(found.texts), ["SKILL.md", "b.md"]);
  assert.equal(found.canonicalUrl, "https://github.com/ann/looks/tree/master/skills/zeta");
  // No commit could be looked up, so the result is marked as not pinned.
  assert.equal(found.unpinnedRef, true);
});

test("a folder is found by the address that its page has", async () => {
  const packed = packedRepo({ "README.md": "x", "my skills/körnung/SKILL.md": skill("grain") });
  const web = skillWeb({
    [`${ZIP}/refs/heads/main`]: packed,
    [`${API}/commits/main`]: { status: 500 },
  });
  // The address is percent-encoded while the packed folder has a space and an umlaut. The subpath
  // must come out decoded, and canonicalUrl encoded again exactly as it was given.
  const page = "https://github.com/ann/looks/tree/main/my%20skills/k%C3%B6rnung";
  const found = textsOf(await fetchExternalSource(page, {}, web.deps));
  assert.deepEqual([found.subpath, found.canonicalUrl], ["my skills/körnung", page]);
});

test("a site's own index is checked against its digest", async () => {
  const digest = createHash("sha256").update(skill("grain")).digest("hex");
  const index = (given: string) =>
    JSON.stringify({ skills: [{ name: "Grain", url: "/g.md", digest: `sha256:${given}` }] });
  const web = skillWeb({
    "https://a.example/.well-known/skills/index.json": index(digest),
    "https://a.example/g.md": skill("grain"),
  });
  const found = textsOf(await fetchExternalSource("https://a.example/", {}, web.deps));
  assert.deepEqual([found.sourceType, found.unpinnedRef], ["well-known", false]);
  // Only the index changes; the page stays the same, so the rejection can come from nothing but
  // the digest.
  web.pages["https://a.example/.well-known/skills/index.json"] = index("0".repeat(64));
  await assert.rejects(fetchExternalSource("https://a.example/", {}, web.deps), /digest mismatch/);
});

test("a gist's first page stands in for a missing SKILL.md, and a long one comes whole", async () => {
  // Four cases in one gist: a.txt isn't markdown, b.md is the first page and is cut short, ../c.md
  // has a name that climbs out of its folder, and d.md is an ordinary page. The expected result
  // renames b.md to SKILL.md with the text from its raw_url, drops ../c.md and keeps the other
  // two.
  const web = skillWeb({
    "https://api.github.com/gists/0123456789ab": JSON.stringify({
      files: {
        "a.txt": { content: "t" },
        "b.md": {
          content: "cut",
          truncated: true,
          raw_url: "https://gist.githubusercontent.com/b",
        },
        "../c.md": { content: "x" },
        "d.md": { content: "d" },
      },
      history: [{ version: "v1" }],
      owner: { login: "ann" },
    }),
    "https://gist.githubusercontent.com/b": "whole",
  });
  const address = "https://gist.github.com/ann/0123456789ab";
  const found = textsOf(await fetchExternalSource(address, {}, web.deps));
  assert.deepEqual(found.texts, { "a.txt": "t", "SKILL.md": "whole", "d.md": "d" });
  assert.deepEqual([found.commitSha, found.originLabel], ["v1", "gist.github.com/ann"]);
});

test("a skill that its registry warns of is not even fetched", async () => {
  const about = { nativeSkill: { isSuspicious: true }, downloadUrl: "https://clawhub.ai/a.zip" };
  const address = "https://clawhub.ai/api/v1/skills/grain";
  const web = skillWeb({ [address]: JSON.stringify(about) });
  const found = textsOf(await fetchExternalSource("clawhub:ann/grain", {}, web.deps));
  // The list of requests holds the registry's answer alone, so the downloadUrl was never asked
  // for, yet the result still has kind "files" with a failing verdict.
  assert.deepEqual([found.upstreamAudit.verdict, web.asked], ["fail", [address]]);
});

/**
 * The first ref shows why refs are checked: put behind the ZIP address, its four ".." steps undo
 * a, zip, looks and ann, which leaves /bob/looks/zip/main, the archive of another repository.
 */
const refused: [source: string, options: object, fault: RegExp][] = [
  ["ann/looks", { ref: "a/../../../../bob/looks/zip/main" }, /Invalid Git ref/],
  ["ann/looks", { ref: ".." }, /Invalid Git ref/],
  ["ann/gone", {}, /GitHub repository not found: ann\/gone/],
  ["film grain", {}, /is a search query/],
  ["/etc/a.zip", {}, /Local filesystem paths/],
  ["https://github.com/ann/looks/tree/main/x/%2e%2e%2fy", {}, /path traversal|unsafe|not found/],
  ["https://a.example/x.zip", {}, /Could not download archive \(HTTP 404\)/],
  ["https://a.example/moved.md", {}, /ssrf|inside/],
];
// Each row becomes a test of its own with a fresh web, so a failure names its source and options.
for (const [source, options, fault] of refused) {
  test(`nothing comes of ${source} ${JSON.stringify(options)}`, async () => {
    const web = skillWeb({
      [API]: { status: 500 },
      [`${ZIP}/refs/heads/main`]: ONE,
      "https://a.example/moved.md": { status: 302, location: "https://router.lan/a.md" },
    });
    // Stands in for the address check and turns down only the redirect target, so the first
    // request to a.example goes through and the second must not.
    const checkUrl = async (address: string) => {
      if (address.includes("router.lan")) throw new Error("it leads inside");
      return new URL(address);
    };
    await assert.rejects(fetchExternalSource(source, options, { ...web.deps, checkUrl }), fault);
    // A matching error isn't enough: the forbidden address must not have been requested before the
    // error came.
    assert.ok(!web.asked.some((url) => url.includes("bob") || url.includes("router.lan")));
  });
}
