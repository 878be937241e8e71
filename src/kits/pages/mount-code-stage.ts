/*
 * Turns an agent's request into an editor call that mounts, updates or removes a page clip on the
 * timeline. The arguments are first checked and cleaned, then sent with either a remove flag or a
 * request to bump the revision. The editor's answer is merged with what was asked, so that the
 * receipt can name the clip even where the answer leaves it out. Undefined fields are dropped both
 * from the request and from the picked results.
 */
import { asRecord, asText } from "../../agents/runtimes/loosely.ts";
import { editorCall } from "../../agents/tool-server/editor-call.ts";
import { receiptContent } from "../../agents/tool-server/receipts.ts";
import type { LocalTool, ToolContext } from "../../agents/tool-server/tool-contract.ts";
import { sliceUtf16Safe } from "../../platform/files/file-names.ts";
import type { KitNeeds } from "../kit.ts";
import { compositionEntry, entryOf, pageName } from "./composition-entry.ts";
import { MOUNT_CODE_STAGE } from "./page-tool-schemas.ts";

const NAME = "mount_code_stage";
const LABEL_LENGTH = 80;
const MOUNTED =
  "The page is mounted live in the dedicated Vistrel sandbox on the timeline. Edits to files in edit/ reload in the player by themselves and render natively on export; no baking with render_frames or the skill's encode script is needed.";
const REMOVED = "Removed the live Vistrel stage clip from the timeline.";

type Args = Record<string, unknown>;

/** Puts an agent's page on the timeline, where the editor plays it live. */
export function mountCodeStage({ editors }: Pick<KitNeeds, "editors">): LocalTool {
  return {
    name: NAME,
    ...MOUNT_CODE_STAGE,
    available: () => true,
    async call(given, ctx, signal) {
      const args = asRecord(given);
      const isRemoved = args.remove === true;
      // A bad frame number throws here, before the editor is asked for anything.
      const asked = await askedStage(args, ctx);
      const how = isRemoved ? { remove: true } : { bumpRevision: true };
      const answer = await editorCall(editors, ctx, NAME, { ...asked, ...how }, { signal });
      const data = asRecord(answer.data);
      const clip = asRecord(data.clip);
      // For each field the answer itself comes first, then its clip, then the request. A removal
      // answered by nothing but a count thus still gets its clipId from what was asked.
      const found = known({
        clipId: [data.clipId, clip.id, asked.clipId].find(isText),
        entry: [data.entry, clip.entry, asked.entry].find(isText),
        ...(!isRemoved && {
          startFrame: [data.startFrame, clip.startFrame, asked.startFrame].find(isNumber),
          durationFrames: [data.durationFrames, clip.durationFrames, asked.durationFrames].find(
            isNumber,
          ),
          revision: [data.revision, clip.revision].find(isNumber),
        }),
      });
      // `found` has to come after `data`, so that the picked values win over fields of the same
      // name.
      const receipt = isRemoved
        ? { ok: true, removed: true, ...data, ...found, note: REMOVED }
        : { ok: true, ...data, ...found, note: MOUNTED };
      return receiptContent(receipt, answer.images);
    },
  };
}

/** What the editor is asked for, without what the agent left open. */
async function askedStage(args: Args, ctx: ToolContext) {
  const startFrame = wholeNumber(args.startFrame, 0, "`startFrame` must be a non-negative integer");
  const durationFrames = wholeNumber(
    args.durationFrames,
    1,
    "`durationFrames` must be a positive integer",
  );
  // A removal works the entry out from the name alone and doesn't look the page up. Without a page
  // the entry stays out, and clipId can name the clip.
  const removedPage = args.remove === true ? pageName(args.page) : undefined;
  const entry =
    args.remove === true
      ? removedPage && entryOf(removedPage)
      : (await compositionEntry(args.page, ctx)).path;
  // Text that is blank once trimmed becomes undefined and is dropped, and a query of "??a=1" goes
  // out as "a=1". An opaque of false is kept, while a 1 is dropped.
  return known({
    entry,
    startFrame,
    durationFrames,
    label: sliceUtf16Safe(asText(args.label).trim(), LABEL_LENGTH) || undefined,
    query: asText(args.query).trim().replace(/^\?+/, "") || undefined,
    opaque: typeof args.opaque === "boolean" ? args.opaque : undefined,
    clipId: asText(args.clipId).trim() || undefined,
  });
}

function wholeNumber(value: unknown, least: number, refusal: string): number | undefined {
  // Null counts as left open, just as a missing value does.
  if (value === undefined || value === null) return undefined;
  // Nothing is converted: 1.5 is refused, and so is the text "3".
  if (Number.isInteger(value) && (value as number) >= least) return value as number;
  throw new Error(refusal);
}

const isText = (value: unknown) => typeof value === "string";
const isNumber = (value: unknown) => typeof value === "number";

const known = (values: Args): Args =>
  Object.fromEntries(Object.entries(values).filter(([, value]) => value !== undefined));
