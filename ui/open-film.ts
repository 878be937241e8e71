/** Resolves when a film's first frame can be shown, and drawn elsewhere. */
export async function openFilm(video: HTMLVideoElement, url: string) {
  video.src = url;
  await new Promise((resolve, reject) => {
    video.requestVideoFrameCallback(resolve);
    video.onerror = () => reject(new Error("this page can't play the film"));
  });
}
