const MOST_OFF_SEC = 0.2;

/** Films that play by themselves begin with their page's, and go on with it. */
export function playFilms(t: number, { isPlaying }: { isPlaying: boolean }) {
  for (const film of document.querySelectorAll<HTMLVideoElement>("video[autoplay]")) {
    const endSec = film.duration || Number.POSITIVE_INFINITY;
    const at = film.loop ? t % endSec : Math.min(t, endSec);
    if (!isPlaying) film.pause();
    else if (film.paused && !film.ended) film.play().catch(() => {}); // the browser may not let it
    if (!isPlaying || Math.abs(film.currentTime - at) > MOST_OFF_SEC) film.currentTime = at;
  }
}
