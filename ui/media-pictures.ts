/*
 * Makes a figure for a file, with its extension as text and, for videos and images that have a
 * `sig`, an element for the picture. That element starts without an address: an observer shared by
 * the figures looks up the content when it comes into sight and takes the address away when it
 * leaves.
 */
import type { PublicMediaEntry } from "../src/core/public-media-entry.ts";
import type { PanelFile } from "../src/storage/panel-answers.ts";

type Find = (sigs: string[]) => Promise<Record<string, PublicMediaEntry | null>>;

/** Pictures of files. Only those in sight are loaded, or a large project would hold every film open. */
export function mediaPictures(find: Find): (file: PanelFile) => HTMLElement {
  // Ties an element to its content. Being weak, it doesn't keep elements alive that the page has
  // dropped.
  const sigs = new WeakMap<Element, string>();
  const observer = new IntersectionObserver(async (changes) => {
    const inSight = changes.filter(({ isIntersecting }) => isIntersecting);
    for (const { target, isIntersecting } of changes) {
      if (isIntersecting) continue;
      target.removeAttribute("src");
      if (target instanceof HTMLVideoElement) target.load(); // lets go of the file
    }
    const wanted = inSight.map(({ target }) => sigs.get(target) ?? "");
    const found = wanted.length ? await find(wanted) : {};
    for (const { target } of inSight) {
      const entry = found[sigs.get(target) ?? ""];
      // A film's first frame is often black.
      if (entry)
        target.setAttribute("src", `${entry.url}${target.tagName === "VIDEO" ? "#t=1" : ""}`);
    }
  });

  return ({ name, kind, sig }) => {
    const frame = document.createElement("figure");
    // "clip.mp4" gives "mp4". A name like ".mov" has nothing before its dot, so it falls back to
    // "file".
    const extension = /[^.]\.([^.]+)$/.exec(name)?.[1] ?? "file";
    frame.textContent = extension.toUpperCase();
    if (!sig || (kind !== "video" && kind !== "image")) return frame;
    const picture =
      kind === "image"
        ? Object.assign(document.createElement("img"), { alt: "" })
        : Object.assign(document.createElement("video"), { muted: true, preload: "metadata" });
    picture.addEventListener("error", () => picture.removeAttribute("src"));
    sigs.set(picture, sig);
    observer.observe(picture);
    frame.append(picture);
    return frame;
  };
}
