import { mkdir, readdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { mediaFolder } from "../made-media.ts";
import { writeBeatGraph, writeDenoiseGraphs, writeSeparationGraph } from "../sound-graphs.ts";
import { ModelHost } from "./model-host.ts";
import type { Site } from "./site.ts";

/**
 * The host and the returned environment must get the same value.
 */
const SECRET = "0123456789abcdef".repeat(4);

/**
 * Each key serves as folder name, offered id and key in the pins.
 */
const PACKAGES: Record<string, (folder: string) => Promise<unknown>> = {
  dfn3: (folder) => writeDenoiseGraphs(folder),
  demucs: (folder) => writeSeparationGraph(join(folder, "htdemucs_ft_vocals.onnx"), [200]),
  // Limits are upper bins, so the fifth source gets bins 80 to 199.
  demucs6s: (folder) =>
    writeSeparationGraph(join(folder, "htdemucs_6s.onnx"), [20, 40, 60, 80, 200, 2048]),
  beatthis: (folder) => writeBeatGraph(join(folder, "final0.onnx")),
};

/** Has the site offer small models for sound. Gives what a studio has to know of them. */
export async function offerSoundModels(
  site: Site,
  media: Awaited<ReturnType<typeof mediaFolder>>,
): Promise<NodeJS.ProcessEnv> {
  const host = new ModelHost(site, SECRET);
  const known = Object.entries(PACKAGES).map(async ([id, write]) => {
    const folder = media.path(id);
    await mkdir(folder);
    await write(folder);
    // Whatever lies in the folder is offered, so a writer must leave only model files there.
    const files = (await readdir(folder)).map(async (name) => [
      name,
      await readFile(join(folder, name)),
    ]);
    return [id, host.offer(id, "1", Object.fromEntries(await Promise.all(files)))];
  });
  const pins = media.path("pins.json");
  await writeFile(pins, JSON.stringify(Object.fromEntries(await Promise.all(known))));
  return {
    TAVREN_SITE_URL: site.origin,
    TAVREN_MODEL_PINS: pins,
    TAVREN_MODEL_SECRET: SECRET,
  };
}
