import { join, parse } from "node:path";
import { receiptContent } from "../../agents/tool-server/receipts.ts";
import type { ToolContext } from "../../agents/tool-server/tool-contract.ts";
import { nameWithEnd, sliceUtf16Safe } from "../../platform/files/file-names.ts";
import { queueOf } from "../../platform/queue.ts";
import type { KitNeeds } from "../kit.ts";
import { versionOf } from "../media/file-version.ts";
import { isStillThere, type LandedFile, landFiles } from "../media/landed-files.ts";
import type { JobReceipt } from "../media/local-job-runner.ts";
import { oneSource, type Source } from "../media/media-sources.ts";

const MAX_STEM_LENGTH = 80;
/** Agents ask for all recordings of a course at once, which together would fill the memory. */
const inTurn = queueOf(4);

export const soundSourceProps = {
  clipId: { type: "string", description: "An audio or video clip on the timeline." },
  assetId: { type: "string", description: "Project audio or video." },
  path: {
    type: "string",
    description:
      "An audio or video file on this computer (absolute, or relative to your working directory).",
  },
};

/** A file whose sound is worked on. Another `version` of it is another sound. */
export type SoundSource = Source & { version: string };

export async function soundSource(
  needs: KitNeeds,
  args: Record<string, unknown>,
  ctx: ToolContext,
): Promise<SoundSource> {
  const source = await oneSource(needs, args, ctx);
  if (source.kind === "image") throw new Error("not_sound: pass an audio or video file");
  return { ...source, version: await versionOf(source.path) };
}

/** The name of a sound that is made of another file, such as "Interview-clean.wav". */
export function soundName(label: string, end: string): string {
  const plain = parse(label)
    .name.replace(/[\\/:*?"<>|]+/g, " ")
    .trim();
  return nameWithEnd(sliceUtf16Safe(plain || "sound", MAX_STEM_LENGTH), `-${end}.wav`);
}

type Making = {
  kind: string;
  /** All that the sound depends on. */
  key: unknown[];
  name: string;
  /** What the agent reads while the sound is still being made. */
  running: string;
  /** Writes the sound and tells of it. */
  make(out: string, report: (fraction: number) => void, stop: AbortSignal): Promise<JobReceipt>;
};

/** Has a sound made that then lies in the project. The same call finds it again while it is there. */
export async function makeSound(
  needs: KitNeeds,
  args: Record<string, unknown>,
  ctx: ToolContext,
  signal: AbortSignal,
  { kind, key, name, running, make }: Making,
) {
  const { jobs } = needs;
  const jobKey = JSON.stringify(key);
  if (args.cancel === true) return receiptContent(jobs.cancel(ctx, kind, jobKey));
  const job = jobs.start(ctx, {
    kind,
    key: jobKey,
    run: (report, stop) =>
      inTurn(async () => {
        await using scratch = await needs.scratch("sound", "made");
        const out = join(scratch.path, name);
        const about = await make(out, report, stop);
        const [file] = await landFiles(needs, ctx, [out]);
        return { file, ...about, next: "Place it with add_clips by assetId." };
      }, stop),
    reuse: ({ file }) => isStillThere([file as LandedFile]),
  });
  return receiptContent(await jobs.reply(job, args, signal, kind, running));
}
