/*
 * Creates the model lanes and the prefetch on one model store, connects them to the pages and has
 * them closed at shutdown. The returned info function puts together what the lanes offer and what
 * the store lists.
 */
import type { ModelInfo } from "../core/desktop-info.ts";
import { onShutdown } from "../core/shutdown.ts";
import type { Feature } from "./features.ts";
import { registerLanePorts } from "./lane-ports.ts";
import { createLanes, type Lanes } from "./lanes.ts";
import { createModelPrefetch, type ModelPrefetch } from "./store/model-prefetch.ts";
import type { ModelStore } from "./store/model-store.ts";
import { registerModelStoreIpc } from "./store/model-store-ipc.ts";

type Started = {
  lanes: Lanes;
  prefetch: ModelPrefetch;
  /** What pages learn of the models as they load. */
  info(): ModelInfo;
};

/** Makes the lanes that run models, and lets pages see and fetch what they need. */
export function startLanes(store: ModelStore, mayPrefetch: () => boolean): Started {
  const lanes = createLanes(store);
  const prefetch = createModelPrefetch(store, mayPrefetch);
  registerModelStoreIpc(store, prefetch);
  registerLanePorts(lanes);
  onShutdown("model prefetch", () => prefetch.close());
  // Shuts all lanes down side by side, and is done when the last of them is.
  onShutdown("model processes", () =>
    Promise.all(Object.values(lanes).map((lane) => lane.shutdown())),
  );
  // Worked out afresh at each call, so it follows what the lanes offer at that moment.
  return { lanes, prefetch, info: () => infoOf(lanes, store) };
}

function infoOf({ models, frames, video }: Lanes, store: ModelStore): ModelInfo {
  // One feature may stand for several kinds: "interpolate" adds both slow_motion and frame_rate,
  // and a feature that isn't offered adds nothing.
  const quality: [Feature, ModelInfo["videoQuality"]][] = [
    ["videoDenoise", ["denoise"]],
    ["upscale", ["upscale"]],
    ["interpolate", ["slow_motion", "frame_rate"]],
  ];
  // Only the second choice: with a vision helper the answer below is "vision", whatever the frames
  // lane offers. Without either it is null.
  const person = frames.offers("person") ? "app" : null;
  return {
    denoise: models.offers("denoise"),
    clipText: models.offers("clipText"),
    clipImage: models.offers("clipImage"),
    faces: models.offers("face"),
    objects: models.offers("object"),
    separation: models.offers("separation"),
    stems: models.offers("stems"),
    beats: models.offers("beats"),
    people: models.offers("faceId"),
    portrait: frames.offers("portrait"),
    videoQuality: quality.flatMap(([feature, kinds]) => (video.offers(feature) ? kinds : [])),
    person: models.visionHelper ? "vision" : person,
    modelStore: store.list(),
  };
}
