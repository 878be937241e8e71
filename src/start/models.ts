/*
 * Sets up the vision helper, the model lanes and the media engine, and hands them on as one object
 * once the media engine is ready.
 */
import { log } from "../core/log.ts";
import { onShutdown } from "../core/shutdown.ts";
import { startMediaEngine } from "../models/media-engine/start-media-engine.ts";
import { startLanes } from "../models/start-lanes.ts";
import { VisionHelper } from "../models/vision-helper.ts";
import { visionHelperPath } from "../shell/app-tools.ts";
import type { Site } from "./site.ts";
import type { StudioStorage } from "./storage.ts";

type Needs = { site: Site; storage: StudioStorage; mayPrefetch(): boolean };

export type Models = Awaited<ReturnType<typeof startModels>>;

/** Prepares the programs that run models and read media. Each starts when it is first asked. */
export async function startModels({ site, storage, mayPrefetch }: Needs) {
  const vision = new VisionHelper(visionHelperPath(), (line) => log.warn(`vision: ${line}`));
  // Registered before the wait below, so the helper is closed at shutdown even if the media engine
  // fails to start.
  onShutdown("vision helper", () => vision.close());
  // `prefetch` is only handed on here; maintenance starts it later.
  const { lanes, prefetch, info } = startLanes(site.modelStore, mayPrefetch);
  const mediaEngine = await startMediaEngine(storage.registry);
  return { vision, lanes, prefetch, info, mediaEngine };
}
