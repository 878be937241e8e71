/*
 * Writes small model graphs into folders of the media folder and returns these folders by the
 * names of their models.
 */
import { mkdir } from "node:fs/promises";
import { dirname, join } from "node:path";
import { PERSON_FILE } from "../../src/models/runtime/model-files.ts";
import { writeFrameSearchGraphs } from "../../tests/frame-search-graphs.ts";
import type { mediaFolder } from "../../tests/made-media.ts";
import { writePersonGraph } from "../../tests/person-graph.ts";
import { writeQualityGraphs } from "../../tests/quality-graphs.ts";
import { writeBeatGraph, writeSeparationGraph } from "../../tests/sound-graphs.ts";

type Media = Awaited<ReturnType<typeof mediaFolder>>;

/** Small models, which the site has for a studio that needs them. */
export async function modelsIn(media: Media) {
  // Not recursive, so it fails if the folder is there already: call modelsIn once for each media
  // folder.
  const folder = async (id: string) => {
    await mkdir(media.path(id));
    return media.path(id);
  };
  // Promise.all keeps the order of the names, so list and variables must stay in step.
  const [portrait, demucs, beatthis, siglip2] = await Promise.all(
    ["portrait", "demucs", "beatthis", "siglip2"].map(folder),
  );
  await writePersonGraph(join(String(portrait), PERSON_FILE));
  await writeSeparationGraph(join(String(demucs), "htdemucs_ft_vocals.onnx"), [200]);
  await writeBeatGraph(join(String(beatthis), "final0.onnx"));
  await writeFrameSearchGraphs(join(String(siglip2), "b16"));
  // This folder is not made here: it is wherever the graph writer put its frames model.
  const rife = dirname((await writeQualityGraphs(media.path("quality"))).framesModel);
  return { portrait, demucs, beatthis, siglip2, rife } as Record<string, string>;
}
