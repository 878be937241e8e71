const MOST_OFF_SEC = 0.2;

/** When they began in their page's time, where the page has placed them itself. */
const begun = new WeakMap<HTMLVideoElement, number>();

/**
 * Has a page draw a time. Its films that play by themselves go on with it. None is sought to two
 * places at once: the browser may then show the first.
 */
export function drawWithFilms<T>(t: number, isPlaying: boolean, draw: () => T): T {
  const films = Array.from(
    document.querySelectorAll<HTMLVideoElement>("video[autoplay]"),
    (film) => {
      if (!isPlaying) film.pause();
      else if (film.paused && !film.ended) film.play().catch(() => {}); // the browser may not let it
      return { film, wasAt: film.currentTime, wasSeeking: film.seeking };
    },
  );
  const drawn = draw();
  for (const { film, wasAt, wasSeeking } of films) {
    const isPlaced = film.currentTime !== wasAt || (film.seeking && !wasSeeking);
    if (isPlaced) begun.set(film, t - film.currentTime);
    const endSec = film.duration || Number.POSITIVE_INFINITY;
    const since = t - (begun.get(film) ?? 0);
    const goesTo = film.loop ? since % endSec : Math.min(since, endSec);
    const at = isPlaced ? film.currentTime : goesTo;
    if (isPlaying && Math.abs(film.currentTime - at) <= MOST_OFF_SEC) continue;
    // Sought only once, one that has just played may still show its beginning.
    for (let i = 0; i < 2; i++) film.currentTime = at;
  }
  return drawn;
}
