import { messageOf } from "../../platform/because.ts";
import { BrowserGone } from "../../platform/browser/debugger-pipe.ts";
import type { PictureFile } from "../../platform/painting/frame-clock.ts";
import { LastingPage } from "../../platform/painting/lasting-page.ts";
import { type Complaints, DrawnPage } from "../../render/stage/drawn-page.ts";

const WINDOW = { width: 1080, height: 1920 };
const WHITE = { r: 255, g: 255, b: 255, a: 1 };

/** An agent's page whose stage can be pictured at any time. Nobody sees it. */
export type OpenedPage = {
  /** Of its stage. */
  width: number;
  height: number;
  /** The stage at a time in seconds. One picture is asked for after the other. */
  capture(t: number, as?: PictureFile): Promise<Buffer>;
  /** What was left out of the pictures so far, for whoever asked for them. */
  leftOut(): { note?: string };
  close(): Promise<void>;
};

type Options = {
  /** Whether nothing shows where the page paints nothing. */
  transparent?: boolean;
  /** Closes the page whenever it comes. */
  signal?: AbortSignal;
};

const STILL =
  "the page got its browser stuck, so GIFs stand still in it and SVG animations are missing: let frameAt draw what they show";
const CLOSED = "the page was closed";
const NO_ANSWER = "the page did not answer in time";
const COMPLAINTS: Complaints = {
  loading:
    "the page did not finish loading in time: a script on it never returns, or a file or library it loads never answers",
  answering: NO_ANSWER,
  neverReady: "the page never set window.__ready (check its fonts, images and data paths)",
  undrawn:
    "the page never set window.frameAt: a function that a module declares isn't on its window by itself",
  errors: (texts) => `the page reported errors before it was ready:\n${texts.join("\n")}`,
  drawing: NO_ANSWER,
  picturing: "the page could not be pictured in time",
};

/** Each page has a browser of its own, which goes with it. */
const plainly = (error: unknown) => (error instanceof BrowserGone ? new Error(CLOSED) : error);

/** Opens a page that draws itself by `frameAt`, and waits until it is ready to. */
export async function openPage(
  url: string,
  { transparent = false, signal }: Options = {},
): Promise<OpenedPage> {
  const options = {
    session: "tavren-agent-render",
    complaints: COMPLAINTS,
    ...WINDOW,
    ...(!transparent && { background: WHITE }),
    ...(signal && { signal }),
  };
  let size = { width: 0, height: 0 };
  const page = await LastingPage.open(async (how) => {
    await using opening = new AsyncDisposableStack();
    const drawn = await DrawnPage.open(url, { ...options, ...how });
    opening.defer(() => drawn.close());
    const stage = await drawn.measure();
    if (!stage) throw new Error("the page has no #stage with a size");
    const { x, y, width, height } = stage;
    size = { width, height };
    const layout = { width: Math.max(0, x) + width, height: Math.max(0, y) + height };
    await drawn.fill(stage, { layout, picture: size });
    opening.move();
    return drawn;
  }).catch((error) => {
    throw plainly(error);
  });
  const close = () => page.close();
  return {
    ...size,
    close,
    leftOut: () => (page.isStill ? { note: STILL } : {}),
    async capture(t, as = "png") {
      try {
        return await page.ask(async (drawn, how) => {
          if (drawn.painted.isGone) throw new Error(CLOSED);
          await drawn.draw(t, 2);
          return drawn.picture((painted) => painted.picture(as), how);
        });
      } catch (error) {
        const message = messageOf(plainly(error));
        await close();
        const when = `frameAt(${t}s)`;
        throw message.startsWith(when) ? error : new Error(`${when} failed: ${message}`);
      }
    },
  };
}
