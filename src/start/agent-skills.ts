/*
 * Ties the stored skills, the settings and the list of workspaces to the services that agents use.
 * A change of skills or settings sets off two independent jobs: one brings the skill folders of
 * the known workspaces up to date and tells the app if any changed, the other rewrites the Codex
 * settings with the skills to hide. Sessions and removals go through the same WorkspaceSkills
 * object, whose queue for each workspace keeps writes and removal apart.
 */
import { basename, join } from "node:path";
import type { SkillsService, ThemesService } from "../agents/host/skill-services.ts";
import { createSessionSkillTaintService } from "../agents/host/skill-taint.ts";
import { writeCodexConfig } from "../agents/runtimes/agent-homes.ts";
import { agentsFolder } from "../agents/runtimes/agent-paths.ts";
import { ifExists } from "../agents/runtimes/runtime-choice.ts";
import { workspaceSegment } from "../agents/runtimes/workspaces.ts";
import { faultText, scoped } from "../core/log.ts";
import { SESSION_PACKAGES } from "../core/skill-names.ts";
import { withJimengSkill } from "../generation/dreamina/jimeng-skill.ts";
import { pickedSkillNote, skillsCodexHides } from "../skills/installed-skills.ts";
import { originLabelFor } from "../skills/outside/external-record.ts";
import { broadcastSkillsChanged } from "../skills/skills-ipc.ts";
import { themeBlock } from "../skills/theme-text.ts";
import { type AppSkillSource, WorkspaceSkills } from "../skills/workspace-skills.ts";
import { SKILLS_FRESH_MS, type Skills } from "./skills.ts";

/** Codex reads it in the creator's home folder as well as in a workspace. */
const SHARED_DIR = ".agents/skills";

const log = scoped("agents");

type Needs = {
  skills: Skills;
  settings: { get(): { fromTerminal: boolean }; onChange(listener: () => void): void };
  /** Where the skill for the creator's own generation account lies. */
  accountSkill(): string | null;
  /** In which agents may be at work. */
  workspaces(): Promise<string[]>;
  live(): { workspace: string | null; projectId: string }[];
  /** The projects that there are; null when that can't be told. */
  known(): Promise<string[] | null>;
};

/** Gives agents their skills and themes, and keeps those in their workspaces up to date. */
export function startAgentSkills(needs: Needs) {
  const { skills, settings } = needs;
  const { store, own, themes, home, external } = skills;
  // The same relative path names a folder in a workspace and this one in the home. A creator's
  // skill that lies here is recorded for that workspace folder instead of being copied into it.
  const sharedHome = join(home, SHARED_DIR);
  const fromTerminal = () => settings.get().fromTerminal;

  const packages: AppSkillSource = {
    ensure: () => store.ensure(SKILLS_FRESH_MS, SESSION_PACKAGES),
    names: async () => (await store.packages()).map(({ name }) => name),
    // WorkspaceSkills finds a package's text by the name and "@" in front, and puts it into the
    // signature of the folder. A package "notes" of version 3 gives "notes@3:" and its hash, so
    // new content under an old version still leads to a rewrite.
    versions: async () =>
      (await store.packages()).map(({ name, version, sha256 }) => `${name}@${version}:${sha256}`),
    writeTo: (target, names) => store.writeTo(target, names),
  };
  const workspaceSkills = new WorkspaceSkills({
    tavren: withJimengSkill(packages, needs.accountSkill),
    creator: own,
    externalSkills: external,
    bringTerminal: fromTerminal,
    readsItself: { [SHARED_DIR]: [sharedHome] },
    onUpdated: broadcastSkillsChanged,
    log,
  });
  const skillsService: SkillsService = {
    forSession: (...session) => workspaceSkills.forSession(...session),
    installed: (workspace, agentId) => workspaceSkills.installed(workspace, agentId),
    refreshWorkspace: (...place) => workspaceSkills.refreshWorkspace(...place),
    noteFor: pickedSkillNote,
  };
  const themesService: ThemesService = {
    place: (...theme) => themes.place(...theme),
    block: themeBlock,
  };

  /** The skills of the creator's own agents that Codex must pass over. */
  async function codexHiddenSkills(): Promise<string[]> {
    if (fromTerminal()) return [];
    // A list that can't be read counts as empty; then no skill is handed on as added.
    const mine = await own.list().catch(() => []);
    const added = mine.filter((skill) => skill.added).map(({ path }) => path);
    return skillsCodexHides(sharedHome, added);
  }

  async function rewriteCodex() {
    const folder = join(agentsFolder(), "codex-home");
    try {
      if (await ifExists(folder)) await writeCodexConfig(folder, await codexHiddenSkills());
    } catch (error) {
      log.warn(`skills: the Codex settings were not rewritten: ${faultText(error)}`);
    }
  }

  async function refreshWorkspaces() {
    try {
      // Without the projects the refresh still goes on, with null for them. Without the workspaces
      // there is nothing to do, and the catch below logs it.
      const [folders, known] = await Promise.all([
        needs.workspaces(),
        needs.known().catch(() => null),
      ]);
      // Sessions without a workspace end up under null, which matches no folder. Where two share a
      // workspace, the later one's project counts.
      const live = new Map(needs.live().map(({ workspace, projectId }) => [workspace, projectId]));
      // Two folder names lead to each project: for "p1" those made from "p1" and from "folder:p1".
      // With null the map stays empty.
      const bySegment = new Map(
        known?.flatMap((id) => [id, `folder:${id}`].map((one) => [workspaceSegment(one), id])),
      );
      // A live session's project goes before the one told by the folder's name. If neither is
      // found, the id stays undefined and refresh falls back to its default.
      const places = folders.map((workspace) => ({
        workspace,
        projectId: live.get(workspace) ?? bySegment.get(basename(workspace)),
      }));
      if (await workspaceSkills.refresh(places)) broadcastSkillsChanged();
    } catch (error) {
      log.warn(`skills: ${faultText(error)}`);
    }
  }
  const refresh = () => void refreshWorkspaces();
  // Both jobs hang on both sources: the hidden skills depend on the creator's list as well as on
  // the terminal setting. Each job catches its own faults, so neither promise needs waiting for.
  for (const onChange of [skills.onSkillsChanged, settings.onChange]) {
    onChange(refresh);
    onChange(() => void rewriteCodex());
  }

  return {
    skills: skillsService,
    themes: themesService,
    skillTaint: createSessionSkillTaintService({
      outside: {
        listForProject: (projectId) => external.listForProject(projectId),
        get: (id) => external.get(id),
        originLabelFor,
      },
      own,
      fromTerminal,
    }),
    codexHiddenSkills,
    /** Lets a workspace go while nobody writes to it. */
    removing: (workspace: string, remove: () => Promise<void>) =>
      workspaceSkills.remove(workspace, remove),
    refresh,
  };
}
