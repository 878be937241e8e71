/*
 * Installs the dreamina-canvas command for agents and keeps the settings file beside its script in
 * step with the creator's account. Once started, the link syncs on each notice from the service:
 * it reads what the service tells of its program, rewrites the settings and reports a skill that
 * differs from the last one seen. The skill, the region and whether the program is installed are
 * answered from the latest sync, so before the first one they come out as null or false. Signing
 * in and finding a project's state ask the service afresh.
 */
import { mkdir, stat, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { installStudioCommand } from "../../agents/runtimes/studio-command.ts";
import type { DreaminaRegion } from "../../core/answers/dreamina.ts";
import { faultMessage } from "../../core/log.ts";
import { buildFile } from "../../platform/files/write-file.ts";
import type { DreaminaAgentCli, DreaminaService } from "./service.ts";
import { DREAMINA_SHIM_CONFIG } from "./shim.ts";

const DREAMINA_SHIM_SCRIPT = "dreamina-canvas.mjs";

const toolsFolder = (userData: string) => join(userData, "tools");

/** Where agents find the command "dreamina-canvas". It must come first on their path. */
export const dreaminaShimFolder = (userData: string) => join(toolsFolder(userData), "front-bin");

export async function installDreaminaShim(userData: string, node: string): Promise<string> {
  const tools = toolsFolder(userData);
  return installStudioCommand({
    name: "dreamina-canvas",
    source: join(import.meta.dirname, "shim.ts"),
    script: join(tools, DREAMINA_SHIM_SCRIPT),
    bin: dreaminaShimFolder(userData),
    node,
  });
}

/** Another one for each skill that was ever installed. */
export async function skillVersion(folder: string): Promise<string> {
  // A missing SKILL.md counts as time 0 instead of failing. The folder is part of the mark, so a
  // move to another folder shows even if both files have the same time.
  const instructions = await stat(join(folder, "SKILL.md")).catch(() => null);
  return `${instructions?.mtimeMs ?? 0}:${folder}`;
}

type Gate = { url: string; token: string };
type Needs = {
  userData: string;
  service: DreaminaService;
  /** The skill has come, changed or gone. */
  skillChanged(): unknown;
  log(line: string): void;
};

/** Keeps that command told of the creator's account, and answers what it asks the studio. */
export class DreaminaAgentLink {
  #needs: Needs;
  #gate: Gate | null = null;
  #cli: DreaminaAgentCli | null = null;
  #region: DreaminaRegion | null = null;
  /**
   * Null also stands for no skill, so a first sync that finds none reports no change.
   */
  #skillMark: string | null = null;
  #synced: Promise<void> = Promise.resolve();
  #hasStarted = false;

  constructor(needs: Needs) {
    this.#needs = needs;
  }

  async start(gate: Gate) {
    // A later call only replaces the gate, which the next sync writes. Subscribing again would
    // sync twice for each notice.
    this.#gate = gate;
    if (this.#hasStarted) return;
    this.#hasStarted = true;
    this.#needs.service.subscribe(() => void this.sync());
    await this.sync();
  }

  /** One after the other: the last one writes what holds. */
  sync(): Promise<void> {
    // A rejected link in this chain would make the turns behind it be skipped, which is why #sync
    // catches its faults and logs them.
    this.#synced = this.#synced.then(() => this.#sync());
    return this.#synced;
  }

  async #sync() {
    const { service, skillChanged, log } = this.#needs;
    // After a failed read the account counts as unknown: the settings are still written, as not
    // connected, and the skill counts as gone.
    this.#cli = await service.agentCli().catch((error) => {
      log(`could not read the Jimeng connection for agents: ${faultMessage(error)}`);
      return null;
    });
    try {
      await this.#writeConfig();
      const skill = this.skill();
      const mark = skill && (await skillVersion(skill));
      if (mark === this.#skillMark) return;
      this.#skillMark = mark;
      skillChanged();
    } catch (error) {
      log(`the dreamina-canvas settings for agents were not written: ${faultMessage(error)}`);
    }
  }

  /** Its token lets whoever reads it spend: only the creator's own programs may. */
  async #writeConfig() {
    const { region = null, binary = null, stateDir = null, connected = false } = this.#cli ?? {};
    // A connection without a program to run is of no use to the command, so it is written as not
    // connected.
    const isConnected = connected && binary !== null;
    const config = { region, binary, stateDir, connected: isConnected, gate: this.#gate };
    const tools = toolsFolder(this.#needs.userData);
    await mkdir(tools, { recursive: true });
    // The mode applies only to a file that is being created. The flag "wx" refuses an existing
    // one, so the token can't land in a file with wider rights.
    await buildFile(join(tools, DREAMINA_SHIM_CONFIG), (part) =>
      writeFile(part, JSON.stringify(config), { flag: "wx", mode: 0o600 }),
    );
  }

  /** The folder of the installed skill. */
  skill(): string | null {
    return this.#cli?.skill ?? null;
  }

  installed(): boolean {
    return this.#cli?.binary != null;
  }

  region(): DreaminaRegion | null {
    // A region that is chosen but not connected gives null here.
    return this.#cli?.connected ? this.#cli.region : null;
  }

  async where(projectId: string): Promise<{ binary: string; stateDir: string } | null> {
    const found = await this.#needs.service.projectCli(projectId);
    return found && { binary: found.binary, stateDir: found.stateDir };
  }

  async signIn(): Promise<"no-region" | "connected" | "failed"> {
    const { service } = this.#needs;
    const state = await service.state();
    if (!state.region) return "no-region";
    const isConnected = state.status === "connected";
    const { status } = isConnected ? state : await service.connect(state.region);
    // Awaited before the answer, so the settings have had their turn when the caller goes on, also
    // after a sign-in that failed.
    await this.sync();
    return status === "connected" ? "connected" : "failed";
  }
}
