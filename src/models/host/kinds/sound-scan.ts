import type { SoundScanResult } from "../../../core/answers/scans.ts";
import type { KindsOf } from "../kinds.ts";
import { scanSound } from "../sound-scan/scan-sound.ts";

declare module "../kinds.ts" {
  interface LaneKinds {
    scanSound: {
      /** Any of "peaks", "level", "loudness" and "speech". */
      asks: { path: string; want: readonly string[] };
      answers: SoundScanResult | null;
    };
  }
}

export const kinds: KindsOf<"scanSound"> = ({ config }) => ({
  scanSound: ({ path, want }, { signal }) => scanSound(config, path, want, signal),
});
