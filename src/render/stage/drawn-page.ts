import { fileURLToPath } from "node:url";
import { WORK_SCHEME } from "../../core/schemes.ts";
import { guardedSession } from "../../platform/browser/guarded-session.ts";
import { bundle } from "../../platform/bundle.ts";
import { deadline } from "../../platform/deadline.ts";
import { PaintedPage } from "../../platform/painting/painted-page.ts";
import type { Rect } from "../../platform/painting/picture.ts";
import { askDefaultSession } from "../work-folders/work-scheme.ts";

const LOAD_TIMEOUT_MS = 60_000;
const READY_TIMEOUT_MS = 120_000;
const READY_CHECK_TIMEOUT_MS = 10_000;
const DRAW_TIMEOUT_MS = 60_000;
const CAPTURE_TIMEOUT_MS = 20_000;
const PAUSE = "new Promise((resolve) => setTimeout(resolve, 50))";
const MAX_ERRORS = 20;
const TOLD_ERRORS = 5;

/** What is told of a page that doesn't come to draw, or not in time. */
export type Complaints = {
  loading: string;
  answering: string;
  neverReady: string;
  /** It is ready, and has nothing that draws it. */
  undrawn?: string;
  errors(texts: string[]): string;
  drawing: string;
  picturing: string;
};

type Options = Parameters<typeof PaintedPage.open>[1] & {
  /** The name of what its pages share. They reach their own files and the public internet. */
  session: string;
  complaints: Complaints;
  /** For a page that is told of its stage and of the errors in its frames. */
  setUp?: { context: Record<string, unknown>; isTransparent: boolean };
};

let script: Promise<string> | undefined;

/** A page that draws itself for each time it is asked for, open and ready. */
export class DrawnPage {
  readonly painted: PaintedPage;
  /** What it wrote to its console as errors, until somebody empties it. */
  readonly frameConsoleErrors: string[] = [];
  #complaints: Complaints;
  #hasDrawn = false;

  private constructor(painted: PaintedPage, complaints: Complaints) {
    this.painted = painted;
    this.#complaints = complaints;
    painted.on("console-error", (text) => {
      if (this.frameConsoleErrors.length < MAX_ERRORS) this.frameConsoleErrors.push(text);
    });
  }

  static async open(url: string, options: Options): Promise<DrawnPage> {
    const { session, complaints, setUp, ...painting } = options;
    await using steps = new AsyncDisposableStack();
    script ??= bundle(fileURLToPath(new URL("../page-side/code-stage.ts", import.meta.url)));
    const painted = await PaintedPage.open(sessionNamed(session), {
      ...painting,
      script: await script,
    });
    steps.defer(() => painted.close());
    const page = new DrawnPage(painted, complaints);
    const told = setUp && `${JSON.stringify(setUp.context)}, ${setUp.isTransparent}`;
    const begin = `__tavrenCodeStage.setUp(${told})`;
    if (told) painted.once("dom-ready", () => painted.run(begin).catch(() => {}));
    await deadline(painted.load(url), LOAD_TIMEOUT_MS, complaints.loading);
    if (told) await page.#ask(begin);
    await page.#untilReady();
    steps.move();
    return page;
  }

  close(): Promise<void> {
    return this.painted.close();
  }

  /** Where it has its stage, if it has one with a size. */
  async measure(): Promise<Rect | null> {
    return (await this.#ask("__tavrenCodeStage.measure()")) as Rect | null;
  }

  /** Makes its stage fill the pictures. Many pages centre it, and have it elsewhere in a new layout. */
  async fill(stage: Rect, sizes: Parameters<PaintedPage["show"]>[1]) {
    await this.painted.show(stage, sizes);
    const { x, y } = (await this.measure()) ?? stage;
    if (x !== stage.x || y !== stage.y) await this.painted.show({ ...stage, x, y }, sizes);
  }

  /** Draws a time. Gives what went wrong in the page meanwhile. */
  async draw(t: number, animationFrames: 1 | 2 = 1): Promise<string[]> {
    const frame = `__tavrenCodeStage.frame(${t}, ${animationFrames})`;
    const draw = () => deadline(this.painted.run(frame), DRAW_TIMEOUT_MS, this.#complaints.drawing);
    // Fonts, pictures and compiled scripts are there only when all has been drawn once.
    const first = this.#hasDrawn ? [] : ((await draw()) as string[]);
    if (first.length) return first;
    this.#hasDrawn = true;
    return (await draw()) as string[];
  }

  /** Has what was drawn pictured, in one of the page's ways. */
  picture<T>(
    take: (painted: PaintedPage) => Promise<T>,
    { isLast }: { isLast: boolean },
  ): Promise<T> {
    const tooLate = this.#complaints.picturing;
    return this.painted.inTime(take(this.painted), { waitMs: CAPTURE_TIMEOUT_MS, tooLate, isLast });
  }

  #ask(question: string): Promise<unknown> {
    return deadline(this.painted.run(question), READY_CHECK_TIMEOUT_MS, this.#complaints.answering);
  }

  async #untilReady() {
    const until = performance.now() + READY_TIMEOUT_MS;
    while (!(await this.#ask("__tavrenCodeStage.isReady()"))) {
      const thrown = (await this.#ask("__tavrenCodeStage.errors()").catch(() => [])) as string[];
      const texts = [...thrown, ...this.frameConsoleErrors].slice(0, TOLD_ERRORS);
      if (texts.length) throw new Error(this.#complaints.errors(texts));
      if (performance.now() > until) {
        const { neverReady, undrawn = neverReady } = this.#complaints;
        throw new Error((await this.#ask("window.__ready === true")) ? undrawn : neverReady);
      }
      await this.#ask(PAUSE); // the page's own frames go on only while it is asked something
    }
  }
}

function sessionNamed(name: string) {
  const session = guardedSession(name, [WORK_SCHEME]);
  session.schemes.handle(WORK_SCHEME, askDefaultSession);
  return session;
}
