/** Next to standing still: what is paused wouldn't tell its page when it ends. */
const STILL = 1e-6;
const WATCH_MS = 30;
const MOVING_SVG = "svg:has(animate, animateTransform, animateMotion, set)";

/**
 * What moves in a page by itself, as CSS animations and transitions do, goes by the film's time here. Of
 * many, first all are asked and then all are set: after each change the browser finds their styles anew.
 */
export class OwnMotion {
  /** What began before the film. It may have ended since, and is no longer listed then. */
  #early = new Set<Animation>();
  #led: Animation[] = [];
  /** How fast each would go by itself. */
  #speeds = new WeakMap<Animation, number>();
  #watching: ReturnType<typeof setInterval> | undefined;
  #t = 0;
  #lastT = 0;

  /** Until the film begins. */
  watch() {
    const look = () => {
      for (const one of movingNow()) this.#early.add(one);
    };
    this.#watching = setInterval(look, WATCH_MS);
    look();
  }

  /** Comes before the page draws the time itself: it may set what moves as it likes. */
  goTo(t: number) {
    this.#lastT = this.#t;
    this.#t = t;
    const stepMs = (t - this.#lastT) * 1000;
    const steps = this.#led
      .filter(({ playState }) => playState === "running" || playState === "finished")
      .map((one) => ({
        one,
        to: Number(one.currentTime) + stepMs * (this.#speeds.get(one) ?? 0),
      }));
    for (const { one, to } of steps) stand(one, to);
    for (const picture of document.querySelectorAll<SVGSVGElement>(MOVING_SVG)) {
      picture.pauseAnimations();
      picture.setCurrentTime(t);
    }
    if (this.#watching) this.lead();
    clearInterval(this.#watching);
    this.#watching = undefined;
  }

  /** Comes after it. What is new has begun since the last time that was drawn. */
  lead() {
    const isBack = this.#t < this.#lastT;
    const since = this.#lastT < this.#t ? this.#lastT : 0;
    const going = [...new Set([...this.#early, ...movingNow()])];
    if (this.#watching) this.#early = new Set(going);
    const fresh = going.filter((one) => {
      if (this.#speeds.has(one)) return false;
      return one.playState === "running" || (one.playState === "finished" && this.#early.has(one));
    });
    for (const one of fresh) {
      if (isBack && one instanceof CSSTransition) {
        one.finish(); // it comes from what will only be later
        continue;
      }
      const speed = one.playbackRate;
      this.#speeds.set(one, speed);
      stand(one, (this.#t - since) * 1000 * speed);
    }
    this.#led = going.filter((one) => this.#speeds.has(one));
  }

  /** Lets a page that is seen do nothing. Before it was drawn, its picture would stay an older one. */
  rest() {
    for (const one of this.#led) if (one.playState === "running") one.playbackRate = 0;
  }
}

/** Told only its time, one that has ended would begin anew. */
function stand(one: Animation, atMs: number) {
  one.playbackRate = STILL;
  one.startTime = Number(document.timeline.currentTime) - atMs / STILL;
}

/** Those that go by scrolling have no time. */
const movingNow = () =>
  document.getAnimations().filter(({ timeline }) => timeline === document.timeline);
