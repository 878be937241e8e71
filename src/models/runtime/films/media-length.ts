import { type MediaProbe, probeWith, thousandths } from "../../../storage/media/media-facts.ts";
import { kindFor } from "../../../storage/media/media-kinds.ts";
import { packetDuration } from "./packet-duration.ts";

/** A recording of many hours on a slow disk isn't worth waiting for. */
const PATIENCE_MS = 10_000;

/** What media files hold, and how long they are also where they don't say it, as recordings of browsers. */
export function probeWithLength(ffprobe: () => string): MediaProbe {
  const probe = probeWith(ffprobe);
  return async (file) => {
    const found = await probe(file);
    if (!found) return null;
    const { isLengthGuessed, ...told } = found;
    const isKnown = told.durationSec && !isLengthGuessed;
    if (!told.container || isKnown || kindFor(file) === "image") return told;
    const patience = AbortSignal.timeout(PATIENCE_MS);
    const seconds = await packetDuration(ffprobe(), file, patience).catch(() => 0);
    return { ...told, durationSec: thousandths(seconds) || told.durationSec };
  };
}
