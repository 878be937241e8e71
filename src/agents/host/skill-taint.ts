/*
 * Works out whether a session may have followed skills from outside, and which of them to show
 * first. Ids noted during a session are kept in memory until the session is cleared. An evaluation
 * looks them up in the stores of outside and own skills, then adds what else those stores offer to
 * the project. A store that fails counts as empty, but noted ids can still taint the session by
 * their form alone.
 */
import { isExternalSkillId } from "../../core/skill-names.ts";

/** Which skills of other people, or of the creator's terminal, a session may have followed. */

type Risk = "low" | "medium" | "high";
export type TaintingSkill = { id: string; name: string; originLabel: string; riskLevel: Risk };
export type TaintSummary = {
  tainted: boolean;
  /** Those that the session has used. */
  explicitSkills: TaintingSkill[];
  /** Those that it could have read by itself. */
  ambientSkills: TaintingSkill[];
  primaryBadge?: { name: string; originLabel: string };
};

/**
 * Handed out as it is to every untainted session. The freeze doesn't reach into the two lists, so
 * callers must not add to them.
 */
export const UNTAINTED_SESSION: TaintSummary = Object.freeze({
  tainted: false,
  explicitSkills: [],
  ambientSkills: [],
});

/** A skill from outside, as its store keeps it. */
export type OutsideSkill = {
  id: string;
  slug: string;
  name: string;
  trustTier: string;
  scriptPolicy: string;
  riskLevel?: string;
  sourceType: string;
  /** Owner and repository, where it comes from one. */
  repo: string | null;
  canonicalUrl: string | null;
};
export type OwnSkill = { id: string; name: string; added?: boolean };

type Needs = {
  outside?: {
    listForProject(projectId: string): Promise<OutsideSkill[]>;
    get(id: string): Promise<OutsideSkill | null>;
    originLabelFor(skill: OutsideSkill): string;
  } | null;
  own?: { list(): Promise<OwnSkill[]> } | null;
  /** Whether the skills of the creator's terminal agents are brought in. */
  fromTerminal?(): boolean;
};

const RISKS = new Set<string>(["low", "medium", "high"] satisfies Risk[]);

export type SkillTaint = ReturnType<typeof createSessionSkillTaintService>;

export function createSessionSkillTaintService({ outside, own, fromTerminal }: Needs) {
  // Skill ids by session. A set keeps the order of first use, which later decides the badge.
  const used = new Map<string, Set<string>>();

  function asTainting(skill: OutsideSkill): TaintingSkill | null {
    const { id, name, trustTier, scriptPolicy, riskLevel = "" } = skill;
    // What the creator wrote counts as harmless until it comes with scripts; null means that it
    // doesn't taint.
    if (trustTier === "user-authored" && scriptPolicy !== "with-scripts") return null;
    const originLabel = outside?.originLabelFor(skill) || "local-authored";
    // A missing or unknown risk level counts as "high": without one, `riskLevel` is "", which
    // isn't in `RISKS`.
    return {
      id,
      name,
      originLabel,
      riskLevel: RISKS.has(riskLevel) ? (riskLevel as Risk) : "high",
    };
  }

  return {
    noteSkillUsed(sessionId: string, skillId: string) {
      const id = skillId.trim();
      if (id) used.set(sessionId, (used.get(sessionId) ?? new Set()).add(id));
    },

    clearSession(sessionId: string) {
      used.delete(sessionId);
    },

    async evaluate(ctx: { sessionId: string; projectId: string }): Promise<TaintSummary> {
      const [records, ownSkills] = await Promise.all([
        outside?.listForProject(ctx.projectId).catch(() => []) ?? [],
        own?.list().catch(() => []) ?? [],
      ]);
      const brings = fromTerminal?.() ?? false;
      // An added skill taints in either case, as "local-skill". One that wasn't added taints only
      // while terminal skills are brought in, as "terminal".
      const ownAsTainting = ({ id, name, added }: OwnSkill): TaintingSkill | null => {
        if (!added && !brings) return null;
        const originLabel = brings && !added ? "terminal" : "local-skill";
        return { id, name, originLabel, riskLevel: "medium" };
      };

      async function taintOf(noted: string): Promise<TaintingSkill | null> {
        // What was noted may be an id, a slug or a name, so all three are compared. The store is
        // asked only for external ids that the project's list lacks.
        const record =
          records.find(({ id, slug, name }) => [id, slug, name].includes(noted)) ??
          (isExternalSkillId(noted) ? await outside?.get(noted).catch(() => null) : null);
        if (record) return asTainting(record);
        // An external id that no store knows any more was still used, so it gets the highest risk.
        if (isExternalSkillId(noted)) {
          return { id: noted, name: noted, originLabel: "external", riskLevel: "high" };
        }
        const mine = ownSkills.find(({ id, name }) => id === noted || name === noted);
        const tainting = mine && ownAsTainting(mine);
        // A used "own:" skill keeps its taint even if it has left the list or terminal skills have
        // been switched off since. Other unknown names give null.
        if (tainting || !noted.startsWith("own:")) return tainting ?? null;
        return {
          id: noted,
          name: mine?.name ?? noted,
          originLabel: "terminal",
          riskLevel: "medium",
        };
      }

      // Shared by both lists, so the explicit one must be built first: a skill that was used isn't
      // listed again as ambient.
      const counted = new Set<string>();
      const onceEach = (skills: (TaintingSkill | null)[]) =>
        skills.filter((skill): skill is TaintingSkill => {
          if (!skill || counted.has(skill.id)) return false;
          counted.add(skill.id);
          return true;
        });
      const noted = await Promise.all([...(used.get(ctx.sessionId) ?? [])].map(taintOf));
      const explicitSkills = onceEach(noted);
      const ambientSkills = onceEach([...records.map(asTainting), ...ownSkills.map(ownAsTainting)]);
      // Terminal skills are brought in but none could be listed, perhaps because listing failed.
      // One general entry keeps the session tainted.
      if (brings && ownSkills.length === 0) {
        const name = "terminal-skills";
        const terminal = { id: "own:terminal", name, originLabel: "terminal" };
        ambientSkills.push({ ...terminal, riskLevel: "medium" });
      }

      // Used skills come first, so an ambient one gets the badge only when none was used.
      const [first] = [...explicitSkills, ...ambientSkills];
      if (!first) return UNTAINTED_SESSION;
      const primaryBadge = { name: first.name, originLabel: first.originLabel };
      return { tainted: true, explicitSkills, ambientSkills, primaryBadge };
    },
  };
}
