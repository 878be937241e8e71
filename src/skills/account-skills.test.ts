/*
 * Runs AccountSkills against canned answers keyed by path, without a network. The helper also
 * records the paths asked for, so a test can tell a refused id from one that was sent to the site.
 */
import assert from "node:assert/strict";
import test from "node:test";
import { AccountSkills } from "./account-skills.ts";

const ID = `usk_${"ab".repeat(12)}`;
const skill = { id: ID, status: "active", title: " Cuts ", body: "\n# Cut\n", description: " d " };

function answering(answers: Record<string, Response>) {
  const asked: string[] = [];
  const get = async (path: string) => {
    asked.push(path);
    // A path without a canned answer gives a 500, which the last test uses to see a failing list.
    return answers[path] ?? new Response("", { status: 500 });
  };
  return { asked, skills: new AccountSkills({ get }) };
}

test("only the account's usable skills are listed", async () => {
  // The first two pass: one has no summary, so its line falls back to the description, the other
  // shows its summary. The rest each break one rule: status, blank title, blank body, an id in
  // capitals, or no object at all.
  const sent = [
    skill,
    { ...skill, summary: "s", defaultPrompt: " go " },
    { ...skill, status: "draft" },
    { ...skill, title: " " },
    { ...skill, body: "\n" },
    { ...skill, id: ID.toUpperCase() },
    null,
  ];
  const { skills } = answering({ "/api/me/skills": Response.json({ skills: sent }) });
  assert.deepEqual(await skills.list(), [
    { id: ID, title: "Cuts", line: "d" },
    { id: ID, title: "Cuts", line: "s", defaultPrompt: "go" },
  ]);
});

test("a skill is read with its text as it was written", async () => {
  const { asked, skills } = answering({ [`/api/me/skills/${ID}`]: Response.json({ skill }) });
  // The body keeps its line breaks while title and description are trimmed, and the empty optional
  // fields must be absent.
  const { status: _, ...read } = { ...skill, title: "Cuts", description: "d" };
  assert.deepEqual(await skills.read(ID), read);
  assert.equal(await skills.read("../me"), null);
  // The malformed id gave null without a request, so one path was asked for.
  assert.equal(asked.length, 1);
});

test("being signed out is no fault for a list, and the site's faults are told", async () => {
  const refused = new Response("", { status: 401 });
  const { skills } = answering({ "/api/me/skills": refused, [`/api/me/skills/${ID}`]: refused });
  assert.deepEqual(await skills.list(), []);
  await assert.rejects(skills.read(ID), /could not be read from the Tavren account \(401\)/);
  await assert.rejects(answering({}).skills.list(), /could not be listed \(500\)/);
});
