/*
 * A picked photo or film is drawn onto a canvas, its pixels go to the desktop bridge, and the
 * matte that comes back lowers their alpha. The picked element stays in the page as the source,
 * and every cut starts from it again. It also serves as the mark by which a late matte is matched
 * to its picture. The panel is built only if the bridge offers at least one of the two ways to
 * cut.
 */
import type { PublicMediaEntry } from "../src/core/answers/media.ts";
import { corner, onSubmit } from "./corner.ts";
import { whyNot } from "./fetching.ts";
import { mediaAddress } from "./media-address.ts";
import { openFilm } from "./open-film.ts";

const { personMatte, pickLocalMedia, subjectCutout } = window.tavrenDesktop;
const LONG_EDGE_PX = 1920;

type Shown = HTMLImageElement | HTMLVideoElement;

/** Cuts people or the subject out of a photo, or of the frame that a film stands at. */
if (personMatte || subjectCutout) {
  const section = corner(
    "Cut-out",
    `<form><button value="pick">Pick a photo or film</button>
       ${personMatte ? `<button value="people" class="quiet">Keep the people</button>` : ""}
       ${subjectCutout ? `<button value="subject" class="quiet">Keep the subject</button>` : ""}
     </form><div hidden><canvas></canvas></div>`,
    "picture",
  );
  section.className = "cut-out";
  const screens = section.querySelector("div") as HTMLDivElement;
  const canvas = section.querySelector("canvas") as HTMLCanvasElement;
  const screen = canvas.getContext("2d", { willReadFrequently: true }) as CanvasRenderingContext2D;
  let shown: Shown | null = null;

  onSubmit(section, async (_text, button, tell) => {
    if (button === "pick") {
      const [picked] = await pickLocalMedia({ kinds: ["image", "video"] });
      if (!picked) return "Nothing was picked.";
      const isFilm = picked.mime.startsWith("video/");
      const next = isFilm ? document.createElement("video") : new Image();
      // Loading comes before the swap, so if it fails, the earlier picture stays in place and can
      // still be cut.
      await load(next, picked);
      draw(next);
      shown?.remove();
      shown = next;
      screens.prepend(shown);
      screens.hidden = false;
      return `${picked.name} is here. ${isFilm ? "Go to a moment of it, and choose" : "Choose"} what to keep.`;
    }
    if (!shown) return "Pick a photo or film first.";
    tell("Cutting it out …");
    // Drawing anew takes the moment that a film stands at now, and undoes an earlier cut, whose
    // clear pixels would otherwise stay clear.
    const { data, width, height } = draw(shown);
    const frame = [new Uint8Array(data.buffer), width, height] as const;
    const source = shown;
    const isStill = source instanceof HTMLImageElement;
    const matte = await (button === "people"
      ? personMatte?.(...frame, isStill)
      : subjectCutout?.(...frame));
    if (source !== shown) return "Choose what to keep."; // another was picked meanwhile
    if (!matte) {
      return button === "people"
        ? whyNot(["portrait"], "Nobody is seen here.")
        : "Nothing stands out here.";
    }
    // The matte has one byte for each pixel, the picture four, with alpha last: entry 2 changes
    // byte 11. Multiplying keeps what was already see-through: alpha 128 with opacity 128 gives
    // 64.
    for (const [at, opacity] of (matte as Uint8Array).entries()) {
      data[at * 4 + 3] = ((data[at * 4 + 3] as number) * opacity) / 255;
    }
    screen.putImageData(new ImageData(data, width, height), 0, 0);
    return "Done.";
  });

  function draw(source: Shown): ImageData {
    const [width, height] =
      source instanceof HTMLImageElement
        ? [source.naturalWidth, source.naturalHeight]
        : [source.videoWidth, source.videoHeight];
    // Large pictures shrink and small ones keep their size: 4000x3000 has a scale of 0.48 and
    // becomes 1920x1440. Setting the canvas size also clears it, so nothing old shines through a
    // transparent photo.
    const scale = Math.min(1, LONG_EDGE_PX / Math.max(width, height));
    canvas.width = Math.max(1, Math.round(width * scale));
    canvas.height = Math.max(1, Math.round(height * scale));
    screen.drawImage(source, 0, 0, canvas.width, canvas.height);
    return screen.getImageData(0, 0, canvas.width, canvas.height);
  }
}

async function load(shown: Shown, medium: PublicMediaEntry) {
  // This has to be set before the address. A picture loaded from another origin without it would
  // bar the canvas from being read.
  shown.crossOrigin = "anonymous";
  if (shown instanceof HTMLVideoElement) {
    shown.controls = true;
    return openFilm(shown, medium);
  }
  shown.src = mediaAddress(medium);
  return shown.decode();
}
