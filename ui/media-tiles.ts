/*
 * Makes the draggable tiles of the media panel: a button with a picture, the name, and the size or
 * what is wrong with the file. Clicks and drags are handed to `select`, while the selection itself
 * is kept by the caller, which marks it on the button as `aria-pressed`. Pictures get their
 * address only while an observer sees them.
 */
import type { PublicMediaEntry } from "../src/core/answers/media.ts";
import type { PanelFile } from "../src/core/answers/panel.ts";
import { mediaAddress, seenOf } from "./media-address.ts";

type Find = (sigs: string[]) => Promise<Record<string, PublicMediaEntry | null>>;

/** Makes a tile for each file. `select` hears which one the creator takes, and whether beside others. */
export function mediaTiles(find: Find, select: (path: string, isMore: boolean) => void) {
  const pictureOf = mediaPictures(find);
  return (file: PanelFile): HTMLElement => {
    const item = Object.assign(document.createElement("li"), { title: file.path, draggable: true });
    const button = document.createElement("button");
    const name = Object.assign(document.createElement("span"), { textContent: file.name });
    // A file that is away is called that even if it is marked as broken too. Without a fault this
    // is false or undefined, and the size is shown.
    const fault = file.offline ? "Original is away" : file.isBroken && "Can't be read";
    const remark = fault || sizeOf(file.size);
    button.append(
      pictureOf(file),
      name,
      Object.assign(document.createElement("small"), { textContent: remark }),
    );
    button.addEventListener("click", ({ ctrlKey, metaKey, shiftKey }) =>
      select(file.path, ctrlKey || metaKey || shiftKey),
    );
    item.addEventListener("dragstart", () => {
      // Dragging a selected tile takes the whole selection along. One that isn't selected becomes
      // the only one first, so that a drop moves what was dragged.
      if (button.ariaPressed !== "true") select(file.path, false);
    });
    item.append(button);
    return item;
  };
}

/** Only pictures in sight are loaded, or a large project would hold every film open. */
function mediaPictures(find: Find): (file: PanelFile) => HTMLElement {
  const sigs = new WeakMap<Element, string>();
  const observer = new IntersectionObserver(async (changes) => {
    const inSight = changes.filter(({ isIntersecting }) => isIntersecting);
    for (const { target, isIntersecting } of changes) {
      if (isIntersecting) continue;
      target.removeAttribute("src");
      if (target instanceof HTMLVideoElement) target.load(); // lets go of the file
    }
    // One lookup serves the elements that came into sight together.
    const wanted = inSight.map(({ target }) => sigs.get(target) ?? "");
    const found = wanted.length ? await find(wanted) : {};
    for (const { target } of inSight) {
      const entry = found[sigs.get(target) ?? ""];
      // A film's first frame is often black.
      const moment = target.tagName === "VIDEO" ? "#t=1" : "";
      if (entry) target.setAttribute("src", `${mediaAddress(await seenOf(entry))}${moment}`);
    }
  });

  return ({ name, kind, sig }) => {
    const frame = document.createElement("figure");
    const extension = /[^.]\.([^.]+)$/.exec(name)?.[1] ?? "file";
    frame.textContent = extension.toUpperCase();
    if (!sig || (kind !== "video" && kind !== "image")) return frame;
    const picture =
      kind === "image"
        ? Object.assign(document.createElement("img"), { alt: "", draggable: false })
        : Object.assign(document.createElement("video"), { muted: true, preload: "metadata" });
    // Without its address a picture that fails shows no broken image, and the extension in the
    // frame remains.
    picture.addEventListener("error", () => picture.removeAttribute("src"));
    sigs.set(picture, sig);
    observer.observe(picture);
    frame.append(picture);
    return frame;
  };
}

function sizeOf(bytes: number): string {
  // Counts the thousands: 1,500,000 bytes give step 2, so 1.5 megabytes. An empty file counts as 1
  // here because the logarithm of 0 is endless, and the cap of 3 keeps larger sizes in gigabytes.
  const step = Math.min(3, Math.floor(Math.log(Math.max(bytes, 1)) / Math.log(1000)));
  const unit = ["byte", "kilobyte", "megabyte", "gigabyte"][step];
  const format = { style: "unit", unit, maximumSignificantDigits: 3 } as const;
  return new Intl.NumberFormat("en", format).format(bytes / 1000 ** step);
}
