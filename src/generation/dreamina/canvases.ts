/*
 * Gives each project one canvas per region and account, and each project a state folder in which
 * that canvas is current. A canvas is looked up in its region's canvases.json, created or named
 * again at the service, and stored. Preparing a state folder goes through the same path to bind
 * the canvas. Two maps let callers share work that is under way or done, and the reads and writes
 * of one canvases.json take turns in a queue.
 */
import { mkdir } from "node:fs/promises";
import { dirname, join } from "node:path";
import { asRecord, asText } from "../../agents/runtimes/loosely.ts";
import type { DreaminaRegion } from "../../core/answers/dreamina.ts";
import { faultMessage } from "../../core/log.ts";
import { parse, readText } from "../../platform/files/read-files.ts";
import { writeAtomic } from "../../platform/files/write-file.ts";
import { queueByKey } from "../../platform/queue.ts";
import type { DreaminaConnection } from "./connection.ts";
import { DreaminaSignInRequired } from "./faults.ts";
import type { DreaminaCanvas } from "./operations.ts";

type Needs = {
  root: string;
  connection: DreaminaConnection;
  projectTitle(projectId: string): Promise<string>;
  newId(): string;
  log(line: string): void;
};

/** Each project has a canvas of its own on the service, and agents a state of the program with it. */
export function createCanvases({ root, connection, projectTitle, newId, log }: Needs) {
  const inTurn = queueByKey();
  // Holds a canvas only while it is being fetched, by region, account and project.
  const begun = new Map<string, Promise<DreaminaCanvas>>();
  /** By folder. */
  const prepared = new Map<string, Promise<void>>();
  const fileOf = (region: DreaminaRegion) => join(root, region, "canvases.json");

  async function stored(region: DreaminaRegion): Promise<Record<string, unknown>> {
    return asRecord(parse(await readText(fileOf(region))));
  }

  function keep(region: DreaminaRegion, key: string, canvas: DreaminaCanvas) {
    const file = fileOf(region);
    return inTurn(file, async () => {
      // Read again within the turn: rows that another project stored in the meantime would
      // otherwise be overwritten.
      const rows = await stored(region);
      await mkdir(dirname(file), { recursive: true });
      await writeAtomic(file, JSON.stringify({ ...rows, [key]: canvas }, null, 2));
    });
  }

  async function makeCanvas(region: DreaminaRegion, key: string, projectId: string) {
    const known = canvasIn(await inTurn(fileOf(region), () => stored(region)), key);
    const title = known?.name || (await projectTitle(projectId));
    // "-- Rain" becomes "Rain", and a title of dashes and spaces alone becomes "Tavren".
    const name = title.replace(/^[-\s]+/, "").trim() || "Tavren"; // it must not read as a flag
    // A stored id is sent again, so a repeated call names the same canvas. A new id is made only
    // when no usable row is stored.
    const canvasId = known?.canvasId ?? newId();
    const command = ["canvas", "create", name, "--project-id", canvasId];
    let canvas: DreaminaCanvas;
    try {
      const project = asRecord((await connection.ask(region, command)).project);
      const webUrl = asText(project.webUrl);
      // An answer without an address counts as a failure, since canvasIn would not accept such a
      // row later.
      if (!webUrl) throw new Error("dreamina-canvas canvas create failed: exit 0");
      canvas = { canvasId, webUrl, name: asText(project.name) || name };
    } catch (error) {
      // With a stored canvas the work can go on although the service failed. A needed sign-in is
      // passed on all the same, and without a stored canvas there is nothing to fall back on.
      if (!known || error instanceof DreaminaSignInRequired) throw error;
      return known;
    }
    await keep(region, key, canvas);
    return canvas;
  }

  async function canvasFor(projectId: string): Promise<DreaminaCanvas> {
    const region = await connection.connectedRegion();
    // The account is part of the key, so a project gets another canvas when another account signs
    // in.
    const key = `${await connection.userIdFor(region)}:${projectId}`;
    // Two at once would make two canvases.
    const place = `${region}:${key}`;
    // Nothing is awaited between this look and the set below, so a second caller can't slip in
    // between them.
    const canvas = begun.get(place) ?? makeCanvas(region, key, projectId);
    begun.set(place, canvas);
    return canvas.finally(() => begun.delete(place));
  }
  /** Makes the project's canvas the current one of the program's state in a folder. */
  async function bind(region: DreaminaRegion, projectId: string, stateDir: string) {
    const marker = join(dirname(stateDir), "canvas-bound");
    // The marker's presence is enough; what it holds is not compared.
    if ((await readText(marker)) !== null) return;
    const { canvasId } = await canvasFor(projectId);
    await connection.ask(region, ["canvas", "use", canvasId], { stateDir });
    // Written last, so that a bind that failed leaves no marker behind.
    await writeAtomic(marker, canvasId);
    log(`the project's Jimeng canvas is current for agents in ${projectId}`);
  }

  /** The folder of the program's state for agents in a project. */
  async function stateFor(region: DreaminaRegion, projectId: string): Promise<string> {
    // An id such as "a/b c" gives the folder "a_b_c", which keeps separators out of the path.
    const folder = projectId.replace(/[^A-Za-z0-9_-]/g, "_");
    const stateDir = join(root, region, "projects", folder, "state");
    const prepare = async () => {
      await mkdir(stateDir, { recursive: true });
      // A failed bind is only logged: the state folder exists by then and is returned anyway.
      await bind(region, projectId, stateDir).catch((error) => {
        const what = `the project's Jimeng canvas was not made current for agents in ${projectId}`;
        log(`${what}: ${faultMessage(error)}`);
      });
    };
    const done = prepared.get(stateDir) ?? prepare();
    prepared.set(stateDir, done);
    await done.catch((error) => {
      // A folder that could not be made is forgotten, so the next call tries again.
      prepared.delete(stateDir);
      throw error;
    });
    return stateDir;
  }

  return { canvasFor, stateFor };
}

/**
 * A row without an id or address counts as unknown. An empty name passes, and makeCanvas then
 * takes the project's title.
 */
function canvasIn(rows: Record<string, unknown>, key: string): DreaminaCanvas | null {
  const { canvasId, webUrl, name } = asRecord(rows[key]);
  const canvas = { canvasId: asText(canvasId), webUrl: asText(webUrl), name: asText(name) };
  return canvas.canvasId && canvas.webUrl ? canvas : null;
}
