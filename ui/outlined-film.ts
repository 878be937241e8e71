import type { PublicMediaEntry } from "../src/core/answers/media.ts";
import { openFilm } from "./open-film.ts";

/** What a thing covers: rows of cells over the whole picture, up to 255 each. */
export type Mask = Uint8Array;

const MASK_SIDE = 256;
/** An outline is many drawings, which take too long for each frame of a larger picture. */
const LONG_EDGE_PX = 1280;
const COLOUR = [124, 156, 255];
/** A mask is made of the middle of each 30th of a second. The next one after a frame's beginning is its own. */
const HALF_STEP_SEC = 1 / 60;
/** For an outline that takes longer, the film stands still. */
const LATE_MS = 60;

/** A film with the outline of a thing. It waits where the thing hasn't been followed to yet. */
export class OutlinedFilm {
  /** Shows the film's frames, each with its own outline. */
  readonly canvas = document.createElement("canvas");
  readonly #video = Object.assign(document.createElement("video"), {
    crossOrigin: "anonymous",
    loop: true,
    muted: true,
  });
  readonly #place: HTMLElement;
  readonly #maskAt: (t: number) => Promise<Mask | null>;
  /** The time of the frame on the canvas, in seconds. */
  shown = 0;
  /** The frame that the film has come to. */
  #latest: VideoFrame | null = null;
  /** Grows with each jump: answers from before are no longer wanted. */
  #turn = 0;
  #isAsking = false;
  /** It will play on. */
  #isWaiting = false;

  constructor(place: HTMLElement, maskAt: (t: number) => Promise<Mask | null>) {
    this.#place = place;
    this.#maskAt = maskAt;
    const video = this.#video;
    place.innerHTML = `<button type="button" class="quiet">Play or pause</button>
      <input type="range" min="0" step="any" value="0" aria-label="Time" />`;
    place.prepend(video, this.canvas);
    const slider = place.querySelector("input") as HTMLInputElement;

    place.querySelector("button")?.addEventListener("click", () => {
      if (video.paused && !this.#isWaiting) this.#play();
      else video.pause();
      this.#isWaiting = false;
    });
    slider.addEventListener("input", () => {
      video.currentTime = slider.valueAsNumber;
    });
    video.addEventListener("loadedmetadata", () => {
      slider.max = String(video.duration);
      const { videoWidth, videoHeight } = video;
      const scale = Math.min(1, LONG_EDGE_PX / Math.max(videoWidth, videoHeight));
      this.canvas.width = Math.ceil(videoWidth * scale);
      this.canvas.height = Math.ceil(videoHeight * scale);
    });
    video.addEventListener("seeking", () => this.lookAgain());
    const take = (time: number) => {
      this.#latest?.close();
      this.#latest = new VideoFrame(video, { timestamp: time * 1e6 });
      slider.value = String(time);
      void this.#outline();
    };
    const onFrame = (_now: number, { mediaTime }: VideoFrameCallbackMetadata) => {
      take(mediaTime);
      video.requestVideoFrameCallback(onFrame);
    };
    video.requestVideoFrameCallback(onFrame);
    // The browser may say nothing of a frame that comes right after another.
    video.addEventListener("seeked", () => take(video.currentTime));
  }

  get duration(): number {
    return this.#video.duration;
  }

  async open(film: PublicMediaEntry) {
    this.#place.hidden = true;
    await openFilm(this.#video, film);
    this.#place.hidden = false;
  }

  /** Outlines what is there now. */
  lookAgain() {
    this.#turn++;
    this.#isAsking = false;
    this.#playOn();
    void this.#outline();
  }

  /** One frame is asked for at a time: it may only be known much later. */
  async #outline() {
    const latest = this.#latest;
    if (this.#isAsking || !latest) return;
    const turn = this.#turn;
    const frame = latest.clone();
    const late = setTimeout(() => {
      if (turn !== this.#turn) return;
      this.#isWaiting ||= !this.#video.paused;
      this.#video.pause();
      this.#draw(frame, null);
    }, LATE_MS);
    this.#isAsking = true;
    const mask = await this.#maskAt(secondsOf(frame)).catch(() => null);
    clearTimeout(late);
    if (turn === this.#turn) {
      this.#isAsking = false;
      this.#draw(frame, mask);
      if (latest === this.#latest) this.#playOn();
      else void this.#outline();
    }
    frame.close();
  }

  #playOn() {
    if (this.#isWaiting) this.#play();
    this.#isWaiting = false;
  }

  #play() {
    this.#video.play().catch(() => {}); // it was paused again at once
  }

  #draw(frame: VideoFrame, mask: Mask | null) {
    const context = this.canvas.getContext("2d") as CanvasRenderingContext2D;
    const { width, height } = this.canvas;
    this.shown = secondsOf(frame);
    context.clearRect(0, 0, width, height);
    if (mask) {
      // The thing in all directions, less itself.
      const thing = shapeOf(mask);
      const line = Math.max(2, width / 250);
      for (let turns = 0; turns < 1; turns += 1 / 16) {
        const [x, y] = [Math.cos(turns * 2 * Math.PI), Math.sin(turns * 2 * Math.PI)];
        context.drawImage(thing, x * line, y * line, width, height);
      }
      context.globalCompositeOperation = "destination-out";
      context.drawImage(thing, 0, 0, width, height);
    }
    context.globalCompositeOperation = "destination-over";
    context.drawImage(frame, 0, 0, width, height);
    context.globalCompositeOperation = "source-over";
  }
}

const secondsOf = ({ timestamp }: VideoFrame) => timestamp / 1e6 + HALF_STEP_SEC;

function shapeOf(mask: Mask): OffscreenCanvas {
  const shape = new OffscreenCanvas(MASK_SIDE, MASK_SIDE);
  const pixels = new ImageData(MASK_SIDE, MASK_SIDE);
  mask.forEach((value, cell) => {
    // A steeper edge stays sharp when it grows with the picture.
    pixels.data.set([...COLOUR, (value - 64) * 2], cell * 4);
  });
  shape.getContext("2d")?.putImageData(pixels, 0, 0);
  return shape;
}
