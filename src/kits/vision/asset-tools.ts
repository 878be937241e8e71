/*
 * Gives agents a tool that looks up icons by name and returns them with a one-line summary. Names
 * that aren't found don't fail the call: they are counted in the summary and come back in the data
 * as misses.
 */
import { asList, asRecord, asText } from "../../agents/runtimes/loosely.ts";
import { receiptContent } from "../../agents/tool-server/receipts.ts";
import type { LocalTool } from "../../agents/tool-server/tool-contract.ts";
import { describedTool } from "../../studio/described-tool.ts";
import { lookupIcons } from "./icon-catalog.ts";

const NO_NAMES = {
  ok: false,
  error: "missing_field",
  path: "names",
  fix: "Pass at least one icon name.",
};

/** Gives agents ready-made pictures for what they design. */
export function assetTools(): LocalTool[] {
  return [
    describedTool({
      name: "get_icons",
      available: () => true,
      async call(args: unknown) {
        const { names, kind } = asRecord(args);
        // Blank entries are dropped, but the rest go on untrimmed. If none remain, the agent gets
        // a receipt that says what to pass, not a thrown error.
        const asked = asList(names).filter((name) => asText(name).trim());
        if (asked.length === 0) return receiptContent(NO_NAMES);
        const data = await lookupIcons(asked, kind);
        const { icons, misses } = data;
        const missed = misses.length > 0 ? `, ${misses.length} misses` : "";
        return receiptContent({ ok: true, summary: `${icons.length} icons${missed}`, data });
      },
    }),
  ];
}
