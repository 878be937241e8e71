/** In a code stage's page that is drawn for a film: readies it, finds its stage and draws its frames. */
import { composition, isReady, mergeStage, onPageError, promised } from "./composition.ts";
import { drawWithFilms } from "./films.ts";
import { fontsLoaded } from "./fonts.ts";
import { OwnMotion } from "./own-motion.ts";
import { picturesLoaded } from "./pictures.ts";

const MAX_ERRORS = 20;
const TOLD_ERRORS = 5;
const MOST_TASKS_MS = 100;
const TRANSPARENT = "data-tavren-code-stage-transparent";

type Rect = { x: number; y: number; width: number; height: number };
type StageWindow = {
  __tavrenCodeStageErrorHooked?: boolean;
  __tavrenCodeStageErrors?: string[];
  /** A page may bring its own. */
  __tavrenRenderFrame?: (t: number, rafCount: number) => Promise<string[]>;
  __tavrenCodeStage?: typeof stage;
};

const page = window as unknown as StageWindow;
const motion = new OwnMotion();
const errors = () => page.__tavrenCodeStageErrors?.slice(0, TOLD_ERRORS) ?? [];

let last: Promise<unknown> = Promise.resolve();
const stage = {
  isReady,
  errors,

  setUp(context: Record<string, unknown>, isTransparent: boolean) {
    mergeStage(context);
    if (!page.__tavrenCodeStageErrorHooked) {
      page.__tavrenCodeStageErrorHooked = true;
      page.__tavrenCodeStageErrors = [];
      onPageError((text) => {
        const kept = page.__tavrenCodeStageErrors;
        if (kept && kept.length < MAX_ERRORS) kept.push(text);
      });
    }
    page.__tavrenRenderFrame ??= renderFrame;
    if (!isTransparent || document.querySelector(`style[${TRANSPARENT}]`)) return;
    const style = document.createElement("style");
    style.setAttribute(TRANSPARENT, "1");
    style.textContent = "html, body { margin: 0; background: transparent; overflow: hidden }";
    (document.head ?? document.documentElement).prepend(style);
  },

  /** Where the page has its stage, if it has one with a size. Only what is in sight can be drawn. */
  measure(): Rect | null {
    const element = document.getElementById("stage");
    if (!element) return null;
    element.scrollIntoView({ block: "start", inline: "start", behavior: "instant" });
    const box = element.getBoundingClientRect();
    const width = Math.round(element.offsetWidth || box.width);
    const height = Math.round(element.offsetHeight || box.height);
    const x = Math.round(box.left + scrollX);
    const y = Math.round(box.top + scrollY);
    return width > 0 && height > 0 ? { x, y, width, height } : null;
  },

  /** Gives what went wrong in the page meanwhile. A draw that takes too long still ends first. */
  frame(t: number, animationFrames: number): Promise<string[]> {
    const draw = page.__tavrenRenderFrame ?? renderFrame;
    const next = last.then(() => draw(t, animationFrames));
    last = next.catch(() => {});
    return next;
  },
};
page.__tavrenCodeStage = stage;
motion.watch();

/** Some libraries draw only in tasks that they set themselves meanwhile, and those may set further ones. */
function tasksDone() {
  const done = scheduler.postTask(() => {}, { priority: "background" });
  return Promise.race([done, new Promise((resolve) => setTimeout(resolve, MOST_TASKS_MS))]);
}

async function renderFrame(t: number, rafCount: number): Promise<string[]> {
  page.__tavrenCodeStageErrors?.splice(0);
  motion.goTo(t);
  const drawn = drawWithFilms(t, false, () => composition.frameAt?.(t));
  motion.lead(); // all else may take longer than what has just begun
  await promised(drawn);
  await tasksDone();
  await picturesLoaded();
  await fontsLoaded();
  motion.lead();
  for (let i = 0; i < (rafCount === 1 ? 1 : 2); i++) await new Promise(requestAnimationFrame);
  return errors();
}
