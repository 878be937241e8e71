/*
 * Turns a graphic and its raw arguments into one item for the editor, has it placed, takes
 * pictures of the result and writes a receipt. `askedItem` runs before the editor is called, so an
 * argument it refuses leaves the timeline as it was. What the editor answers about clip and frames
 * goes before what was asked, and the pictures are taken at those frames.
 */
import { asList, asRecord, asText } from "../../agents/runtimes/loosely.ts";
import { editorCall } from "../../agents/tool-server/editor-call.ts";
import { receiptContent } from "../../agents/tool-server/receipts.ts";
import type { ToolContext } from "../../agents/tool-server/tool-contract.ts";
import type { KitNeeds } from "../kit.ts";
import {
  type Graphic,
  isAbsent,
  isWhole,
  readBox,
  readDataJson,
  readDuration,
  readFontFamily,
  readFonts,
  readOn,
  USUAL_LABEL,
} from "./graphic-arguments.ts";
import { inspected, inspectionMoments } from "./inspected.ts";

const USUAL_FRAMES = 90;

/** Gives a graphic's code to the editor, which draws it. */
export async function placeLive(
  needs: Pick<KitNeeds, "editors">,
  graphic: Graphic,
  args: Record<string, unknown>,
  ctx: ToolContext,
  signal: AbortSignal,
) {
  const item = askedItem(graphic, args);
  // The usual length only helps to work out the range below. It isn't put into the item, so the
  // editor isn't told of a duration that nobody gave.
  const { startFrame, durationFrames = USUAL_FRAMES, box } = item;
  const { editors } = needs;
  const answer = await editorCall(editors, ctx, "place_graphics", { items: [item] }, { signal });
  const data = asRecord(answer.data);
  const placed = asRecord(asList(data.placed)[0]);
  const [first, last] = asList(placed.frames);
  // With `on`, or for a clip that is replaced, no start need have been given, so the editor's
  // answer is asked first.
  const start = numberOf(first) ?? startFrame ?? 0;
  // The last frame is exclusive: 30 and 120 make 90. Without it the asked duration comes out
  // again, and an empty range still counts as one frame.
  const duration = Math.max(1, (numberOf(last) ?? start + durationFrames) - start);
  const clipId = asText(placed.clipId) || asText(asList(data.clipIds)[0]) || graphic.clipId;
  const moments = inspectionMoments(start, duration);
  const { pictures, images } = await inspected(needs, ctx, moments, signal);
  const receipt = {
    status: "done",
    mode: "live",
    clipId,
    frames: { start, duration },
    ...(box && { box }),
    ...(!isAbsent(placed.on) && { on: placed.on }),
    ...(!isAbsent(placed.dataKeys) && { dataKeys: placed.dataKeys }),
    pictures,
  };
  return receiptContent(receipt, images);
}

/** What replaces a clip keeps of it all that isn't told anew. */
function askedItem({ html, clipId, trackId, label }: Graphic, args: Record<string, unknown>) {
  const on = readOn(args.on);
  // Zero is a good start, so what is missing is told by `undefined` here and not by being falsy.
  const startFrame = isAbsent(args.startFrame) ? undefined : args.startFrame;
  if (startFrame !== undefined && !isWhole(startFrame)) {
    throw new Error("`startFrame` must be a non-negative integer");
  }
  const durationFrames = isAbsent(args.durationFrames)
    ? undefined
    : readDuration(args.durationFrames);
  // A clip that is replaced already has its time, and `on` can stand in for one. Any other graphic
  // needs both numbers.
  if (!clipId && !on) {
    if (startFrame === undefined) {
      throw new Error("`startFrame` (or `on`) is needed for a new graphic");
    }
    if (durationFrames === undefined) {
      throw new Error("`durationFrames` is needed when placing a graphic by `startFrame`");
    }
  }
  // Without a new box, a replaced clip's item has no such field; a new graphic leaves it to
  // `readBox` what a missing one means.
  const box = clipId && isAbsent(args.box) ? undefined : readBox(args.box);
  const data = readDataJson(args.data);
  const fontFamily = readFontFamily(args.fontFamily);
  const fonts = readFonts(args.fonts);
  // Fields without a value are left out instead of being sent empty. `fit` is the exception: it
  // goes along as false even for a replaced clip. The usual label is only for new graphics, so
  // that a clip isn't renamed by accident.
  return {
    html,
    fit: args.fit === true,
    ...(clipId && { clipId }),
    ...(on && { on }),
    ...(startFrame !== undefined && { startFrame }),
    ...(durationFrames !== undefined && { durationFrames }),
    ...(box && { box }),
    ...(trackId && { trackId }),
    ...((label || !clipId) && { label: label || USUAL_LABEL }),
    ...(data && { data }),
    ...(fontFamily && { fontFamily }),
    ...(fonts && { fonts }),
  };
}

const numberOf = (value: unknown) => (typeof value === "number" ? value : undefined);
