/** In a code stage's page that the editor plays in a frame: the editor's messages become its pictures. */
import {
  composition,
  errorText,
  isReady,
  isRecord,
  mergeStage,
  onPageError,
  promised,
} from "./composition.ts";
import { drawWithFilms } from "./films.ts";
import { OwnMotion } from "./own-motion.ts";

/** The page may have declared it without putting it on its window. */
declare const FRAME: unknown;

const READY_CHECK_MS = 30;
const REST_AFTER_MS = 500;
/** A page that is out of sight gets no frames. */
const MOST_UNSEEN_MS = 200;

type LiveWindow = {
  __TAVREN_LIVE_HOST_INSTALLED__?: boolean;
  __TAVREN_LIVE__?: { t: number; playing: boolean };
};
const live = window as LiveWindow;

if (!live.__TAVREN_LIVE_HOST_INSTALLED__) {
  live.__TAVREN_LIVE_HOST_INSTALLED__ = true;
  install();
}

function install() {
  let isTold = false;
  let latestT = 0;
  let isWaiting = false;
  let isDrawing = false;
  let isDrawn = false;
  let resting: ReturnType<typeof setTimeout> | undefined;
  const motion = new OwnMotion();

  mergeStage({});
  live.__TAVREN_LIVE__ = { t: 0, playing: false };
  motion.watch();
  onPageError((message) => post({ type: "tavren-code-stage:error", message }));
  addEventListener("message", hear);
  const checking = setInterval(check, READY_CHECK_MS);
  document.addEventListener("DOMContentLoaded", check);
  addEventListener("load", check);
  check();

  function hear({ source, data }: MessageEvent) {
    if (parent !== window && source && source !== parent) return;
    if (!isRecord(data)) return;
    const { type, ...fields } = data;
    if (type === "tavren-code-stage:context") {
      mergeStage(isRecord(data.context) ? data.context : fields);
    } else if (type === "tavren-code-stage:seek") {
      if (isRecord(data.context)) mergeStage(data.context);
      seek(data.t, Boolean(data.playing));
    }
  }

  function seek(asked: unknown, playing: boolean) {
    const t = Number(asked);
    if (!Number.isFinite(t)) return;
    live.__TAVREN_LIVE__ = { t, playing };
    mergeStage({ playing });
    latestT = t;
    isWaiting = true;
    void draw();
  }

  /** Only ever the newest time: those that came during a long draw are passed over. */
  async function draw() {
    if (isDrawing || !isTold) return;
    isDrawing = true;
    while (isWaiting && typeof composition.frameAt === "function") {
      isWaiting = false;
      clearTimeout(resting);
      const t = latestT;
      motion.goTo(t);
      // What the page pauses before it was drawn so would be seen where it was.
      if (!isDrawn)
        await Promise.race([seen(), new Promise((go) => setTimeout(go, MOST_UNSEEN_MS))]);
      isDrawn = true;
      try {
        const isPlaying = live.__TAVREN_LIVE__?.playing === true;
        const drawn = drawWithFilms(t, isPlaying, () => composition.frameAt?.(t));
        motion.lead(); // the editor may already ask for the next time
        await promised(drawn);
      } catch (error) {
        post({ type: "tavren-code-stage:error", message: errorText(error, "frameAt failed") });
      }
    }
    isDrawing = false;
    requestAnimationFrame(() => {
      motion.lead(); // some pages draw only in tasks that they set themselves
      clearTimeout(resting);
      resting = setTimeout(() => motion.rest(), REST_AFTER_MS);
    });
  }

  function check() {
    if (isTold || !isReady()) return;
    isTold = true;
    clearInterval(checking);
    const size = { width: measure("width"), height: measure("height") };
    post({ type: "tavren-code-stage:ready", ...size });
    void draw();
  }
}

async function seen() {
  for (let i = 0; i < 2; i++) await new Promise(requestAnimationFrame);
}

function measure(side: "width" | "height"): number {
  const stage = document.getElementById("stage");
  const [offset, inner] =
    side === "width"
      ? (["offsetWidth", "innerWidth"] as const)
      : (["offsetHeight", "innerHeight"] as const);
  const frame =
    typeof FRAME === "undefined" ? undefined : (FRAME as Record<string, unknown> | null);
  const found = [
    stage?.[offset],
    stage?.getBoundingClientRect()[side],
    frame?.[side],
    composition.__TAVREN_STAGE__?.[side],
    window[inner],
  ];
  return Math.round(Number(found.find(Boolean) ?? 0)) || 0;
}

function post(message: object) {
  if (parent === window) return;
  try {
    parent.postMessage(message, "*");
  } catch {
    // nobody is there to hear it
  }
}
