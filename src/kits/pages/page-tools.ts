/*
 * Gives agents still pictures of a page at chosen times, or a longer run of frames written as
 * image files. Stills are drawn within the call and come back as pictures; frames are drawn by a
 * job that can outlast the call, report progress and be cancelled. Both ways check their arguments
 * first, find the page's composition entry, and open it at an address in a work folder. That
 * folder is opened under a key, and the frame job uses a key of its own so that it can close its
 * folder when it ends.
 */
import { mkdir } from "node:fs/promises";
import { basename } from "node:path";
import { asList, asRecord, asText } from "../../agents/runtimes/loosely.ts";
import { receiptContent } from "../../agents/tool-server/receipts.ts";
import type {
  LocalTool,
  ToolContent,
  ToolContext,
} from "../../agents/tool-server/tool-contract.ts";
import { buildCodeStageUrl } from "../../render/stage/code-stage-url.ts";
import type { KitNeeds } from "../kit.ts";
import { placeInWorkspace } from "../media/working-folder.ts";
import { compositionEntry, type Entry, entryOf, workspaceOf } from "./composition-entry.ts";
import { mountCodeStage } from "./mount-code-stage.ts";
import { framesIn, renderFrames } from "./page-frames.ts";
import { pageMotion } from "./page-motion.ts";
import { renderStills } from "./page-stills.ts";
import { LOOK, MAX_STILLS, RENDER_FRAMES, STILL_HEIGHT } from "./page-tool-schemas.ts";

const RENDER = "render_frames";
const USUAL_FPS = 30;
const USUAL_OUT = "frames";

type Args = Record<string, unknown>;

/** Lets agents see the pages that they write, have them drawn, and put them on the timeline. */
export function pageTools(needs: KitNeeds): LocalTool[] {
  const { workFolders, jobs } = needs;

  const addressOf = (key: string, { workspace, path }: Entry) =>
    buildCodeStageUrl(workFolders.open(key, workspace), path, { liveHost: false });

  async function look(args: Args, ctx: ToolContext, signal: AbortSignal): Promise<ToolContent[]> {
    // Unusable times are dropped without a word, and the call fails when none is left: [-1, "2",
    // 3] becomes [3].
    const times = asList(args.times).filter((t) => Number.isFinite(t) && (t as number) >= 0);
    if (times.length === 0) throw new Error("`times` must list at least one time in seconds");
    if (times.length > MAX_STILLS) {
      throw new Error(`at most ${MAX_STILLS} times per call; ask again for the rest`);
    }
    const asked = typeof args.height === "number" ? Math.round(args.height) : STILL_HEIGHT.usual;
    // A height outside the limits is moved to the nearest one, not refused.
    const mostHeight = Math.min(Math.max(asked, STILL_HEIGHT.least), STILL_HEIGHT.most);
    const window = pageMotion(args.motion);
    const url = addressOf(ctx.sessionId, await compositionEntry(args.page, ctx));
    const wanted = { times: times as number[], mostHeight, ...(window && { motion: window }) };
    const { stills, motion, leftOut } = await renderStills(url, wanted, signal);
    // Each still becomes two items, its time and size and then the picture, so a reader can tell
    // which moment a picture shows.
    const pictures = stills.flatMap(({ t, jpeg, width, height }): ToolContent[] => [
      { type: "text", text: `t=${t}s (${width}x${height})` },
      { type: "image", data: jpeg.toString("base64"), mimeType: "image/jpeg" },
    ]);
    if (motion) return receiptContent({ motion, ...leftOut }, pictures);
    return leftOut.note ? [...pictures, { type: "text", text: leftOut.note }] : pictures;
  }

  async function render(args: Args, ctx: ToolContext, signal: AbortSignal) {
    const run = askedRun(args);
    const folder = askedFolder(args.out);
    const page = basename(asText(args.page).trim());
    const { from, duration, fps, transparent } = run;
    // Built after defaults are filled in, so leaving out `fps` or giving 30 names the same job. A
    // cancel has to repeat the arguments of the render it means.
    const key = JSON.stringify([page, from, duration, fps, folder, transparent]);
    // Comes before the page is looked up, so cancelling doesn't depend on the page still being
    // found.
    if (args.cancel === true) return receiptContent(jobs.cancel(ctx, RENDER, key));

    const entry = await compositionEntry(args.page, ctx);
    const out = await placeInWorkspace(workspaceOf(ctx), entryOf(folder));
    if (out === null) throw new Error(OUT_REFUSED);
    const job = jobs.start(ctx, {
      kind: RENDER,
      key,
      reuse: () => false, // the page may draw something else by now
      async run(report, stop) {
        // The session may be closed before its frames are drawn.
        const folderKey = `${ctx.sessionId}:${RENDER}:${key}`;
        try {
          const url = addressOf(folderKey, entry);
          await mkdir(out, { recursive: true });
          const progress = { report, signal: stop };
          const drawn = await renderFrames(url, { ...run, out }, progress);
          const { width, height, frames, seconds, leftOut } = drawn;
          // Names have at least five digits, such as 00007.jpg. Transparent frames are PNG because
          // JPEG has no alpha channel.
          const pattern = transparent ? "%05d.png" : "%05d.jpg";
          const size = `${width}x${height}`;
          return { frames, fps, out, pattern, size, seconds, ...leftOut };
        } finally {
          // Runs after success, failure or a stop alike, so the job's own folder isn't left open.
          workFolders.close(folderKey);
        }
      },
    });
    const next = `Rendering ${framesIn(run)} frames into ${out}.`;
    return receiptContent(await jobs.reply(job, args, signal, RENDER, next));
  }

  return [
    {
      name: "look",
      ...LOOK,
      available: () => true,
      call: (args, ctx, signal) => look(asRecord(args), ctx, signal),
    },
    {
      name: RENDER,
      ...RENDER_FRAMES,
      available: () => true,
      call: (args, ctx, signal) => render(asRecord(args), ctx, signal),
    },
    mountCodeStage(needs),
  ];
}

function askedRun(args: Args) {
  // A missing `duration` becomes NaN here and fails the check below; the zeros in the pattern
  // don't stand in for it. Numeric text such as "5" is accepted.
  const [duration = 0, from = 0, fps = 0] = [
    args.duration,
    args.from ?? 0,
    args.fps ?? USUAL_FPS,
  ].map(Number);
  const isUsable = [duration, from, fps].every(Number.isFinite) && duration > 0 && from >= 0;
  if (!isUsable || fps < 1 || fps > 60) {
    throw new Error("`duration` must be above 0, `from` 0 or more, `fps` between 1 and 60");
  }
  return { duration, from, fps, transparent: args.transparent === true };
}

const OUT_REFUSED = "`out` is a directory inside edit/, such as frames or frames-16x9";

function askedFolder(value: unknown): string {
  const name = asText(value).trim() || USUAL_OUT;
  // Looks at whole path parts: "a/../b" is refused, while "a..b" passes.
  if (/^[\\/]/.test(name) || name.split(/[\\/]/).includes("..")) throw new Error(OUT_REFUSED);
  return name;
}
