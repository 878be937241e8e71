/** Next to standing still: what is paused wouldn't tell its page when it ends. */
const STILL = 1e-6;
const WATCH_MS = 30;
const MOVING_SVG = "svg:has(animate, animateTransform, animateMotion, set)";

/** What moves in a page by itself, as CSS animations and transitions do, goes by the film's time here. */
export class OwnMotion {
  /** What began before the film. It may have ended since, and is no longer listed then. */
  #early = new Set<Animation>();
  /** How fast each would go by itself. */
  #speeds = new WeakMap<Animation, number>();
  #watching: ReturnType<typeof setInterval> | undefined;
  #t = 0;
  #lastT = 0;

  /** Until the film begins. */
  watch() {
    const look = () => {
      for (const one of this.#all()) this.#early.add(one);
    };
    this.#watching = setInterval(look, WATCH_MS);
    look();
  }

  /** Comes before the page draws the time itself: it may set what moves as it likes. */
  goTo(t: number) {
    clearInterval(this.#watching);
    this.#lastT = this.#t;
    this.#t = t;
    for (const one of this.#all()) {
      const speed = this.#speeds.get(one);
      if (speed === undefined || one.currentTime === null || one.playState === "paused") continue;
      one.currentTime = Number(one.currentTime) + (t - this.#lastT) * 1000 * speed;
    }
    for (const picture of document.querySelectorAll<SVGSVGElement>(MOVING_SVG)) {
      picture.pauseAnimations();
      picture.setCurrentTime(t);
    }
    this.lead();
  }

  /** What is new has begun since the last time that was drawn. */
  lead() {
    const since = this.#lastT > this.#t ? 0 : this.#lastT;
    for (const one of this.#all()) {
      const { playState, playbackRate } = one;
      const isGoing = playState === "running" || (playState === "finished" && this.#early.has(one));
      if (!isGoing || this.#speeds.has(one)) continue;
      this.#speeds.set(one, playbackRate);
      one.currentTime = (this.#t - since) * 1000 * playbackRate;
      one.playbackRate = STILL;
    }
  }

  #all(): Set<Animation> {
    // Those that go by scrolling have no time.
    const listed = document.getAnimations().filter((one) => one.timeline === document.timeline);
    return new Set([...this.#early, ...listed]);
  }
}
