import type { PublicMediaEntry } from "../src/core/answers/media.ts";
import { mediaAddress } from "./media-address.ts";

/** Resolves when a film's first frame can be shown, and drawn elsewhere. */
export async function openFilm(video: HTMLVideoElement, film: PublicMediaEntry) {
  video.src = mediaAddress(film);
  await new Promise((resolve, reject) => {
    const refuse = () =>
      reject(new Error("this page can't play it. Pick an MP4 or WebM film that isn't damaged."));
    video.requestVideoFrameCallback(resolve);
    video.onerror = refuse;
    // Of some films only the sound can be played: no frame would ever come.
    video.onloadedmetadata = () => video.videoWidth || refuse();
  });
}
