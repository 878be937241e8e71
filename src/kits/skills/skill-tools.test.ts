import assert from "node:assert/strict";
import { mkdtempDisposable } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import test from "node:test";
import { wrapSkillTaintTracking } from "../../agents/host/skill-taint-tracking.ts";
import type { EditorBridge } from "../../agents/tool-server/editor-upstream.ts";
import type { ExternalSkillRecord } from "../../skills/external-skills.ts";
import { skillTools } from "./skill-tools.ts";

const ID = `usk_${"ab".repeat(12)}`;
const OUTSIDE = "ext:0123456789abcdef";
const record: ExternalSkillRecord = {
  id: OUTSIDE,
  slug: "cuts",
  name: "Cuts",
  description: "From outside",
  scope: "app",
  sourceType: "github",
  contentSha256: "",
  invocationPolicy: "auto",
};

/**
 * Covers the shapes a stored skill can have. `directing` has a reference one folder deeper, which
 * must be neither listed nor readable; `lipsync` exists only as a reference of `voice` but is read
 * under its own id; `code-stage` is present and must still be refused.
 */
const STORE: Record<string, string> = {
  "directing/SKILL.md": "---\ndescription: How to show it.\n---\n\n# Directing\n\nShow it.",
  "directing/references/ideas.md": "\n# Ideas\n",
  "directing/references/deep/er.md": "",
  "voice/references/lipsync.md": "# Lips in time\n\nMove them.",
  "code-stage/SKILL.md": "# Stage",
  "create-skill-from-conversation/SKILL.md": "# Keep a way of working",
};

/** The two tools, over skills of every kind. Gives what they answer. */
async function tools() {
  const temp = await mkdtempDisposable(join(tmpdir(), "tavren-skill-tools-"));
  // Tests flip `isReachable` on this object, and `reach` looks at it on each call, so one set of
  // tools can lose and regain its network midway.
  const site = { isReachable: true, skills: [{ id: ID, title: "Openings", line: "How I begin" }] };
  const log: string[] = [];
  const reach = <T>(value: T) =>
    site.isReachable ? Promise.resolve(value) : Promise.reject(new Error("no network"));
  const editors: EditorBridge = {
    ask: async (_project, { id, method }) => {
      const result = method === "tavren/edit-style" ? { editStyle: { cuts: "fast" } } : {};
      return { handled: true, response: { jsonrpc: "2.0", id: id ?? null, result } };
    },
  };
  const made = skillTools({
    editors,
    log: {
      debug: assert.fail,
      info: assert.fail,
      error: assert.fail,
      // Warnings are the only log lines allowed, and they are collected for a test to look at. A
      // line at any other level fails the test.
      warn: (line) => void log.push(line),
    },
    skills: {
      store: {
        read: async (path) => (path in STORE ? Buffer.from(String(STORE[path])) : null),
        files: async (name) => Object.keys(STORE).filter((path) => path.startsWith(`${name}/`)),
      },
      account: {
        list: () => reach(site.skills),
        read: (id) =>
          reach({
            id,
            title: "Openings",
            description: "d",
            body: "Use add_clips, then add_sparkle.",
          }),
      },
      externalSkills: {
        listForProject: async () => [record],
        // Only the skill itself can be read, and any reference gives null. The tool then has to
        // name the available references, here `a`, in its error.
        readSkill: async (_id, reference) =>
          reference ? null : { record, content: "<wrapped>", references: ["a"], files: [] },
      },
      // Copies of the account's skills are kept in this set's own temporary folder, so each test
      // starts with none.
      keptDir: async () => join(temp.path, "account"),
    },
  });
  const used: string[] = [];
  for (const tool of made) {
    // The wrapper's return value isn't used: it changes the tool in place, and so has to run
    // before `call` looks the tool up in `made`.
    wrapSkillTaintTracking(tool, { noteSkillUsed: (_session, id) => void used.push(id) });
  }
  const ctx = { sessionId: "s", projectId: "p", mode: "edit" as const };
  return {
    site,
    log,
    used,
    async call(name: "list_skills" | "read_skill", args: object) {
      const tool = made.find((one) => one.name === name);
      const [answer] = (await tool?.call(args, ctx, new AbortController().signal)) ?? [];
      return JSON.parse(answer?.type === "text" ? answer.text : "");
    },
    [Symbol.asyncDispose]: () => temp[Symbol.asyncDispose](),
  };
}

test("an agent finds skills of every kind by what they say", async () => {
  await using skills = await tools();
  const ids = async (args: object) => {
    const { data } = await skills.call("list_skills", args);
    return data.skills.map(({ id }: { id: string }) => id);
  };
  // `directing` can be read by id but isn't listed. The order matters too: the store's skill, then
  // the account's, then the one from outside.
  const all = ["create-skill-from-conversation", ID, OUTSIDE];
  assert.deepEqual(await ids({}), all);
  // A limit of 0 acts like no limit, while -3 is raised to 1 and gives just the first.
  assert.deepEqual(await ids({ limit: 0 }), all);
  assert.deepEqual(await ids({ limit: -3 }), all.slice(0, 1));
  assert.deepEqual(await ids({ query: " BEGIN " }), [ID]);
});

test("the account's skills answer without the site once they were read", async () => {
  await using skills = await tools();
  // Offline from the start, with nothing kept yet. Listing still answers, with a note and a
  // warning, but reading the account's skill has to fail.
  skills.site.isReachable = false;
  const none = await skills.call("list_skills", {});
  assert.match(none.data.note, /no list of the account's Skills is kept/);
  assert.match(skills.log.join(), /the account's skills are left out: no network/);
  await assert.rejects(
    skills.call("read_skill", { id: ID }),
    /read on this computer before \(no network\)/,
  );

  skills.site.isReachable = true;
  // Both calls are needed while the site answers: the first leaves a kept list and the second a
  // kept copy of the skill, which the offline calls below rely on.
  await skills.call("list_skills", {});
  const live = await skills.call("read_skill", { id: ID });
  // The text names two tools, and only `add_sparkle` is reported, since `add_clips` is a current
  // one.
  assert.deepEqual(live.data.skill.platformNotes, ["not a current tool: add_sparkle"]);
  skills.site.isReachable = false;
  const kept = await skills.call("list_skills", { query: "openings" });
  assert.equal(kept.data.skills[0].id, ID);
  assert.match(kept.data.note, /the list last read on this computer/);
  const { data } = await skills.call("read_skill", { id: ID });
  // The kept copy gives the very same skill, platform notes included; only the note beside it
  // tells that it isn't live.
  assert.deepEqual(data.skill, live.data.skill);
  assert.match(data.note, /the copy last read/);
});

/**
 * Refusals come first, then one good read and the failing references of each kind. `constructor`
 * is a name that plain objects inherit, so a careless lookup by key would find something for it;
 * it has to be not found like any unknown id. A reference may be given as `references/ideas.md` or
 * as `ideas`, and the answer uses the short form. `lipsync` has no description of its own, so its
 * heading serves as both title and description.
 */
const reads: [args: object, answer: object][] = [
  [{ id: " " }, { ok: false, error: "missing_field", path: "id" }],
  [{ id: "creative-style-noir" }, { ok: false, error: "not_a_skill" }],
  [{ id: "code-stage" }, { ok: false, error: "skill_not_found_or_not_accessible" }],
  [{ id: "constructor" }, { ok: false, error: "skill_not_found_or_not_accessible" }],
  [
    { id: "directing" },
    {
      summary: 'Loaded official Studio Skill "Directing"',
      data: {
        skill: {
          description: "How to show it.",
          playbook: "# Directing\n\nShow it.",
          references: ["ideas"],
        },
      },
    },
  ],
  [
    { id: "directing", reference: "references/ideas.md" },
    { data: { skill: { id: "directing", reference: "ideas", playbook: "# Ideas" } } },
  ],
  [
    { id: "directing", reference: "deep/er" },
    { ok: false, error: "reference_not_found", data: { references: ["ideas"] } },
  ],
  [{ id: "lipsync" }, { data: { skill: { title: "Lips in time", description: "Lips in time" } } }],
  [
    { id: "lipsync", reference: "x" },
    { error: "reference_not_found", data: { references: [] } },
  ],
  [{ id: "create-skill-from-conversation" }, { data: { editStyle: { cuts: "fast" } } }],
  [
    { id: OUTSIDE },
    { summary: 'Loaded external Skill "Cuts"', data: { skill: { playbook: "<wrapped>" } } },
  ],
  [
    { id: OUTSIDE, reference: "b" },
    { error: "reference_not_found", data: { references: ["a"] } },
  ],
];
for (const [args, answer] of reads) {
  test(`read_skill ${JSON.stringify(args)}`, async () => {
    await using skills = await tools();
    // Compares only the fields that a row names, so an answer may carry more without failing.
    assert.partialDeepStrictEqual(await skills.call("read_skill", args), answer);
  });
}

test("a session is known to have read a skill from outside, once it has", async () => {
  await using skills = await tools();
  await skills.call("read_skill", { id: "directing" });
  // A reference that doesn't exist hands over no outside text, so this failed read must not count
  // as use.
  await skills.call("read_skill", { id: OUTSIDE, reference: "b" });
  assert.deepEqual(skills.used, []);
  // The id comes with a space in front, and has to be noted without it.
  await skills.call("read_skill", { id: ` ${OUTSIDE}` });
  assert.deepEqual(skills.used, [OUTSIDE]);
});
