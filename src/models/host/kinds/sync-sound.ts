/*
 * Finds how several recordings lie against each other in time. The answers are a list in which
 * single entries can be `null`.
 */
import type { KindsOf } from "../kinds.ts";
import type { SoundOffset } from "../sync/align-envelopes.ts";
import { syncSounds } from "../sync/sync-sounds.ts";

declare module "../kinds.ts" {
  interface LaneKinds {
    syncSound: {
      /** The first one is the clock. */
      asks: { paths: string[] };
      answers: (SoundOffset | null)[];
    };
  }
}

export const kinds: KindsOf<"syncSound"> = ({ config }) => ({
  syncSound: ({ paths }, { signal }) => syncSounds(config.ffmpeg, config.ffprobe, paths, signal),
});
