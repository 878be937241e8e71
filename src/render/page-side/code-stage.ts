/** In a code stage's page that is drawn for a film: readies it, fits it to its frames and draws them. */
import { composition, isReady, mergeStage, onPageError } from "./composition.ts";

const MAX_ERRORS = 20;
const TOLD_ERRORS = 5;
const SCALE = "data-tavren-code-stage-scale";
const TRANSPARENT = "data-tavren-code-stage-transparent";

type Rect = { x: number; y: number; width: number; height: number };
type Size = { width: number; height: number };
type StageWindow = {
  __tavrenCodeStageErrorHooked?: boolean;
  __tavrenCodeStageErrors?: string[];
  /** A page may bring its own. */
  __tavrenRenderFrame?: (t: number, rafCount: number) => Promise<string[]>;
  __tavrenCodeStage?: typeof stage;
};

const page = window as unknown as StageWindow;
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
    const style = markedStyle(TRANSPARENT);
    style.textContent = "html, body { margin: 0; background: transparent; overflow: hidden }";
    (document.head ?? document.documentElement).prepend(style);
  },

  /** Where the page has its stage, if it has one with a size. */
  measure(): Rect | null {
    const element = document.getElementById("stage");
    if (!element) return null;
    const box = element.getBoundingClientRect();
    const width = Math.round(element.offsetWidth || box.width);
    const height = Math.round(element.offsetHeight || box.height);
    const x = Math.round(box.left + scrollX);
    const y = Math.round(box.top + scrollY);
    return width > 0 && height > 0 ? { x, y, width, height } : null;
  },

  /** Stretches the stage, or else the whole page, to another size. */
  scale(hasStage: boolean, { width, height }: Size, [sx, sy]: [number, number]) {
    const found = document.querySelector(`style[${SCALE}]`);
    const style = found ?? document.documentElement.appendChild(markedStyle(SCALE));
    const scaled = `transform: scale(${sx}, ${sy}) !important; transform-origin: 0 0 !important;`;
    style.textContent = `
      html, body { width: ${width}px !important; height: ${height}px !important;
        margin: 0 !important; padding: 0 !important; overflow: hidden !important }
      ${hasStage ? `#stage { position: fixed !important; left: 0 !important; top: 0 !important; margin: 0 !important; ${scaled} }` : `body { ${scaled} }`}`;
  },

  /** Gives what went wrong in the page meanwhile. A draw that takes too long still ends first. */
  frame(t: number): Promise<string[]> {
    const next = last.then(() => page.__tavrenRenderFrame?.(t, 1) ?? []);
    last = next.catch(() => {});
    return next;
  },
};
page.__tavrenCodeStage ??= stage;

async function renderFrame(t: number, rafCount: number): Promise<string[]> {
  page.__tavrenCodeStageErrors?.splice(0);
  await composition.frameAt?.(t);
  for (let i = 0; i < (rafCount === 1 ? 1 : 2); i++) await new Promise(requestAnimationFrame);
  return errors();
}

function markedStyle(mark: string): HTMLStyleElement {
  const style = document.createElement("style");
  style.setAttribute(mark, "1");
  return style;
}
