import { fileURLToPath } from "node:url";
import { isDeepStrictEqual } from "node:util";
import { scoped } from "../../core/log.ts";
import type { CodeStageCaptureOpen } from "../../core/payloads/stages.ts";
import { WORK_SCHEME } from "../../core/schemes.ts";
import { guardedSession } from "../../platform/browser/guarded-session.ts";
import { bundle } from "../../platform/bundle.ts";
import { deadline } from "../../platform/deadline.ts";
import { PaintedPage } from "../../platform/painting/painted-page.ts";
import type { Rect } from "../../platform/painting/picture.ts";
import { queueByKey } from "../../platform/queue.ts";
import { type Making, OwnedSessions } from "../capture/owned-sessions.ts";
import { normalizeCodeStageBitmapToRgba } from "../capture/pixels.ts";
import type { WorkFolders } from "../work-folders/work-folders.ts";
import { askDefaultSession } from "../work-folders/work-scheme.ts";

const LOAD_TIMEOUT_MS = 60_000;
const READY_TIMEOUT_MS = 120_000;
const READY_CHECK_TIMEOUT_MS = 10_000;
const PAUSE = "new Promise((resolve) => setTimeout(resolve, 50))";
const DRAW_TIMEOUT_MS = 60_000;
const CAPTURE_TIMEOUT_MS = 20_000;
const DEFAULT_MAX_SESSIONS = 16;
const CACHE_CLEAR_INTERVAL_FRAMES = 600;
const MAX_CONSOLE_ERRORS = 20;
const BLACK = { r: 0, g: 0, b: 0, a: 1 };

type Size = { width: number; height: number };
type Stage = {
  id: string;
  page: PaintedPage;
  output: Size;
  drawn: boolean;
  frameCount: number;
  consoleErrors: string[];
};
type Host = {
  resolveCaptureTarget(
    folderKey: string,
    projectId: string,
    entry: string,
    query?: string,
  ): Promise<{ url: string }>;
};

type Deps = { host: Host; workFolders: WorkFolders; maxSessions?: number };

const log = scoped("code-stage-render");

/** Draws the pages that agents write for a film, frame by frame. */
export class CodeStageRenderer {
  #deps: Deps;
  #sessions = new OwnedSessions<Stage>("code stage capture session was closed");
  #inTurn = queueByKey();
  #script: Promise<string> | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Gives the id of a session that draws this page. */
  async open(ownerId: number, spec: CodeStageCaptureOpen): Promise<string> {
    const { maxSessions = DEFAULT_MAX_SESSIONS } = this.#deps;
    if (this.#sessions.count >= maxSessions) {
      throw new Error(`too many concurrent code stage capture sessions (limit ${maxSessions})`);
    }
    return this.#sessions.open(ownerId, (making) => this.#open(ownerId, spec, making));
  }

  /** The page at a time, as straight RGBA. */
  async frame(ownerId: number, sessionId: string, t: number): Promise<Uint8Array> {
    const stage = this.#sessions.find(ownerId, sessionId);
    if (!stage) throw new Error("unknown or closed code stage capture session");
    return this.#inTurn(sessionId, () =>
      this.#sessions.during(sessionId, () => this.#renderFrame(stage, t)),
    );
  }

  close(ownerId: number, sessionId: string): Promise<void> {
    return this.#sessions.close(ownerId, sessionId);
  }

  release(ownerId: number): Promise<void> {
    return this.#sessions.closeAllFor(ownerId);
  }

  closeAll(): Promise<void> {
    return this.#sessions.closeAll();
  }

  async #open(ownerId: number, spec: CodeStageCaptureOpen, making: Making): Promise<Stage> {
    const { id, steps, signal } = making;
    const { host, workFolders } = this.#deps;
    const { projectId, entry, query, transparent = true } = spec;
    const folderKey = `code-stage-render:${id}`;
    steps.defer(() => workFolders.close(folderKey));
    const { url } = await host.resolveCaptureTarget(folderKey, projectId, entry, query);

    const size = { width: spec.width, height: spec.height };
    const background = transparent ? {} : { background: BLACK };
    const page = await PaintedPage.open(renderSession(), { ...size, ...background, signal });
    steps.defer(() => page.close());
    const consoleErrors: string[] = [];
    page.on("console-error", (text) => {
      if (consoleErrors.length < MAX_CONSOLE_ERRORS) consoleErrors.push(text);
    });

    const context = { ...size, playing: false, ...spec.context };
    this.#script ??= bundle(fileURLToPath(new URL("../page-side/code-stage.ts", import.meta.url)));
    const setUp = `${await this.#script}; __tavrenCodeStage.setUp(${JSON.stringify(context)}, ${transparent})`;
    page.once("dom-ready", () => page.run(setUp).catch(() => {}));
    const tooLong = "code stage page did not finish loading in time";
    await deadline(page.load(url), LOAD_TIMEOUT_MS, tooLong);
    await ask(page, setUp);
    await untilReady(page, consoleErrors);

    const { outputWidth = size.width, outputHeight = size.height } = spec;
    const output = { width: outputWidth, height: outputHeight };
    await fit(page, size, output);
    page.on("gone", () => {
      if (signal.aborted) return;
      log.warn(`code stage capture window ${id} render process gone`);
      void this.close(ownerId, id);
    });
    return { id, page, output, drawn: false, frameCount: 0, consoleErrors };
  }

  async #renderFrame(stage: Stage, t: number): Promise<Uint8Array> {
    const { page, output, consoleErrors } = stage;
    consoleErrors.splice(0);
    // Fonts, pictures and compiled scripts are there only when all has been drawn once.
    if (!stage.drawn) await draw(page, t);
    stage.drawn = true;
    await draw(page, t);
    if (consoleErrors.length) {
      const texts = consoleErrors.slice(0, 3).join("; ");
      log.warn(`code stage console error at t=${t}: ${texts}`);
    }
    const image = await deadline(
      page.capture(),
      CAPTURE_TIMEOUT_MS,
      "code stage frame capture timed out",
    );
    const rgba = await normalizeCodeStageBitmapToRgba(image, output.width, output.height);
    stage.frameCount++;
    if (stage.frameCount % CACHE_CLEAR_INTERVAL_FRAMES === 0) page.clearCache().catch(() => {});
    return rgba;
  }
}

/** Its pages reach their own files and the public internet. */
function renderSession() {
  const session = guardedSession("tavren-code-stage-render", [WORK_SCHEME]);
  session.schemes.handle(WORK_SCHEME, askDefaultSession);
  return session;
}

function ask(page: PaintedPage, script: string): Promise<unknown> {
  const late = "code stage page did not answer in time";
  return deadline(page.run(script), READY_CHECK_TIMEOUT_MS, late);
}

async function untilReady(page: PaintedPage, consoleErrors: string[]) {
  const until = Date.now() + READY_TIMEOUT_MS;
  while (!(await ask(page, "__tavrenCodeStage.isReady()"))) {
    const thrown = (await ask(page, "__tavrenCodeStage.errors()").catch(() => [])) as string[];
    const texts = [...thrown, ...consoleErrors].slice(0, 5);
    if (texts.length) {
      throw new Error(`code stage page reported errors before ready: ${texts.join("; ")}`);
    }
    if (Date.now() > until) {
      throw new Error("code stage page never set window.__ready and window.frameAt");
    }
    await ask(page, PAUSE); // the page's own frames go on only while it is asked something
  }
}

/** Makes the page's stage fill the frames. */
async function fit(page: PaintedPage, size: Size, output: Size) {
  const found = (await ask(page, "__tavrenCodeStage.measure()")) as Rect | null;
  const whole = { x: 0, y: 0, ...size };
  const stage = found ?? whole;
  if (isDeepStrictEqual([stage, output], [whole, size])) return;
  const layout = {
    width: Math.max(size.width, stage.width),
    height: Math.max(size.height, stage.height),
  };
  const scale = Math.max(output.width / stage.width, output.height / stage.height);
  // Of another shape, the stage is drawn in its own, and its picture is stretched.
  const picture = {
    width: sideOf(stage.width * scale, output.width),
    height: sideOf(stage.height * scale, output.height),
  };
  await page.show(stage, { layout, picture });
}

const sideOf = (exact: number, wanted: number) =>
  Math.abs(exact - wanted) < 1 ? wanted : Math.round(exact);

async function draw(page: PaintedPage, t: number) {
  const drawing = page.run(`__tavrenCodeStage.frame(${t})`) as Promise<string[]>;
  const errors = await deadline(drawing, DRAW_TIMEOUT_MS, "code stage frame draw timed out");
  if (errors.length) throw new Error(`code stage frame error at t=${t}: ${errors.join("; ")}`);
}
