/*
 * Reads whole package folders into memory, offers them on a fresh site and writes their digests
 * and sizes to a pins file. The environment it returns leads a studio to that site and file, with
 * the secret that the host checks signatures by.
 */
import { readdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { MODEL_PINS } from "../../src/models/store/model-pins.ts";
import { home } from "../own-home.ts";
import { ModelHost } from "./model-host.ts";
import { startSite } from "./site.ts";

const SECRET = "0123456789abcdef".repeat(4);

/** A site that has model packages, by the folders that they were made in, and what a studio knows of it. */
export async function siteWithModels(folders: Record<string, string>) {
  const site = await startSite();
  const host = new ModelHost(site, SECRET);
  const offers = Object.entries(folders).map(async ([id, folder]) => {
    const entries = await readdir(folder, { recursive: true, withFileTypes: true });
    // Names are relative to the package: "/a/b/c.json" in folder "/a" becomes "b/c.json". The
    // folder must come without a slash at its end, or a letter is lost.
    const names = entries
      .filter((entry) => entry.isFile())
      .map(({ parentPath, name }) => join(parentPath, name).slice(folder.length + 1));
    const files = names.map(async (name) => [name, await readFile(join(folder, name))]);
    const rev = MODEL_PINS.find((pin) => pin.id === id)?.rev ?? "";
    return [id, host.offer(id, rev, Object.fromEntries(await Promise.all(files)))];
  });
  const pins = join(home, "pins.json");
  await writeFile(pins, JSON.stringify(Object.fromEntries(await Promise.all(offers))));
  const env = {
    TAVREN_SITE_URL: site.origin,
    TAVREN_MODEL_PINS: pins,
    TAVREN_MODEL_SECRET: SECRET,
  };
  return { site, host, env, [Symbol.asyncDispose]: () => site[Symbol.asyncDispose]() };
}
