import type { PublicMediaEntry } from "../src/core/answers/media.ts";
import { kindFor } from "../src/storage/media/media-kinds.ts";
import { DRAWING } from "./cut-layers.ts";
import { mediaAddress, seenOf } from "./media-address.ts";
import { openMedium } from "./open-medium.ts";
import type { Asset } from "./timeline.ts";

const { soundScan } = window.tavrenDesktop;

export type Lack = "film" | "photo" | "sound";

/** What agents cut by: how long a medium is, how large, and whether it has sound. */
export async function factsOf(medium: PublicMediaEntry): Promise<Partial<Asset>> {
  if (kindFor(medium.name) === "image") return {};
  const input = openMedium(mediaAddress(medium));
  try {
    const picture = await input.getPrimaryVideoTrack();
    return {
      durationSec: await input.computeDuration(),
      hasAudio: (await input.getPrimaryAudioTrack()) !== null,
      ...(picture
        ? { width: await picture.getDisplayWidth(), height: await picture.getDisplayHeight() }
        : { kind: "audio" }),
    };
  } catch {
    // The page can't read it, but the studio exports its sound.
    const sound = await soundScan(medium.contentSig, ["level"]).catch(() => null);
    return sound ? { durationSec: sound.durationSec, hasAudio: true } : {};
  } finally {
    input.dispose();
  }
}

/** What of a medium this page can't play, and so not make a film with. */
export async function lackOf(medium: PublicMediaEntry): Promise<Lack | null> {
  const kind = kindFor(medium.name);
  if (kind === "image") {
    const { mime } = await seenOf(medium);
    const isShown = mime === DRAWING || (await ImageDecoder.isTypeSupported(mime));
    return isShown ? null : "photo";
  }
  const input = openMedium(mediaAddress(medium));
  try {
    const picture = kind === "video" && (await input.getPrimaryVideoTrack());
    if (picture && !(await picture.canDecode())) return "film";
    const sound = await input.getPrimaryAudioTrack();
    return !sound || (await sound.canDecode()) ? null : "sound";
  } catch {
    return kind === "audio" ? "sound" : "film";
  } finally {
    input.dispose();
  }
}
