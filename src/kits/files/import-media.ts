/*
 * Answers an agent's call in one of two ways: without paths it passes the request on to the site,
 * which answers with a token; with paths it brings the files in. Each path is first read as a look
 * or as media, then both groups are handed to the project, files before looks. Misses from reading
 * and from placing end up in one list, so a call can succeed in part and still name what failed.
 */
import {
  importMediaAsksForToken,
  importMediaPaths,
} from "../../agents/runtimes/tool-permission.ts";
import { answerOf } from "../../agents/tool-server/forward-tool.ts";
import { receiptContent } from "../../agents/tool-server/receipts.ts";
import type { LocalTool } from "../../agents/tool-server/tool-contract.ts";
import type { KitNeeds } from "../kit.ts";
import {
  type GivenFile,
  type GivenLut,
  type GivenMiss,
  isLutName,
  NothingBroughtIn,
  readGiven,
  readLut,
} from "./given-files.ts";
import { type IntoProjectNeeds, intoProject, lutsIntoProject } from "./into-project.ts";

const PLACE = "Place them with add_clips by assetId.";
const GRADE =
  'Grade with set_clip_color: lut:"lut:<id>" for a look, input:"lut:<id>" for a camera LUT (log to Rec.709).';

const DESCRIPTION = [
  "Makes files on this computer media of this project: footage or audio the creator names, a file you made (with ffmpeg, a script, a render of your own page or a download), or a reference.",
  "Paths are absolute or relative to your working folder.",
  "A file in your working directory or a temp folder is copied into the project's `generated/`; any other file stays where it is and the project links to it in `media/`; a file already in the project folder stays put.",
  "Each one is media of the project at once: it is in the media panel, with the asset id that add_clips takes and with `inProject`, its path inside the project folder (`file`, the absolute path, when the project has no folder). Moving or renaming the link inside `media/` files it in a folder of the panel.",
  "Nothing is uploaded: a cloud service that needs a file copies it when it runs.",
  "A .cube LUT is copied into the project's `luts/` and becomes one of its LUTs: you get the lut:<id> that set_clip_color takes.",
  "Called with no arguments it returns the token and base_url for the skill's import-media script (speech recognition, charged per minute of the recording, with no confirmation: transcribe what the task needs, once per recording).",
].join(" ");

type Needs = IntoProjectNeeds & Pick<KitNeeds, "forwardToSite" | "imported">;

/** The tool with which agents make files of this computer part of the project. */
export function importMedia(needs: Needs): LocalTool {
  // `paths` isn't marked as required in the schema, because a call without it is the request for a
  // token.
  return {
    name: "import_media",
    description: DESCRIPTION,
    inputSchema: {
      type: "object",
      properties: {
        paths: {
          type: "array",
          items: { type: "string" },
          minItems: 1,
          description: "Video, audio or image files, or .cube LUTs, on this computer.",
        },
      },
    },
    available: () => true,
    async call(args, ctx, signal) {
      if (importMediaAsksForToken(args)) {
        return answerOf(await needs.forwardToSite("import_media", {}, ctx, signal));
      }
      const paths = importMediaPaths(args);
      // Reached when `paths` was given but holds nothing usable, such as a single blank string.
      if (paths.length === 0) {
        throw new Error("`paths` must name at least one file on this computer");
      }
      const [files, luts, failed]: [GivenFile[], GivenLut[], GivenMiss[]] = [[], [], []];
      for (const path of paths) {
        // The name alone decides which reader is used, so a `.cube` file is never tried as media.
        // Only a miss has `error`, and of the rest only a look has `text`.
        const found = await (isLutName(path) ? readLut : readGiven)(path, ctx);
        if ("error" in found) failed.push(found);
        else if ("text" in found) luts.push(found);
        else files.push(found);
      }
      const media = await intoProject(needs, ctx, files, signal);
      const looks = await lutsIntoProject(needs, ctx, luts, signal);
      // The misses of placing follow those of reading, so `failed` isn't in the order of `paths`.
      failed.push(...media.misses, ...looks.misses);
      const [hasMedia, hasLooks] = [media.rows.length > 0, looks.rows.length > 0];
      // One row of either sort is enough for success: of four looks with one taken, the answer is
      // `ok` with three entries in `failed`.
      if (!hasMedia && !hasLooks) {
        throw new NothingBroughtIn(failed);
      }
      // Looks alone aren't reported here.
      if (hasMedia) needs.imported(ctx.sessionId, media.rows);
      // Spreading `false` adds nothing, so a group without entries leaves no key in the receipt.
      return receiptContent({
        ok: true,
        ...(hasMedia && { media: media.rows }),
        ...(hasLooks && { luts: looks.rows }),
        ...(failed.length > 0 && { failed }),
        next: [hasMedia && PLACE, hasLooks && GRADE].filter(Boolean).join(" "),
      });
    },
  };
}
