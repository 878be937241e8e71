/*
 * Joins the account's connection, its catalogs and its projects' canvases into one object for the
 * rest of the studio. The connection is made first, because catalogs and canvases both work
 * through it and so see the same region and sign-in. The region that was chosen is kept in a
 * settings file under root, while each region's program state lies in a folder of its own. What
 * agents are given is worked out anew at each call from the connection and the installer.
 */
import { randomUUID } from "node:crypto";
import { mkdir } from "node:fs/promises";
import { join } from "node:path";
import { asRecord } from "../../agents/runtimes/loosely.ts";
import type { DreaminaRegion } from "../../core/answers/dreamina.ts";
import { faultMessage } from "../../core/log.ts";
import { parse, readText } from "../../platform/files/read-files.ts";
import { writeAtomic } from "../../platform/files/write-file.ts";
import { createCanvases } from "./canvases.ts";
import { createCatalogs } from "./catalogs.ts";
import { DreaminaConnection } from "./connection.ts";
import type { DreaminaInstaller } from "./installer.ts";
import type { DreaminaRun } from "./program.ts";

/** The service's program as agents have it; null for what isn't installed. */
export type DreaminaAgentCli = {
  region: DreaminaRegion;
  binary: string | null;
  stateDir: string;
  skill: string | null;
  connected: boolean;
};
/** The same for one project. */
export type DreaminaProjectCli = { region: DreaminaRegion; binary: string; stateDir: string };

type Needs = {
  /** All that is kept of the accounts. */
  root: string;
  installer: DreaminaInstaller;
  run: DreaminaRun;
  /** Opens an https address. */
  openBrowser(url: string): Promise<void>;
  projectTitle(projectId: string): Promise<string>;
  log(line: string): void;
  now?(): number;
  newId?(): string;
};

/**
 * Taken from what the function returns, so a change to that object changes the type for all who
 * use it.
 */
export type DreaminaService = ReturnType<typeof createDreaminaService>;

/** The creator's own account at Dreamina, or at Jimeng, its Chinese edition. */
export function createDreaminaService(needs: Needs) {
  const { root, installer, run, openBrowser, log, now = Date.now, newId = randomUUID } = needs;
  const connection = new DreaminaConnection({
    installer,
    run,
    chosen: chosenRegion(root),
    openBrowser,
    log,
    now,
  });
  const { listModels, listVoices } = createCatalogs(connection, now);
  const { projectTitle } = needs;
  const canvases = createCanvases({ root, connection, projectTitle, newId, log });

  // A failure is logged and becomes null, so that agentCli can still give the program when only
  // the skill is missing.
  async function skillFor(region: DreaminaRegion): Promise<string | null> {
    try {
      return await installer.ensureSkill(region);
    } catch (error) {
      log(`the dreamina-canvas skill is not installed: ${faultMessage(error)}`);
      return null;
    }
  }

  return {
    run,
    subscribe: connection.subscribe.bind(connection),
    // Wrapped, because a method handed over bare would be called with this object as its "this",
    // not the connection.
    state: () => connection.state(),
    connect: (region: DreaminaRegion) => connection.connect(region),
    cancel: () => connection.cancel(),
    disconnect: () => connection.disconnect(),
    signInLost: (region: DreaminaRegion) => connection.signInLost(region),
    models: listModels,
    voices: listVoices,
    canvasFor: canvases.canvasFor,

    /** Null until a region has been chosen. */
    async agentCli(): Promise<DreaminaAgentCli | null> {
      const { region, status } = await connection.state();
      if (!region) return null;
      const isInstalled = await installer.installed(region);
      // This is the region's shared state folder, the same one a run falls back on when it is
      // given no stateDir; projectCli gives a project's own instead. Skill and binary are both
      // null as long as the program isn't installed, and the skill isn't even tried then.
      return {
        region,
        binary: isInstalled ? installer.path(region) : null,
        stateDir: join(root, region, "state"),
        skill: isInstalled ? await skillFor(region) : null,
        connected: status === "connected",
      };
    },

    /** Null unless the account can be used now. */
    async projectCli(projectId: string): Promise<DreaminaProjectCli | null> {
      const { region, status } = await connection.state();
      // Checked before stateFor, so nothing is prepared for a project whose account can't be used.
      if (!region || status !== "connected" || !(await installer.installed(region))) return null;
      const stateDir = await canvases.stateFor(region, projectId);
      return { region, binary: installer.path(region), stateDir };
    },
  };
}

function chosenRegion(root: string) {
  const file = join(root, "settings.json");
  return {
    async read(): Promise<DreaminaRegion | null> {
      // A value other than the two known regions, such as "eu", counts as no choice.
      const { region } = asRecord(parse(await readText(file)));
      return region === "cn" || region === "global" ? region : null;
    },
    // The folder may not exist yet at the first choice. The file is replaced as a whole with the
    // region alone, so another setting stored in it would be lost.
    async write(region: DreaminaRegion) {
      await mkdir(root, { recursive: true });
      await writeAtomic(file, JSON.stringify({ region }, null, 2));
    },
  };
}
