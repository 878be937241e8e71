import assert from "node:assert/strict";
import test from "node:test";
import { skillWeb } from "../../../tests/skill-web.ts";
import { type ExternalSkillHit, hitScore, searchExternalSkills } from "./search-skills.ts";

const DIRECTORY = "https://skills.sh/api/search?q=film%20grain&limit=15";
const CLAWHUB = "https://clawhub.ai/api/v1/search?q=film%20grain&limit=15";
const GITHUB =
  "https://api.github.com/search/repositories?q=film%20grain%20SKILL.md+in:readme,description,topics&sort=stars&per_page=10";

test("what several registries know is found once, and who can't be asked is named", async () => {
  const listed = (reference: string, more: object = {}) => ({
    install: { reference, sourceUrl: "https://github.com/Ann/looks.git" },
    downloads: 900,
    nativeSkill: { summary: "Adds grain to a film." },
    ...more,
  });
  const results = [listed("ann/grain"), listed("ann/bad", { nativeSkill: { isSuspicious: true } })];
  const web = skillWeb({
    [DIRECTORY]: JSON.stringify({
      skills: [{ source: "ann/looks", skillId: "grain", installs: 40 }, { name: "no source" }],
    }),
    [CLAWHUB]: JSON.stringify({ results }),
    [GITHUB]: { status: 503 },
  });
  const found = await searchExternalSkills(" film grain ", {}, web.deps);
  assert.deepEqual(
    found.results.map(({ ref, registry, description, installs }) => [
      ref,
      registry,
      description,
      installs,
    ]),
    [["ann/looks@grain", "skills-sh", "Adds grain to a film.", 900]],
  );
  assert.deepEqual(found.partialErrors, ["github: HTTP 503"]);
  await assert.rejects(searchExternalSkills(" ", {}, web.deps), /Search query is required\./);
});

const scores: [query: string, hit: Partial<ExternalSkillHit>, score: number][] = [
  [
    "grain",
    { slug: "grain", installs: 999_999, repo: "OpenAI/a", description: "Adds grain." },
    0.95,
  ],
  ["sound", {}, 0.1525],
  ["old film", { description: "For film" }, 0.2425],
  ["old film", { name: "The film, old" }, 0.355],
];
for (const [query, hit, score] of scores) {
  test(`${JSON.stringify(hit)} is worth ${score} to who looks for ${query}`, () => {
    const upstreamAudit = { provider: "", checkedAt: "", verdict: "unknown" } as const;
    const about = { ref: "", registry: "github", canonicalUrl: "", upstreamAudit } as const;
    const whole = { ...about, slug: "x", name: "x", description: "", ...hit };
    assert.ok(Math.abs(hitScore(query, whole) - score) < 1e-9, String(hitScore(query, whole)));
  });
}
