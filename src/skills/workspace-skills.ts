import { createHash } from "node:crypto";
import { stat } from "node:fs/promises";
import { join } from "node:path";
import type { InstalledSkill } from "../agents/host/skill-services.ts";
import type { AgentId } from "../core/answers/agents.ts";
import { faultMessage } from "../core/log.ts";
import { NATIVE_SKILL_DIRS, SESSION_PACKAGES, skillSurface } from "../core/skill-names.ts";
import type { Logger } from "../platform/log.ts";
import { queueByKey } from "../platform/queue.ts";
import type { ExternalSkills } from "./external-skills.ts";
import { readInstalled } from "./installed-skills.ts";
import type { OwnSkills } from "./own-skills.ts";
import { isRealFolder, realDirAt } from "./plain-path.ts";
import { findRootSkillFile, type OwnSkill } from "./skill-folder.ts";
import { readManifest } from "./skills-manifest.ts";
import { type ChosenSkills, writeSkills } from "./write-skills.ts";

/** The maker's packages, as workspaces get them. */
export type AppSkillSource = {
  /** Brings them up to date. */
  ensure(): Promise<void>;
  names(): Promise<string[]>;
  /** A text for each package, beginning with its name and "@", which changes with the package. */
  versions?(): Promise<string[]>;
  /** Packages for sessions beside those that all of them get. */
  session?(): string[];
  writeTo(target: string, names: string[]): Promise<void>;
};

type Needs = {
  tavren?: AppSkillSource;
  creator?: Pick<OwnSkills, "list" | "copyInto">;
  externalSkills?: Pick<ExternalSkills, "listForProject" | "copyInto">;
  /** Whether agents get what lies in the creator's own agent folders, too. */
  bringTerminal(): boolean;
  /** By the folders of a workspace: those that their agents read by themselves. */
  readsItself?: Record<string, string[]>;
  /** A workspace has changed some time after it was asked for. */
  onUpdated?(): void;
  log: Pick<Logger, "warn">;
};

type Place = { workspace: string; dirs: string[]; projectId: string };

/** The skills that agents find in their working folders. */
export class WorkspaceSkills {
  #needs: Needs;
  /** All that happens in a workspace happens one after the other. */
  #inTurn = queueByKey();

  constructor(needs: Needs) {
    this.#needs = needs;
  }

  /** Sets out what is stored here, and follows the site later. Gives the packages that stand there. */
  async forSession(workspace: string, agentId: AgentId, projectId: string): Promise<string[]> {
    const { tavren } = this.#needs;
    const { dir } = skillSurface(agentId);
    const place = { workspace, dirs: [dir], projectId };
    const known = (await tavren?.names().catch(() => [])) ?? [];
    if (known.length === 0) await tavren?.ensure().catch((error) => this.#notCurrent(error));
    await this.install(place);
    if (known.length > 0) void this.#syncInBackground(place, known);

    const folder = join(workspace, dir);
    const names = (await readManifest(folder))?.tavren ?? [];
    const stand = await Promise.all(names.map((name) => isRealFolder(join(folder, name))));
    return names.filter((_, at) => stand[at]);
  }

  installed(workspace: string, agentId: AgentId): Promise<InstalledSkill[]> {
    return this.#inTurn(workspace, () => readInstalled(workspace, agentId));
  }

  /** Never fails. With `sync` it follows the site afterwards. */
  async refreshWorkspace(
    workspace: string,
    agentId: AgentId,
    projectId: string,
    { sync = false }: { sync?: boolean } = {},
  ): Promise<void> {
    const place = { workspace, dirs: [skillSurface(agentId).dir], projectId };
    await this.#update(place);
    if (sync) void this.#syncInBackground(place);
  }

  /** Brings workspaces up to date that have skills already. Tells whether any has changed. */
  async refresh(
    workspaces: { workspace: string; projectId?: string }[],
    defaultProjectId = "",
  ): Promise<boolean> {
    let hasChanged = false;
    for (const { workspace, projectId = defaultProjectId } of workspaces) {
      const dirs: string[] = [];
      for (const dir of NATIVE_SKILL_DIRS) {
        const folder = await realDirAt(workspace, dir);
        if (folder && (await readManifest(folder).catch(() => null))) dirs.push(dir);
      }
      if (dirs.length > 0 && (await this.#update({ workspace, dirs, projectId }))) {
        hasChanged = true;
      }
    }
    return hasChanged;
  }

  /** Makes the workspace, where there is none. */
  install(place: Place): Promise<boolean> {
    return this.#tryInTurn(place, () => this.#write(place));
  }

  /** A workspace that has been removed meanwhile doesn't come back. */
  #update(place: Place): Promise<boolean> {
    return this.#tryInTurn(
      place,
      async () => (await isRealFolder(place.workspace)) && this.#write(place),
    );
  }

  async #tryInTurn({ workspace }: Place, write: () => Promise<boolean>): Promise<boolean> {
    try {
      return await this.#inTurn(workspace, write);
    } catch (error) {
      const why = faultMessage(error);
      this.#needs.log.warn(
        `[skills] the skills of ${workspace} were not brought up to date: ${why}`,
      );
      return false;
    }
  }

  /** Lets a workspace be removed while nobody writes to it. */
  remove<T>(workspace: string, work: () => Promise<T>): Promise<T> {
    return this.#inTurn(workspace, work);
  }

  async #syncInBackground(place: Place, known?: string[]) {
    const { tavren, onUpdated } = this.#needs;
    if (!tavren) return;
    const names = () => tavren.names().catch((): string[] => []);
    const versions = async (fallback: () => Promise<string[]>) =>
      ((await tavren.versions?.().catch(() => null)) ?? (await fallback())).join("\n");
    try {
      const before = await versions(async () => known ?? names());
      await tavren.ensure();
      if ((await versions(names)) === before) return;
      if (await this.#update(place)) onUpdated?.();
    } catch (error) {
      this.#notCurrent(error);
    }
  }

  #notCurrent(error: unknown) {
    this.#needs.log.warn(
      `[skills] Tavren's skills could not be brought up to date: ${faultMessage(error)}`,
    );
  }

  async #write({ workspace, dirs, projectId }: Place): Promise<boolean> {
    const { tavren, creator, externalSkills, readsItself = {}, log } = this.#needs;
    const chosen = await this.#choose(projectId);
    const missing = () => Promise.reject(new Error("there are no such skills"));
    let hasChanged = false;
    for (const dir of dirs) {
      const isNew = await writeSkills(workspace, dir, chosen, {
        writePackages: (target, names) => tavren?.writeTo(target, names) ?? missing(),
        copyOwn: (skill, target) => creator?.copyInto(skill, target) ?? missing(),
        copyExternal: (...copy) => externalSkills?.copyInto(...copy) ?? missing(),
        readsItself: readsItself[dir] ?? [],
        log,
      });
      if (isNew) hasChanged = true;
    }
    return hasChanged;
  }

  async #choose(projectId: string): Promise<ChosenSkills> {
    const { tavren, creator, externalSkills, bringTerminal } = this.#needs;
    const available = [...new Set((await tavren?.names().catch(() => [])) ?? [])].sort();
    const wanted = new Set([...SESSION_PACKAGES, ...(tavren?.session?.() ?? [])]);
    const packages = available.filter((name) => wanted.has(name));
    const own = (await creator?.list().catch(() => [])) ?? [];
    const external = (await externalSkills?.listForProject(projectId).catch(() => [])) ?? [];
    const fromTerminal = bringTerminal();
    const versions = (await tavren?.versions?.().catch(() => [])) ?? [];

    const lines = [
      String(fromTerminal),
      ...packages,
      ...versions.filter((text) => packages.some((name) => text.startsWith(`${name}@`))),
      ...(await Promise.all(own.map(stampOf))),
      ...external.map(({ id, slug, contentSha256, invocationPolicy }) =>
        ["ext", id, slug, contentSha256, invocationPolicy].join(":"),
      ),
    ];
    return {
      available,
      packages,
      own: own.filter(({ added }) => added || fromTerminal),
      external,
      signature: createHash("sha256").update(lines.join("\n")).digest("hex"),
    };
  }
}

async function stampOf({ id, added, path }: OwnSkill): Promise<string> {
  const name = await findRootSkillFile(path).catch(() => null);
  const file = name && (await stat(join(path, name)).catch(() => null));
  return [id, added ? 1 : 0, path, file ? file.mtimeMs : 0].join(":");
}
