/*
 * Opens a public page as a chosen device and keeps either a picture of one screen or a film of it
 * scrolling. A picture is made within the call itself. A film goes through the job runner under a
 * key made from its arguments, so the same arguments lead back to the same job, also to cancel it.
 * Both ways use the page inside withPage, which closes it afterwards.
 */
import { join } from "node:path";
import { asRecord } from "../../agents/runtimes/loosely.ts";
import { receiptContent } from "../../agents/tool-server/receipts.ts";
import type {
  LocalTool,
  ToolContent,
  ToolContext,
} from "../../agents/tool-server/tool-contract.ts";
import type { PageFacts } from "../../browser/page-facts.ts";
import { checkPublicUrl } from "../../platform/public-address.ts";
import type { LocalJobSpec } from "../media/local-job-runner.ts";
import { clampInt, deviceOf, saying } from "./arguments.ts";
import { DEVICES } from "./devices.ts";
import { pageFileName } from "./file-names.ts";
import { keepMaterial, keepPicture, keptIn, type WebKitNeeds } from "./keep-material.ts";
import { asJpeg, preview } from "./pictures.ts";
import { recordScroll } from "./record-scroll.ts";
import { notFound, openWebPage, type WebPage } from "./web-page.ts";
import { CAPTURE_PAGE } from "./web-tool-schemas.ts";

type Args = Record<string, unknown>;

const NAME = "capture_page";
const FPS = 30;
const SECONDS = 10;
const LEAST_SECONDS = 2;

/** Keeps a screen of a public page, or a film of how it scrolls, as material. */
export function capturePageTool(needs: WebKitNeeds): LocalTool {
  const { jobs, ffmpeg } = needs;

  async function keepScreen(url: URL, args: Args, ctx: ToolContext): Promise<ToolContent[]> {
    const device = deviceOf(args.device);
    return withPage(url, device, async (page, facts) => {
      const find = saying(args.find);
      // Screens count from 0: on a page of 5, a wish for 9 gives 4, and 2.7 gives 2. A phrase to
      // find takes precedence over this number.
      const screen = clampInt(args.screen, 0, facts.screens - 1, 0);
      await (find ? showPhrase(page, find) : page.scrollTo({ screen }));
      const picture = await page.capture();
      const receipt = await keepPicture(needs, ctx, {
        name: `${pageFileName(args.name, url, "screen")}.jpg`,
        bytes: await asJpeg(picture),
        label: facts.title || url.hostname,
        ...DEVICES[device].picture,
        source: facts.url,
      });
      return receiptContent(receipt, [await preview(picture)]);
    });
  }

  async function filming(url: URL, args: Args, ctx: ToolContext): Promise<LocalJobSpec> {
    const device = deviceOf(args.device);
    // The arguments go into the key as they were sent, before defaults or bounds apply. Leaving
    // out seconds and sending 10 are thus two different jobs, though the films are equally long.
    const { find, from, to, seconds, name } = args;
    return {
      kind: NAME,
      key: JSON.stringify([url.href, device, find, from, to, seconds, name]),
      reuse: await keptIn(needs, ctx),
      isOfToday: true,
      run: (report, signal) =>
        withPage(url, device, async (page, facts) => {
          // Opening the page isn't given the signal, so an abort in the meantime is noticed here,
          // before anything is recorded.
          signal.throwIfAborted();
          const { screens } = facts;
          const phrase = saying(find);
          // A phrase that isn't on the page throws and ends the job. One that is found sets the
          // starting screen, and `from` is then ignored.
          const found = phrase && (await showPhrase(page, phrase));
          // Ten seconds unless a finite number was sent. Anything below 2, negative numbers too,
          // is raised to 2 further down.
          const length =
            typeof seconds === "number" && Number.isFinite(seconds) ? seconds : SECONDS;
          await using folder = await needs.scratch("web", "scroll");
          const out = join(folder.path, `${pageFileName(name, url, "scroll")}.mp4`);
          const made = await recordScroll(page, {
            from: phrase ? Number(found) : clampInt(from, 0, screens - 1, 0),
            to: to === undefined ? undefined : clampInt(to, 0, screens, screens),
            seconds: Math.max(LEAST_SECONDS, length),
            fps: FPS,
            out,
            ffmpeg: ffmpeg(),
            signal,
            report,
          });
          // The await is needed: without it the scratch folder would be disposed of while the film
          // in it was still being kept.
          return await keepMaterial(needs, ctx, out, {
            kind: "video",
            label: `${facts.title || url.hostname} (scroll)`,
            width: made.width,
            height: made.height,
            durationSec: made.seconds,
            source: facts.url,
          });
        }),
    };
  }

  return {
    name: NAME,
    ...CAPTURE_PAGE,
    available: () => true,
    async call(given, ctx, signal) {
      const args = asRecord(given);
      // Checked ahead of both ways, so neither opens a page for an address that was refused.
      const url = await checkPublicUrl(args.url);
      if (args.what !== "scroll") return keepScreen(url, args, ctx);
      // Needed for a cancel as well, because the key comes from it. Building it opens no page;
      // that waits until the job runs.
      const spec = await filming(url, args, ctx);
      if (args.cancel === true) return receiptContent(jobs.cancel(ctx, NAME, spec.key));
      const job = jobs.start(ctx, spec);
      const running = "Recording the page scrolling.";
      return receiptContent(await jobs.reply(job, args, signal, NAME, running));
    },
  };
}

/** Gives the screen that it is on. Another place isn't kept for it. */
async function showPhrase(page: WebPage, phrase: string): Promise<number> {
  const { top, isFound } = await page.scrollTo({ find: phrase });
  if (!isFound) throw new Error(notFound(phrase));
  // With screens 800 high, a phrase that scrolls the page to 1700 is on screen 2, the third one.
  return Math.floor(top / page.css.height);
}

async function withPage<T>(
  url: URL,
  device: keyof typeof DEVICES,
  use: (page: WebPage, facts: PageFacts) => Promise<T>,
): Promise<T> {
  const page = await openWebPage(url.href, device);
  try {
    // Awaited inside the try, so the page stays open until `use` has finished. Failing to read the
    // facts closes it too.
    return await use(page, await page.facts());
  } finally {
    await page.close();
  }
}
