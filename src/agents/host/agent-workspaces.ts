/*
 * Finds, fills and removes the folders in which agents work on projects. A workspace service
 * decides where a folder is when there is one; otherwise it lies under `root`, named after the
 * project's id. Preparing a folder creates it, clears out old instruction files, then places the
 * agent's skills and looks up the project's own folders side by side. Trouble with skills is
 * logged and doesn't stop that work. Apart from this, `readComposition` finds the pages in such a
 * folder that can be shown.
 */
import { mkdir, readdir, readFile, rm, stat } from "node:fs/promises";
import { join } from "node:path";
import { faultMessage } from "../../core/log.ts";
import { readText } from "../../platform/files/read-files.ts";
import { removeEntrySafe } from "../../platform/files/remove-entry.ts";
import type { Logger } from "../../platform/log.ts";
import type { AgentId } from "../runtimes/records.ts";
import type { ProjectWorkspaces } from "../runtimes/workspaces.ts";
import type { InstalledSkill, SkillsService } from "./skill-services.ts";

const EARLIER_INSTRUCTIONS = "# Tavren Desktop agent session";

type Needs = {
  root: string;
  workspaces?: ProjectWorkspaces;
  skills?: SkillsService;
  /** Null for a project that has none. */
  projectFolder(projectId: string): Promise<string | null>;
  projectDataFolder(projectId: string): Promise<string | null>;
  log: Pick<Logger, "warn">;
};

/** The project's own folders, where it has some. */
export type Outfit = { folder: string | null; dataFolder: string | null };

/** The folders in which agents work on projects, with all that they find there. */
export class AgentWorkspaces {
  #needs: Needs;

  constructor(needs: Needs) {
    this.#needs = needs;
  }

  async workspaceFor(projectId: string): Promise<string> {
    const { root, workspaces } = this.#needs;
    return workspaces ? workspaces.dirFor(projectId) : join(root, safeSegment(projectId));
  }

  async prepare(projectId: string, agentId: AgentId): Promise<{ cwd: string } & Outfit> {
    const cwd = await prepareWorkspace(await this.workspaceFor(projectId));
    return { cwd, ...(await this.outfit(cwd, projectId, agentId)) };
  }

  /** Gives a working folder the agent's skills, and tells where the project's own folders are. */
  async outfit(cwd: string, projectId: string, agentId: AgentId): Promise<Outfit> {
    const { projectFolder, projectDataFolder } = this.#needs;
    // A lookup that rejects counts as a folder that the project doesn't have, and `#placeSkills`
    // catches its own errors, so none of the three makes the others' results be lost.
    const [folder, dataFolder] = await Promise.all([
      projectFolder(projectId).catch(() => null),
      projectDataFolder(projectId).catch(() => null),
      this.#placeSkills(cwd, agentId, projectId),
    ]);
    return { folder, dataFolder };
  }

  async remove(projectId: string) {
    const { workspaces } = this.#needs;
    if (workspaces) await workspaces.remove(projectId);
    else await removeEntrySafe(await this.workspaceFor(projectId));
  }

  /**
   * A failed read gives the same empty list as having no skills service. `installedSkills` takes
   * an empty list to mean that nothing has been set out yet.
   */
  async installedIn(workspace: string, agentId: AgentId, projectId: string) {
    try {
      return (await this.#needs.skills?.installed(workspace, agentId, projectId)) ?? [];
    } catch (error) {
      this.#warn(`the skills of ${workspace} could not be read: ${faultMessage(error)}`);
      return [];
    }
  }

  /** The skills that a creator can pick for a message. */
  async installedSkills(projectId: string, agentId: AgentId) {
    const { skills } = this.#needs;
    if (!skills) return [];
    const workspace = await this.workspaceFor(projectId);
    const about = `the skills of ${agentId} for ${projectId}`;
    // This first reading only picks the way: an empty list leads to a full `prepare`, which also
    // makes the folder, and any other to a refresh of what is there.
    const found = await this.installedIn(workspace, agentId, projectId);
    try {
      if (found.length === 0) await this.prepare(projectId, agentId);
      else await skills.refreshWorkspace(workspace, agentId, projectId, { sync: true });
    } catch (error) {
      const what = found.length === 0 ? "set out" : "refreshed";
      this.#warn(`${about} were not ${what}: ${faultMessage(error)}`);
    }
    // Read again, because the step above may have changed the skills. It also runs after a failed
    // step, so the creator still gets what can be found.
    return (await this.installedIn(workspace, agentId, projectId)).map(asListed);
  }

  /**
   * Errors end here, so an agent can start with the skills that it already has.
   */
  async #placeSkills(workspace: string, agentId: AgentId, projectId: string) {
    try {
      await this.#needs.skills?.forSession(workspace, agentId, projectId);
    } catch (error) {
      this.#warn(`the agent's skills were not brought up to date: ${faultMessage(error)}`);
    }
  }

  #warn(text: string) {
    this.#needs.log.warn(`[agent-host] ${text}`);
  }
}

/**
 * Passes on just the fields that a list needs, and leaves out the optional ones when they are
 * empty.
 */
function asListed({ name, description, tavren, externalId }: InstalledSkill) {
  return { name, description, ...(tavren && { tavren }), ...(externalId && { externalId }) };
}

/**
 * Makes one folder name out of an id, so that it can't lead out of `root`. Separators become
 * underscores and leading dots become a single one: `../x` turns into `.._x` and then `__x`. The
 * name is cut at 120 characters, and an empty id gives `project`.
 */
export function safeSegment(projectId: string): string {
  const plain = projectId.replace(/[^\w.-]/g, "_").replace(/^\.+/, "_");
  return plain.slice(0, 120) || "project";
}

/** Makes a working folder, without the instructions that earlier versions wrote there. */
export async function prepareWorkspace(folder: string): Promise<string> {
  await mkdir(folder, { recursive: true });
  for (const name of ["AGENTS.md", "CLAUDE.md"]) {
    const path = join(folder, name);
    const text = await readText(path).catch(() => null);
    // Only a file that begins with the old heading is removed. Instructions that someone else
    // wrote under the same name stay, and a file that can't be read is passed over.
    if (text?.startsWith(EARLIER_INSTRUCTIONS)) await rm(path);
  }
  return folder;
}

/** The pages in a working folder that can be mounted as a stage, the last changed first. */
export async function readComposition(workspace: string): Promise<string[]> {
  const folder = join(workspace, "edit");
  // A workspace without an `edit` folder has no pages, which is not an error.
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  const pages = entries.filter(
    (entry) => entry.isFile() && !entry.name.startsWith(".") && /\.html$/i.test(entry.name),
  );
  const found = await Promise.all(
    pages.map(async ({ name }) => {
      const path = join(folder, name);
      const text = await readFile(path, "utf8").catch(() => "");
      // A page counts only if its text mentions `frameAt`. An unreadable one was read as empty
      // text and drops out here as well.
      if (!text.includes("frameAt")) return [];
      const { mtimeMs } = await stat(path);
      return [{ path: `edit/${name}`, mtimeMs }];
    }),
  );
  // Pages that were passed over are empty arrays, which `flat` removes. The paths are relative to
  // the workspace, with a forward slash on every platform.
  return found
    .flat()
    .sort((a, b) => b.mtimeMs - a.mtimeMs)
    .map(({ path }) => path);
}
