/*
 * Sets up one separation service for voices and one for stems, both on the same model process and
 * media store. Each turns the named output paths of a job into the form that its lane method
 * takes. Starting them also cancels their work at shutdown and offers both over IPC.
 */
import type { PublicMediaEntry } from "../../core/answers/media.ts";
import { scoped } from "../../core/log.ts";
import { onShutdown } from "../../core/shutdown.ts";
import { STEMS } from "../../core/stems.ts";
import type { MediaStore } from "../../storage/media/media-keep.ts";
import type { ModelProcess } from "../model-process.ts";
import { registerSeparationIpc } from "./separation-ipc.ts";
import { Separations, STEM_SEPARATION } from "./separations.ts";

/**
 * Only these members of the model process are used, so a plain object that has them will do as a
 * lane.
 */
type Lane = Pick<
  ModelProcess,
  "separationAvailable" | "separateVoice" | "stemsAvailable" | "separateStems"
>;
type Needs = {
  lane: Lane;
  store: MediaStore;
  findBySig(sig: string): Promise<PublicMediaEntry | null>;
  register(path: string): Promise<PublicMediaEntry | null>;
  projectFolder(id: string): Promise<string | null>;
};

/** Parts sounds into voice and background, and songs into stems, for pages and agents alike. */
export function startSeparations({ lane, store, ...pages }: Needs) {
  const { voices, stems } = separationsBy(lane, store);
  onShutdown("voice separations", () => voices.cancelAll());
  onShutdown("stem separations", () => stems.cancelAll());
  registerSeparationIpc({ voices, stems, ...pages });
  return { voices, stems };
}

export function separationsBy(lane: Lane, store: MediaStore) {
  const voices = new Separations({
    // Read from the lane at each question, so a change there shows without making the service
    // again.
    available: () => lane.separationAvailable,
    run({ path, outs }, progress, signal) {
      // No kind is given above, so the default applies, and these names have to match the outputs
      // of VOICE_SEPARATION. The casts would hide a mismatch.
      const [voiceOut, backgroundOut] = [outs.voice as string, outs.background as string];
      return lane.separateVoice({ path, voiceOut, backgroundOut }, progress, signal);
    },
    store,
    log: scoped("separation"),
  });
  const stems = new Separations({
    kind: STEM_SEPARATION,
    available: () => lane.stemsAvailable,
    run({ path, outs }, progress, signal) {
      // The lane gets paths without names, so the place in STEMS is all that tells which stem a
      // path is for.
      const inOrder = STEMS.map((stem) => outs[stem] as string);
      return lane.separateStems({ path, outs: inOrder }, progress, signal);
    },
    store,
    log: scoped("stems"),
  });
  return { voices, stems };
}
