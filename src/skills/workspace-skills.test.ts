import assert from "node:assert/strict";
import {
  mkdir,
  mkdtempDisposable,
  readdir,
  readFile,
  rm,
  stat,
  symlink,
  writeFile,
} from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import test from "node:test";
import { holdOpen } from "../../tests/held-open.ts";
import { killedAnywhere } from "../../tests/killed-at.ts";
import type { ExternalSkillRecord } from "./external-skills.ts";
import { pickedSkillNote, skillsCodexHides } from "./installed-skills.ts";
import { OwnSkills } from "./own-skills.ts";
import { WorkspaceSkills } from "./workspace-skills.ts";

const CLAUDE = ".claude/skills";

/** A workspace, the creator's home, and the packages that there are: by name, what they say. */
async function studio() {
  const temp = await mkdtempDisposable(join(tmpdir(), "tavren-workspace-"));
  const at = (...path: string[]) => join(temp.path, ...path);
  const put = async (path: string, text = "text") => {
    await mkdir(dirname(at(path)), { recursive: true });
    await writeFile(at(path), text);
  };
  // The theme package is here to show that themes are not set out as skills: no expected list of
  // names has it.
  const packages = new Map([
    ["voice", "one"],
    ["music", "one"],
    ["creative-style-noir", "one"],
  ]);
  // Read anew at each call through the closures below, so a test can change it between two
  // sessions of the same object.
  const state = { fromTerminal: false, external: [] as ExternalSkillRecord[], ensured: 0 };
  const log: string[] = [];
  const own = new OwnSkills({ file: at("own.json"), searchRoots: [at("home/.agents/skills")] });
  // Each call gives an object that remembers nothing of earlier sessions but shares the same
  // files, as after a restart of the app.
  const make = () =>
    new WorkspaceSkills({
      tavren: {
        async ensure() {
          state.ensured++;
        },
        names: async () => [...packages.keys()],
        // The text is part of the version, so changing music from one to two turns music@1:one
        // into music@1:two. That is how a test makes a package newer.
        versions: async () => Array.from(packages, ([name, text]) => `${name}@1:${text}`),
        async writeTo(target, names) {
          for (const name of names) {
            await mkdir(join(target, name), { recursive: true });
            await writeFile(join(target, name, "SKILL.md"), String(packages.get(name)));
            await writeFile(join(target, name, "VERSION"), "0123abcd\n");
          }
        },
      },
      creator: own,
      externalSkills: {
        listForProject: async () => state.external,
        async copyInto({ slug }, target, name) {
          // Not recursive on purpose of the check: a second skill under the same name in one
          // target would fail here instead of overwriting the first.
          await mkdir(join(target, name));
          await writeFile(join(target, name, "SKILL.md"), slug);
          return name;
        },
      },
      bringTerminal: () => state.fromTerminal,
      readsItself: { ".agents/skills": [at("home/.agents/skills")] },
      log: { warn: (line) => void log.push(line) },
    });
  const skills = make();
  return {
    at,
    put,
    packages,
    state,
    log,
    own,
    make,
    skills,
    open: (agent: "claude" | "codex" = "claude") => skills.forSession(at("ws"), agent, "p1"),
    // Leaves out the manifest, which lies among the skill folders. Names are sorted because the
    // order of `readdir` is not fixed.
    names: async (dir = CLAUDE) =>
      (await readdir(at("ws", dir))).filter((name) => name !== ".tavren-skills.json").sort(),
    [Symbol.asyncDispose]: () => temp[Symbol.asyncDispose](),
  };
}

/**
 * Short digits are filled up to sixteen, so a1 becomes ext:a100000000000000. Tests rely on this
 * where a folder name carries the start of an id.
 */
const outside = (digits: string, slug: string): ExternalSkillRecord => ({
  id: `ext:${digits.padEnd(16, "0")}`,
  slug,
  name: slug,
  description: "",
  scope: "app",
  sourceType: "github",
  contentSha256: "c",
  invocationPolicy: "auto",
});

test("an agent finds packages and the creator's skills, and what others put there stays", async () => {
  await using world = await studio();
  await world.put(`ws/${CLAUDE}/notes/SKILL.md`, "the agent's");
  await world.put(`ws/${CLAUDE}/Music/SKILL.md`, "the agent's");
  // Stands before the studio has written any manifest, under the name of a package. Unlike notes,
  // it is expected to be replaced.
  await world.put(`ws/${CLAUDE}/voice/SKILL.md`, "old");
  await world.put("Notes/SKILL.md");
  await world.put("zoom/SKILL.md", "---\ndescription: Comes closer.\n---");
  // Found in the home folder but never added, so with `fromTerminal` off it must not appear in the
  // workspace.
  await world.put("home/.agents/skills/found/SKILL.md");
  await world.own.add(world.at("Notes"));
  await world.own.add(world.at("zoom"));
  // Four skills with one slug have to share the workspace. The first gets ext-notes, and the
  // others add four digits of their ids, such as b200 for b2.
  world.state.external = ["a1", "b2", "c3", "d4"].map((id) => outside(id, "notes"));

  // The session's answer names the packages alone, though the folder also holds the creator's and
  // the external skills.
  assert.deepEqual(await world.open(), ["music", "voice"]);
  const standing = ["Music", "ext-notes", "ext-notes-b200", "ext-notes-c300", "ext-notes-d400"];
  // Music and music are expected side by side, which takes a file system that tells capitals from
  // small letters. The creator's Notes adds no folder, since notes belongs to the agent and keeps
  // its text.
  assert.deepEqual(await world.names(), [...standing, "music", "notes", "voice", "zoom"]);
  assert.equal(await readFile(world.at("ws", CLAUDE, "notes/SKILL.md"), "utf8"), "the agent's");
  assert.equal(await readFile(world.at("ws", CLAUDE, "voice/SKILL.md"), "utf8"), "one");
  const installed = await world.skills.installed(world.at("ws"), "claude");
  const picked = (name: string) => installed.find((skill) => skill.name === name);
  assert.deepEqual(picked("zoom"), {
    name: "zoom",
    file: world.at("ws", CLAUDE, "zoom/SKILL.md"),
    delivery: "skill-tool",
    description: "Comes closer.",
  });
  assert.equal(picked("voice")?.tavren, true);
  assert.equal(picked("ext-notes")?.externalId, "ext:a100000000000000");
});

test("agents have their skills also where an antivirus program looks at all that is new", async () => {
  await using world = await studio();
  // Released before the world is removed, because `using` disposes in reverse order.
  using _ = holdOpen(world.at("ws"), 80);
  assert.deepEqual(await world.open(), ["music", "voice"]);
  // The second session has to replace a folder that already stands, which is a different step from
  // the first writing into an empty place.
  world.packages.set("voice", "two");
  assert.deepEqual(await world.open(), ["music", "voice"]);
  assert.equal(await readFile(world.at("ws", CLAUDE, "voice/SKILL.md"), "utf8"), "two");
  // A skill that can't be brought in is logged and passed over, so the names alone would not show
  // every failure. An empty log does.
  assert.deepEqual(world.log, []);
});

test("a workspace is written anew when something has changed, and only then", async () => {
  await using world = await studio();
  const workspaces = [{ workspace: world.at("ws") }];
  await world.put("zoom/skill.md");
  assert.equal(await world.skills.refresh(workspaces), false); // nobody has worked there
  await world.open();
  // Right after a session nothing differs, so a refresh has to say that it wrote nothing.
  assert.equal(await world.skills.refresh(workspaces), false);

  // The rows run in order on one workspace and build on each other: once voice is withdrawn it
  // stays away, and zoom stays from the row that adds it.
  const changes: [string, () => unknown, string[]][] = [
    ["a newer package", () => world.packages.set("music", "two"), ["music", "voice"]],
    ["a withdrawn package", () => world.packages.delete("voice"), ["music"]],
    ["a skill that was added", () => world.own.add(world.at("zoom")), ["music", "zoom"]],
    ["a skill that was edited", () => world.put("zoom/skill.md", "other"), ["music", "zoom"]],
    [
      "a folder that has gone",
      () => rm(world.at("ws", CLAUDE, "zoom"), { recursive: true }),
      ["music", "zoom"],
    ],
    ["a lost list", () => rm(world.at("ws", CLAUDE, ".tavren-skills.json")), ["music", "zoom"]],
  ];
  for (const [what, change, expected] of changes) {
    await change();
    // Without its list the workspace is put right by a new session, not by a refresh, so this row
    // checks only the names that stand afterwards.
    if (what === "a lost list") await world.open();
    else assert.equal(await world.skills.refresh(workspaces), true, what);
    assert.deepEqual(await world.names(), expected, what);
  }
  await rm(world.at("ws"), { recursive: true });
  // The workspace has been deleted by now, and a refresh must not bring it back as a folder with
  // nothing but skills in it.
  await world.skills.refreshWorkspace(world.at("ws"), "claude", "p1");
  await assert.rejects(stat(world.at("ws")), { code: "ENOENT" });
});

test("skills of the creator's agents come by the setting, and Codex reads its own by itself", async () => {
  await using world = await studio();
  const shared = world.at("home/.agents/skills");
  await world.put("home/.agents/skills/found/SKILL.md");
  await world.put("home/.agents/skills/kept/SKILL.md");
  const kept = await world.own.add(join(shared, "kept"));
  await world.open("codex");
  // Codex reads the shared folder by itself, so kept is not copied into the workspace, where it
  // would be there twice.
  assert.deepEqual(await world.names(".agents/skills"), ["music", "voice"]);
  const listed = async () =>
    (await world.skills.installed(world.at("ws"), "codex")).map(({ name }) => name);
  // What Codex finds by itself is still listed as installed, after the folders that were set out.
  assert.deepEqual(await listed(), ["music", "voice", "kept"]);
  // The other side of the same rule: a skill in the shared folder that the creator has not added
  // is named, so that it can be hidden from Codex.
  assert.deepEqual(await skillsCodexHides(shared, [kept.path]), [join(shared, "found/SKILL.md")]);

  world.state.fromTerminal = true;
  // The same slug as a skill in the shared folder. The ext- prefix keeps the two apart in the list
  // below.
  world.state.external = [outside("a1", "found")];
  await world.open("codex");
  assert.deepEqual(await listed(), ["ext-found", "music", "voice", "found", "kept"]);
  world.state.external = [];
  // Claude has no entry in `readsItself`, so here both shared skills have to be copied to be
  // found.
  await world.open();
  assert.deepEqual(await world.names(), ["found", "kept", "music", "voice"]);
  world.state.fromTerminal = false;
  await world.open();
  // With the setting off again, found is taken away, while kept stays because the creator added
  // it.
  assert.deepEqual(await world.names(), ["kept", "music", "voice"]);
});

test("stored skills don't wait for the site, and news from there come later", async () => {
  await using world = await studio();
  const updated = Promise.withResolvers<void>();
  // Stands for a site that hasn't answered: `ensure` stays pending until the test resolves this.
  const site = Promise.withResolvers<void>();
  const { packages } = world;
  const skills = new WorkspaceSkills({
    tavren: {
      ensure: () => site.promise,
      names: async () => [...packages.keys()],
      versions: async () => Array.from(packages, ([name, text]) => `${name}@1:${text}`),
      async writeTo(target, names) {
        for (const name of names) await mkdir(join(target, name));
      },
    },
    bringTerminal: () => false,
    onUpdated: updated.resolve,
    log: { warn: assert.fail },
  });
  // Returns while `ensure` is still pending. If a session waited for the site, the test would
  // never get past this line.
  await skills.forSession(world.at("ws"), "claude", "p1");
  // Added after the session has written its folders, so table can come only from the later update
  // that `onUpdated` reports.
  packages.set("table", "new");
  site.resolve();
  await updated.promise;
  assert.deepEqual(await world.names(), ["music", "table", "voice"]);
});

test("links in a workspace lead the studio nowhere", async () => {
  await using world = await studio();
  await world.put("elsewhere/skills/voice/SKILL.md", "the creator's");
  await mkdir(world.at("ws"));
  await symlink(world.at("elsewhere"), world.at("ws/.claude"));
  // The link leads to a folder that does hold a voice skill. An empty list shows that it was not
  // read through the link.
  assert.deepEqual(await world.skills.installed(world.at("ws"), "claude"), []);
  await world.open();
  // These names would also show if the studio had written through the link, so it takes the
  // unchanged file below to prove that it did not.
  assert.deepEqual(await world.names(), ["music", "voice"]);
  const theirs = world.at("elsewhere/skills/voice/SKILL.md");
  assert.equal(await readFile(theirs, "utf8"), "the creator's");
});

test("a skill that a full disk kept out comes the next time", async (t) => {
  await using world = await studio();
  await world.put("zoom/SKILL.md");
  await world.own.add(world.at("zoom"));
  const full = Object.assign(new Error("no space left"), { code: "ENOSPC", syscall: "copyfile" });
  // `WorkspaceSkills` was given this very object as `creator`, so the mock reaches it. Packages
  // are written another way and still arrive.
  t.mock.method(world.own, "copyInto", () => Promise.reject(full));
  await world.open();
  assert.deepEqual(await world.names(), ["music", "voice"]);
  assert.match(world.log.join(), /zoom was not brought in: no space left/);
  t.mock.restoreAll();
  // Nothing has changed since the last session except that the copy works again. The failed round
  // must therefore not count as complete, or zoom would stay out.
  await world.open();
  assert.deepEqual(await world.names(), ["music", "voice", "zoom"]);
});

test("wherever the writing of a workspace is killed, the next session has every skill", async () => {
  await killedAnywhere(
    async () => {
      // Prepares a workspace in which the next session has to do every kind of work: pan and voice
      // go, zoom and table come, music is replaced, and the agent's notes must stay.
      const world = await studio();
      await world.put(`ws/${CLAUDE}/notes/SKILL.md`, "the agent's");
      await world.put("zoom/SKILL.md");
      await world.put("pan/SKILL.md");
      const { id } = await world.own.add(world.at("pan"));
      await world.open();
      await world.own.forget(id);
      await world.own.add(world.at("zoom"));
      // `delete` comes last because it returns a boolean, while `set` returns the map and can be
      // chained.
      world.packages.set("music", "two").set("table", "new").delete("voice");
      return world;
    },
    (world) => world.make().forSession(world.at("ws"), "claude", "p1"),
    async (killed) => {
      await using world = killed;
      // A new object again, so it has nothing but the disk to tell it how far the killed session
      // came.
      await world.make().forSession(world.at("ws"), "claude", "p1");
      // Neither leftovers of pan and voice nor half-finished folders may remain, wherever the kill
      // fell.
      assert.deepEqual(await world.names(), ["music", "notes", "table", "zoom"]);
      assert.equal(await readFile(world.at("ws", CLAUDE, "notes/SKILL.md"), "utf8"), "the agent's");
      assert.equal(await readFile(world.at("ws", CLAUDE, "music/SKILL.md"), "utf8"), "two");
    },
  );
});

test("each agent is told of a picked skill in its own way", () => {
  const skill = { name: "cut", file: "/ws/cut/SKILL.md", description: "" };
  // The skill stays the same and only `delivery` differs, so each difference between the notes
  // comes from the way an agent loads skills.
  const notes = (["skill-tool", "skill-mention", "skill-file"] as const).map((delivery) =>
    pickedSkillNote({ ...skill, delivery }),
  );
  assert.deepEqual(notes, [
    "The creator picked the skill cut for this message: load it with the Skill tool and follow it.",
    "The creator picked [$cut](/ws/cut/SKILL.md) for this message: follow it, and read that file first if its instructions are not shown (its relative paths are from its folder).",
    "The creator picked the skill cut for this message: read /ws/cut/SKILL.md and follow it (its relative paths are from its folder).",
  ]);
});
