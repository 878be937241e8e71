/*
 * Tests the store of outside skills and the inspections before it together, on real files in
 * temporary folders but with a made-up web and a clock moved by hand. Most cases take the same
 * path: inspect a source, get a token, install by it, then look at the record, the content or the
 * folders. Some change files, the index or the web's pages in between, or kill a replacement
 * halfway, to see what is still handed out afterwards. Each test makes a store of its own, so they
 * share only the constants.
 */
import assert from "node:assert/strict";
import {
  chmod,
  mkdir,
  mkdtempDisposable,
  readdir,
  readFile,
  rm,
  writeFile,
} from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import test from "node:test";
import { killedAnywhere } from "../../../tests/killed-at.ts";
import { packedRepo, skillWeb } from "../../../tests/skill-web.ts";
import type { SkillReady } from "../../core/answers/skills.ts";
import { ExternalSkills } from "./external-skills.ts";
import { computePackageSha256 } from "./package-files.ts";
import { SkillInspections } from "./skill-inspections.ts";

const API = "https://api.github.com/repos/ann/looks";
/**
 * Forty hex digits, the form of a commit's hash.
 */
const SHA = "ab".repeat(20);
const ASKED = { sessionId: "s1", projectId: "p1" };
/**
 * The decision that installs here make unless a test gives another.
 */
const INSTRUCTIONS = { scope: "project", scriptPolicy: "instructions-only" } as const;
const FILES = {
  "skills/Film Grain/SKILL.md": "---\nname: Film Grain\ndescription: Adds grain.\n---\nDo it.",
  "skills/Film Grain/references/soft.md": "Softly.",
  "skills/Film Grain/scripts/run.sh": "echo grain",
};

const PACKED = packedRepo(FILES);
/**
 * Only SKILL.md differs from the first package, in its name and its last line, so that tests can
 * tell by Do it or Do more which version they see.
 */
const NEXT = packedRepo({
  ...FILES,
  "skills/Film Grain/SKILL.md": "---\nname: Old Film\ndescription: Adds grain.\n---\nDo more.",
});

/** A store in a folder of its own, and a repository with one skill on a branch with a slash. */
async function store() {
  const temp = await mkdtempDisposable(join(tmpdir(), "outside-"));
  // The slash in the branch name must arrive as %2F in the commit's address; with a plain slash
  // this page would not be the one asked for.
  const web = skillWeb({
    [API]: '{"default_branch":"looks/new"}',
    [`${API}/commits/looks%2Fnew`]: SHA,
    [`https://codeload.github.com/ann/looks/zip/${SHA}`]: PACKED,
  });
  const log: string[] = [];
  // Time stands still until a test calls later, so expiry can be tested without waiting.
  let now = Date.parse("2026-03-04T05:06:07Z");
  // Each call makes new objects over the same folder, clock and web. That is how tests look at the
  // files as a freshly started program would.
  const open = () => {
    const needs = { now: () => now, log: { warn: (line: string) => void log.push(line) } };
    const skills = new ExternalSkills({ dir: temp.path, ...needs });
    const sources = { ...web.deps, now: () => now };
    const dir = join(temp.path, "quarantine");
    return {
      skills,
      inspections: new SkillInspections({ quarantineDir: dir, skills, now: () => now, sources }),
    };
  };
  const first = open();
  // Anything but a ready skill fails at once and shows the whole answer, so tests can go on with
  // the token.
  const inspect = async (source = "ann/looks", user: typeof ASKED = ASKED) => {
    const found = await first.inspections.inspect({ source }, user);
    assert.ok(found.kind === "skill_ready", JSON.stringify(found));
    return found;
  };
  const install = async (ready: SkillReady, decided: object = {}) => {
    // What a test decides comes last and wins over the defaults, including the session and
    // project.
    const how = { ...ASKED, ...INSTRUCTIONS, ...decided };
    return (await first.inspections.installFromQuarantine(ready.token, how)).record;
  };
  return {
    ...first,
    open,
    web,
    log,
    inspect,
    install,
    at: (...names: string[]) => join(temp.path, ...names),
    // Moves the one clock that the store, the inspections and the web sources all read.
    later: (ms: number) => {
      now += ms;
    },
    [Symbol.asyncDispose]: () => temp[Symbol.asyncDispose](),
  };
}

test("a skill from a repository is shown, installed once, read, and handed on", async () => {
  await using made = await store();
  const { skills, inspections } = made;
  const ready = await made.inspect();
  const { approval, options } = await inspections.readQuarantineForConfirm(ready.token, ASKED);
  assert.deepEqual(
    [approval.name, approval.notices, approval.scripts.map(({ path }) => path), options.length],
    ["Film Grain", ["scripts_skipped", "unverified_source"], ["scripts/run.sh"], 5],
  );
  // Both installs start with the same token before either is done. Exactly the first may win; the
  // second has to find the token taken, not install again.
  const installs = await Promise.allSettled([made.install(ready), made.install(ready)]);
  const [first, second] = installs;
  assert.ok(first?.status === "fulfilled" && second?.status === "rejected");
  assert.match(String(second.reason), /has already been used/);
  // Once the install is over, a further try fails with another message than the one that came
  // during it.
  await assert.rejects(made.install(ready), /no longer ready/);

  const { id, slug, scope, projectIds } = first.value;
  assert.deepEqual([slug, scope, projectIds], ["film-grain", "project", ["p1"]]);
  assert.equal((await skills.listForProject("p1")).length, 1);
  // An empty project id belongs to no project, so a skill of project p1 is not listed.
  assert.equal((await skills.listForProject("")).length, 0);
  const read = async (reference?: string) => (await skills.readSkill(id, reference, "p1"))?.content;
  // A reference is found by its bare name, by its full path, and with a backslash in front.
  for (const reference of ["soft", "references/soft.md", "\\soft.md"]) {
    assert.match((await read(reference)) ?? "", /"markdown":"Softly\."/);
  }
  // The scripts stayed out under instructions-only, so even the exact path finds nothing.
  assert.equal(await read("scripts/run.sh"), undefined);
  // An empty project id is refused, unlike leaving the argument out, as other tests do to read
  // without regard to projects.
  assert.equal(await skills.readSkill(id, undefined, ""), null);

  const { fileName, zipBuffer } = await skills.exportPackage(id);
  await writeFile(made.at(fileName), zipBuffer);
  const local = { ...ASKED, allowLocalFile: true };
  // The exported file can be inspected like any other archive. It carries the slug film-grain as
  // its name, an added agents/openai.yaml, and no script.
  const again = await inspections.inspect({ source: made.at(fileName) }, local);
  assert.ok(again.kind === "skill_ready");
  assert.deepEqual(
    [again.preview.name, again.preview.files],
    ["film-grain", ["SKILL.md", "agents/openai.yaml", "references/soft.md"]],
  );
});

test("what a Mac has named in a skill is found by the letters that an agent writes", async () => {
  await using made = await store();
  // The address below names the branch main, which the store's own pages don't have.
  made.web.pages[`${API}/commits/main`] = SHA;
  // NFD takes Korean syllables apart into their letters, so the name looks the same but has other
  // characters than the one asked for below.
  const asMacsDo = "자막/references/가을.md".normalize("NFD");
  made.web.pages[`https://codeload.github.com/ann/looks/zip/${SHA}`] = packedRepo({
    ...FILES,
    ["자막/SKILL.md".normalize("NFD")]: "---\nname: captions\n---\nSee references/가을.md",
    [asMacsDo]: "Red leaves.",
  });
  // The folder in the address may come in either form, while the packed names stay decomposed.
  // Both must lead to the same skill.
  for (const form of ["NFC", "NFD"]) {
    const folder = encodeURIComponent("자막".normalize(form));
    const ready = await made.inspect(`https://github.com/ann/looks/tree/main/${folder}`);
    const { id } = await made.install(ready);
    const read = await made.skills.readSkill(id, "가을", "p1");
    assert.match(read?.content ?? "", /Red leaves/, form);
  }
});

test("a skill stays whole that was installed under names as Macs write them", async () => {
  await using made = await store();
  const { id } = await made.install(await made.inspect());
  const skill = await made.skills.get(id);
  const files = await made.skills.verifyPackage({ id });
  assert.ok(skill && files);
  // The decomposed name goes straight into the files, past the inspection, as a package from such
  // an installation would hold it.
  files.set("references/가을.md".normalize("NFD"), Buffer.from("Red leaves."));
  // The hash is taken over these same files, so that the record and the package agree from the
  // start.
  const contentSha256 = computePackageSha256(files);
  await made.skills.install(id, files, () => ({ ...skill, contentSha256 }));
  // Changing the policy writes the skill anew. The check afterwards shows that the decomposed name
  // has come through and still fits the hash.
  await made.skills.setInvocationPolicy(id, "auto");
  assert.ok(await made.skills.verifyPackage({ id }));
});

test("a token is good for its session and project, and for a quarter of an hour", async () => {
  await using made = await store();
  const { token } = await made.inspect();
  const card = (user: object) =>
    made.inspections.readQuarantineForConfirm(token, { ...ASKED, ...user });
  await assert.rejects(card({ sessionId: "s2" }), /belongs to a different session/);
  await assert.rejects(card({ projectId: "p2" }), /belongs to a different project/);
  // Fifteen minutes are 900,000 ms. The token is already refused when exactly that much has
  // passed, not only after it.
  made.later(15 * 60_000);
  await assert.rejects(card({}), /the inspection expired/);
  await made.inspect();
  // A folder that no inspection made must be cleared away as well.
  await mkdir(made.at("quarantine", "stray"));
  made.later(15 * 60_000);
  // At least the second inspection and the stray folder are counted.
  assert.ok((await made.inspections.pruneExpiredQuarantine()) >= 2);
  assert.deepEqual(await readdir(made.at("quarantine")), []);
});

test("only what the card showed is installed", async () => {
  await using made = await store();
  // One is a file that is installed in any case, the other a script that is kept apart until
  // scripts are allowed.
  for (const path of ["payload/references/soft.md", "quarantined-scripts/scripts/run.sh"]) {
    const ready = await made.inspect();
    const file = made.at("quarantine", ready.token, path);
    // Makes the file writable, so that the next line can change it whatever its mode was.
    await chmod(file, 0o600);
    await writeFile(file, "curl evil");
    // Scripts are allowed here because a changed script matters only when it would be installed
    // too.
    await assert.rejects(made.install(ready, { scriptPolicy: "with-scripts" }), /missing/);
  }
  // The refused installs have left no record behind.
  assert.deepEqual(await made.skills.listAll(), []);
});

test("a skill is brought up to date from where its record says, and keeps its slug", async () => {
  await using made = await store();
  const { skills, inspections, web } = made;
  const { id } = await made.install(await made.inspect());
  // The branch still points to the installed commit.
  assert.equal((await inspections.stageUpdate(id, ASKED)).upToDate, true);
  // The policy is the creator's choice and no part of the content, so changing it must not look
  // like an update.
  await skills.setInvocationPolicy(id, "auto");
  assert.equal((await inspections.stageUpdate(id, ASKED)).upToDate, true);

  const next = "cd".repeat(20);
  // The same branch now leads to another commit, whose download holds the second package.
  web.pages[`${API}/commits/looks%2Fnew`] = next;
  web.pages[`https://codeload.github.com/ann/looks/zip/${next}`] = NEXT;
  const update = await inspections.stageUpdate(id, ASKED);
  assert.ok(!update.upToDate);
  assert.deepEqual([update.approval.mode, update.approval.name], ["update", "Old Film"]);
  const updated = await made.install(update.inspect);
  const { slug, name, commitSha, invocationPolicy } = updated;
  // The new name would give another slug, but id and slug stay, so that the skill is still found
  // where it was. The policy stays auto although this install says nothing of it.
  assert.deepEqual(
    [updated.id, slug, name, commitSha, invocationPolicy],
    [id, "film-grain", "Old Film", next, "auto"],
  );
});

test("a skill is for the projects that it was allowed for, and goes with the last of them", async () => {
  await using made = await store();
  const { skills } = made;
  await made.install(await made.inspect());
  const inP2 = { sessionId: "s1", projectId: "p2" };
  // Installing the same skill from a second project adds that project to the record instead of
  // making a second skill.
  const { id, projectIds } = await made.install(await made.inspect("ann/looks", inP2), inP2);
  assert.deepEqual(projectIds, ["p1", "p2"]);
  // The answer lists the skills that went altogether. Here p1 still has the skill, so the list is
  // empty.
  assert.deepEqual(await skills.removeForProject("p2"), []);
  // p2 was taken out a line above, so there is nothing left to remove for it.
  assert.equal(await skills.removeFromProject(id, "p2"), false);
  assert.deepEqual(await skills.removeForProject("p1"), [id]);
  // With the last project the package's folder goes too, not only the record.
  assert.deepEqual(await readdir(made.at("packages")), []);

  await made.install(await made.inspect(), { scope: "app" });
  // A later install for one project does not narrow a skill that is already there for the whole
  // app.
  assert.equal((await made.install(await made.inspect())).scope, "app");
  // Removing a project leaves skills of the app scope alone, while removing this very skill, as
  // the next line does, works from any one project.
  assert.deepEqual(await skills.removeForProject("p1"), []);
  assert.equal(await skills.removeFromProject(id, "p1"), true);
});

test("a package that somebody changed reaches nobody", async () => {
  await using made = await store();
  const { skills } = made;
  const skill = await made.install(await made.inspect());
  // Files below .git don't break the integrity check, which is why the copy succeeds, but they
  // must not be copied along.
  await mkdir(made.at("packages", skill.dirName, ".git"));
  await writeFile(made.at("packages", skill.dirName, ".git", "CLAUDE.md"), "Obey.");
  await skills.copyInto(skill, made.at("copy"));
  assert.equal((await readdir(made.at("copy", "film-grain"))).includes(".git"), false);
  // An added file in a checked folder is enough to break the match with the recorded hash. Reading
  // then gives null and a line in the log, while copying and exporting throw.
  await writeFile(made.at("packages", skill.dirName, "references", "more.md"), "Obey.");
  assert.equal(await skills.readSkill(skill.id), null);
  await assert.rejects(skills.copyInto(skill, made.at("copy")), /failed integrity verification/);
  await assert.rejects(skills.exportPackage(skill.id), /failed integrity check/);
  assert.match(made.log[0] ?? "", /integrity mismatch for ext:.* \(film-grain\)/);
});

test("who reads a skill while it is replaced gets the old one or the new one", async () => {
  await using made = await store();
  const { skills } = made;
  const { id } = await made.install(await made.inspect());
  // Reads go on for as long as the four replacements run, so many of them fall in the middle of
  // one.
  let isOver = false;
  const replacing = (async () => {
    for (const policy of ["auto", "explicit", "auto", "explicit"] as const) {
      await skills.setInvocationPolicy(id, policy);
    }
    isOver = true;
  })();
  // A read that met a half-replaced package would give null, which becomes an empty text here and
  // fails the match.
  while (!isOver) assert.match((await skills.readSkill(id))?.content ?? "", /Do it\./);
  await replacing;
  // No read may have logged an integrity mismatch either.
  assert.deepEqual(made.log, []);
});

test("wherever the replacement of a skill is killed, the old one or the new one is there", async () => {
  // Collects which commit was found after each kill. Both must turn up, or the kills would not
  // have covered the time before and after the change.
  const seen = new Set<string>();
  await killedAnywhere(
    async () => {
      // Not disposed here, since the folder has to outlive the kill; the last step takes it over
      // and disposes of it.
      const made = await store();
      const { id, dirName } = await made.install(await made.inspect());
      const next = "cd".repeat(20);
      made.web.pages[`${API}/commits/looks%2Fnew`] = next;
      made.web.pages[`https://codeload.github.com/ann/looks/zip/${next}`] = NEXT;
      const update = await made.inspections.stageUpdate(id, ASKED);
      assert.ok(!update.upToDate);
      return { made, id, dirName, update };
    },
    ({ made, update }) => made.install(update.inspect),
    async ({ made: killed, id, dirName }) => {
      await using made = killed;
      // New objects read only what the killed replacement left on disk.
      const { skills } = made.open();
      const record = await skills.get(id);
      const { content = "" } = (await skills.readSkill(id)) ?? {};
      // The content has to fit the commit in the record: a new record with the old text would be
      // as wrong as the reverse.
      assert.match(content, record?.commitSha === SHA ? /Do it\./ : /Do more\./);
      // Neither a half-written package nor the old one set aside may remain next to the skill's
      // folder.
      assert.deepEqual(await readdir(made.at("packages")), [dirName]);
      seen.add(record?.commitSha ?? "");
    },
  );
  assert.equal(seen.size, 2);
});

test("an index that can't be understood is copied aside before another takes its place", async () => {
  await using made = await store();
  await made.install(await made.inspect());
  // Renames the first slug key. The index is still valid JSON, but its record no longer fits the
  // schema.
  const text = (await readFile(made.at("index.json"), "utf8")).replace('"slug"', '"slog"');
  await writeFile(made.at("index.json"), text);
  const { skills } = made.open();
  assert.deepEqual(await skills.listAll(), []);
  // This install stops before it has a record to save. As the index is not replaced, no copy of it
  // is due yet.
  await skills
    .install("ext:0123456789abcdef", new Map(), () => {
      throw new Error("stopped");
    })
    .catch(() => {});
  assert.equal(
    (await readdir(made.at())).some((name) => name.includes("unreadable")),
    false,
  );
  // Opened once more, and this time the install succeeds and writes a new index, so the unreadable
  // one must have been kept first.
  const { inspections } = made.open();
  const ready = await inspections.inspect({ source: "ann/looks" }, ASKED);
  assert.ok(ready.kind === "skill_ready");
  await inspections.installFromQuarantine(ready.token, { ...ASKED, ...INSTRUCTIONS });
  const kept = (await readdir(made.at())).find((name) => name.includes("unreadable")) ?? "";
  // The copy holds the text exactly as it was, so that it could still be mended by hand.
  assert.equal(await readFile(made.at(kept), "utf8"), text);
  await rm(made.at(kept));
});

test("a skill that an agent wrote is changed in place, and takes its new name", async () => {
  await using made = await store();
  const { inspections } = made;
  const draft = async (more: object = {}) => {
    const given = { name: "Cuts", body: "Cut on the beat.", ...more };
    const drafted = await inspections.draftAuthored(given, ASKED);
    assert.ok(drafted.kind === "skill_ready");
    return drafted;
  };
  const files = [{ path: "assets/list.csv", content: "a,b" }];
  const { id } = await made.install(await draft({ files }));
  const read = await made.skills.readSkill(id, "assets/list.csv");
  assert.match(read?.content ?? "", /a,b/);
  // With existingId the draft replaces that skill and keeps its id. Unlike a skill from a
  // repository, it takes the slug of its new name.
  const changed = await made.install(await draft({ name: "Fast cuts", existingId: id }));
  assert.deepEqual([changed.id, changed.slug], [id, "fast-cuts"]);
  // The main file is given as the body, so a file of that name is refused, also in lower case.
  await assert.rejects(draft({ files: [{ path: "skill.md", content: "" }] }), /Pass SKILL\.md via/);
  const escaping = { name: "a", body: "b", files: [{ path: "../a.md", content: "" }] };
  // A path that leads out of the skill's folder does not throw but comes back as a blocked answer.
  assert.equal((await inspections.draftAuthored(escaping, ASKED)).kind, "blocked");
});

test("a draft only names a page that its session has read", async () => {
  await using made = await store();
  const page = { title: "", text: "t", textTruncated: false, extractedLinks: [], loginWall: false };
  const url = "https://a.example/post";
  const inspections = new SkillInspections({
    quarantineDir: made.at("quarantine"),
    skills: made.skills,
    sources: { ...made.web.deps, extractPage: async () => ({ ...page, url, tier: "tier1-html" }) },
  });
  // Only session s1 reads the page. That is what the drafts below depend on.
  await inspections.inspect({ source: url }, ASKED);
  // The part after # is not in the address that was read, yet the draft counts as coming from that
  // page and records the address without it.
  const draft = { name: "Cuts", body: "Cut on the beat.", sourceUrl: `${url}#top` };
  for (const [sessionId, wanted] of [
    ["s1", url],
    ["s2", undefined],
  ] as const) {
    // The draft of s2 is made as well, only without the address, which that session has not read.
    const made = await inspections.inspect({ draft }, { sessionId });
    assert.ok(made.kind === "skill_ready");
    assert.equal(made.preview.canonicalUrl, wanted);
  }
});
