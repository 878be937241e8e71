/*
 * Wraps a skill source so that one more skill appears in its names, versions, session and written
 * files while `folder` gives a path. The path is asked for at each call and never kept, so the
 * skill can come and go without a new source. Everything else is passed on to the wrapped source.
 */
import { cp, mkdir, rm } from "node:fs/promises";
import { join } from "node:path";
import type { AppSkillSource } from "../../skills/workspace-skills.ts";
import { skillVersion } from "./agent-link.ts";
import { DREAMINA_SKILL } from "./skill-installer.ts";

/**
 * Taking this name out of the source's own list keeps it from being listed twice.
 */
const isOther = (name: string) => name !== DREAMINA_SKILL;

/** The product's own skills, and the one for the creator's account while `folder` says where it lies. */
export function withJimengSkill(
  source: AppSkillSource,
  folder: () => string | null,
): AppSkillSource {
  const own = () => (folder() ? [DREAMINA_SKILL] : []);
  return {
    ensure: () => source.ensure(),
    names: async () => [...(await source.names()).filter(isOther), ...own()],
    async versions() {
      const skill = folder();
      const versions = (await source.versions?.()) ?? [];
      return skill ? [...versions, `${DREAMINA_SKILL}@${await skillVersion(skill)}`] : versions;
    },
    session: () => [...(source.session?.() ?? []), ...own()],
    async writeTo(target, names) {
      const others = names.filter(isOther);
      if (others.length > 0) await source.writeTo(target, others);
      const skill = folder();
      // Equal lengths mean that the filter took nothing out, so this skill wasn't asked for.
      if (!skill || others.length === names.length) return;
      const place = join(target, DREAMINA_SKILL);
      await mkdir(target, { recursive: true });
      // `cp` merges into a folder that exists, so files gone from the skill would otherwise stay
      // behind.
      await rm(place, { recursive: true, force: true });
      await cp(skill, place, { recursive: true });
    },
  };
}
