/*
 * Measures the colours of a video or photo at chosen moments and answers with numbers and, if
 * asked, scope pictures. A call finds the picture source, sorts out regions and scopes, settles
 * the moments and hands them to the models lane as one job. The frames that come back are split in
 * two: their figures go into the receipt, and their pictures follow as labelled images. The choice
 * of moments is a function of its own that needs no lane.
 */
import { asList, asRecord } from "../../agents/runtimes/loosely.ts";
import { receiptContent } from "../../agents/tool-server/receipts.ts";
import type {
  LocalTool,
  ToolContent,
  ToolContext,
} from "../../agents/tool-server/tool-contract.ts";
import type { Region } from "../../models/host/colour/measure-frame.ts";
import { thousandths } from "../../models/runtime/rounded.ts";
import { SCOPE_KINDS } from "../../studio/scope-kinds.ts";
import { arr, enumOf, num, obj, str } from "../../studio/tool-schemas/builders.ts";
import type { KitNeeds } from "../kit.ts";
import {
  latestIn,
  numberOr,
  pictureOf,
  refOf,
  sourceProps,
  spanOf,
  type VisionSource,
} from "../media/picture-source.ts";
import { givenTimes } from "./detect-faces.ts";

const COLOR_TIMES = 12;
const USUAL_COUNT = 6;
const MOST_REGIONS = 8;

const DESCRIPTION = `Measure the colour of a video or photo at given moments, on this computer, free: per channel and luma the mean and 5th/50th/95th percentiles (0–255), the luma range, clipped highlights and shadows, saturation, the cast of near-grey midtones and the average colour of regions you name; with scopes, a waveform, RGB parade, vectorscope or histogram picture per moment. Use it to check exposure, white balance and skin before and after a grade, or to match shots. Pass times (up to ${COLOR_TIMES}), or from/to with count (default ${USUAL_COUNT} across).`;

/** Tells agents in numbers what colours footage has. */
export function measureColor(needs: KitNeeds): LocalTool {
  async function call(
    args: Record<string, unknown>,
    ctx: ToolContext,
    signal: AbortSignal,
  ): Promise<ToolContent[]> {
    const source = await pictureOf(needs, args, ctx);
    // Cut to eight first and filtered after, so a malformed region among the first eight uses up a
    // place.
    const regions = asList(args.regions).slice(0, MOST_REGIONS).filter(isRegion);
    // Unknown scope names drop out without an error, since an empty list adds nothing in flatMap.
    const scopes = asList(args.scopes).flatMap(
      (name) => SCOPE_KINDS.find((kind) => kind === name) ?? [],
    );
    const times = colorTimes(args, source);
    const still = source.kind === "image";
    // A scope named twice is drawn once.
    const job = { times, regions, scopes: [...new Set(scopes)], still };
    const measured = await needs.lanes.models.measureColor(source.path, job, signal);
    if (!measured?.frames.length) {
      throw new Error("unreadable: no picture of this file could be read");
    }
    const { width, height, frames } = measured;
    const receipt = {
      ...refOf(source),
      label: source.label,
      width,
      height,
      frames: frames.map(({ t, stats }) => ({ t: thousandths(t), ...stats })),
      ...(scopes.length > 0 && { scopes }),
    };
    // Frames without a scope picture add nothing. For the others a line of text comes right before
    // the image, as the image alone doesn't say which moment it shows.
    const pictures = frames.flatMap(({ t, scopes: picture }): ToolContent[] => {
      if (!picture) return [];
      const data = Buffer.from(picture).toString("base64");
      return [
        { type: "text", text: `t=${thousandths(t)}s: ${scopes.join(", ")}` },
        { type: "image", data, mimeType: "image/png" },
      ];
    });
    return receiptContent(receipt, pictures);
  }

  const region = obj({ x: num(), y: num(), w: num(), h: num(), label: str() }, [
    "x",
    "y",
    "w",
    "h",
  ]);
  return {
    name: "measure_color",
    description: DESCRIPTION,
    inputSchema: obj({
      ...sourceProps(),
      times: arr(num(undefined, { min: 0 }), {
        maxItems: COLOR_TIMES,
        description: "Source seconds.",
      }),
      from: num(undefined, { min: 0 }),
      to: num(undefined, { min: 0 }),
      count: { type: "integer", minimum: 1, maximum: COLOR_TIMES },
      regions: arr(region, {
        maxItems: MOST_REGIONS,
        description: "Areas to average, 0–1 of the picture (a face, the sky, a wall).",
      }),
      scopes: arr(enumOf(SCOPE_KINDS), { maxItems: SCOPE_KINDS.length }),
    }),
    available: () => true,
    call: (args, ctx, signal) => call(asRecord(args), ctx, signal),
  };
}

/**
 * The four sides must be numbers; the label is optional and isn't looked at. A value that is no
 * object fails too, as its sides are then not numbers.
 */
function isRegion(value: unknown): value is Region {
  const { x, y, w, h } = asRecord(value);
  return [x, y, w, h].every((side) => typeof side === "number");
}

/** Usually the middles of equal parts of the stretch. */
export function colorTimes(
  args: Record<string, unknown>,
  source: Pick<VisionSource, "kind" | "durationSec" | "clip">,
): number[] {
  // A photo has a single moment, whatever times or range were passed.
  if (source.kind === "image") return [0];
  const given = asList(args.times);
  // Times that are passed win over from, to and count. They are held to the greatest number of
  // moments and to the latest one the source has.
  if (given.length > 0) return givenTimes(given, COLOR_TIMES, latestIn(source));
  const [from, to] = spanOf(args, source);
  // Rounded and then kept between 1 and 12, so 40 becomes 12 and 0 becomes 1. This also keeps the
  // division by the count from meeting zero.
  const wanted = Math.round(numberOr(args.count, USUAL_COUNT));
  const count = Math.min(COLOR_TIMES, Math.max(1, wanted));
  // Six moments from 0 to 12 seconds are 1, 3, 5, 7, 9 and 11. The half step keeps them off both
  // ends of the stretch, and a single moment falls in its middle.
  return Array.from({ length: count }, (_, at) =>
    thousandths(from + ((to - from) * (at + 0.5)) / count),
  );
}
