/*
 * Defines one tool, which checks the markup it is given, tidies the texts that go with it and
 * hands everything to one of two ways of showing it. The raw arguments travel along, since
 * `placeLive` reads times, box, fonts and data from them itself.
 */
import { asRecord, asText } from "../../agents/runtimes/loosely.ts";
import type { LocalTool } from "../../agents/tool-server/tool-contract.ts";
import { sliceUtf16Safe } from "../../platform/files/file-names.ts";
import type { KitNeeds } from "../kit.ts";
import { bakeGraphic, NAME } from "./bake-graphic.ts";
import { RENDER_GRAPHIC } from "./graphic-schema.ts";
import { placeLive } from "./place-live.ts";

const MAX_HTML = 2 * 1024 * 1024;
const LABEL_LENGTH = 60;

/** Lets agents design graphics as code. */
export function graphicTools(needs: KitNeeds): LocalTool[] {
  return [
    {
      name: NAME,
      ...RENDER_GRAPHIC,
      available: () => true,
      async call(given, ctx, signal) {
        const args = asRecord(given);
        const html = asText(args.html);
        if (!html.trim()) throw new Error("`html` must be non-empty graphic markup/code");
        // Counted in UTF-16 units: exactly 2,097,152 of them still pass.
        if (html.length > MAX_HTML) {
          throw new Error(
            "the page is over 2 MB; load large data or pictures from https instead of inlining them",
          );
        }
        // An empty `clipId` means a new graphic to `placeLive`; any other text names the clip to
        // replace.
        const graphic = {
          html,
          clipId: asText(args.clipId).trim(),
          trackId: asText(args.trackId).trim(),
          label: sliceUtf16Safe(asText(args.label).trim(), LABEL_LENGTH),
        };
        // Only a real `true` bakes: the text "true" or a 1 goes live.
        const show = args.bake === true ? bakeGraphic : placeLive;
        return show(needs, graphic, args, ctx, signal);
      },
    },
  ];
}
