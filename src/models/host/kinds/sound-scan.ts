/*
 * Scans a sound file for the wanted measurements and packs what is found into the form in which it
 * is sent.
 */
import { packScan, type SentSoundScan } from "../../../core/sent-sound-scan.ts";
import type { KindsOf } from "../kinds.ts";
import { scanSound } from "../sound-scan/scan-sound.ts";

declare module "../kinds.ts" {
  interface LaneKinds {
    scanSound: {
      /** Any of "peaks", "level", "loudness" and "speech". */
      asks: { path: string; want: readonly string[] };
      answers: SentSoundScan | null;
    };
  }
}

export const kinds: KindsOf<"scanSound"> = ({ config }) => ({
  async scanSound({ path, want }, { signal }) {
    const found = await scanSound(config, path, want, signal);
    // A scan without a result stays `null` and isn't packed.
    return found && packScan(found);
  },
});
