/*
 * Asks the editor to render the whole timeline and to upload the film to an address opened here
 * for this one call. After the start it waits in turns: first for the file, then, if it hasn't
 * come, for the editor's status. An arrived file ends the wait with success, whatever the status
 * was. A render still believed to be running on the way out gets cancelled.
 */
import { asList, asRecord, asText } from "../../agents/runtimes/loosely.ts";
import { askEditor } from "../../agents/tool-server/editor-call.ts";
import type { ToolContext } from "../../agents/tool-server/tool-contract.ts";
import { withinPatience } from "../../platform/within-patience.ts";
import type { KitNeeds } from "../kit.ts";
import { openSink } from "./cut-sink.ts";

const EXPORT_TIMEOUT_MS = 20 * 60_000;
const ASK_EVERY_MS = 3000;
const ARRIVAL_GRACE_MS = 2000;

type Question = { action: "start"; sink_url: string } | { action: "status" | "cancel" };

/** Has the project's editor make a film of the whole timeline, and gets it as a file. */
export async function renderCut(
  { editors }: Pick<KitNeeds, "editors">,
  ctx: ToolContext,
  file: string,
  signal: AbortSignal,
  askEveryMs = ASK_EVERY_MS,
): Promise<void> {
  // Also a call that is given up has to know whether the editor renders for it.
  const ask = async (question: Question) => {
    const result = await askEditor(editors, ctx, "tavren/render", question, { signal: null });
    const { status, error } = result;
    if (typeof status === "string") return { status, error: asText(error) };
    const said = asText(asRecord(asList(result.content)[0]).text);
    throw new Error(
      said || "The editor could not render the cut; reload the project and try again.",
    );
  };
  const checkWanted = () => {
    if (signal.aborted) throw new Error("The call was given up, so the render was stopped.");
  };

  await using sink = await openSink(file);
  checkWanted();
  // A busy or refused start throws ahead of the try below, so no cancel goes out for a render that
  // this call doesn't own.
  const begun = await ask({ action: "start", sink_url: sink.url });
  if (begun.status === "busy") {
    throw new Error(
      "Another watch_cut is rendering this cut right now. Wait for its answer instead of starting a second one.",
    );
  }
  if (begun.status !== "running") throw failed(begun.error || "the editor did not start it");
  const until = performance.now() + EXPORT_TIMEOUT_MS;
  // Tells the finally block whether to cancel. It is updated ahead of the throws that follow a
  // status, so a failed render isn't cancelled, while a timeout, an abort or an unusable answer
  // leaves it true.
  let isRendering = true;
  try {
    while (isRendering) {
      if (performance.now() > until) throw new Error("The render did not finish in time.");
      const hasArrived = await withinPatience(sink.arrived, { waitMs: askEveryMs, signal });
      isRendering = !hasArrived;
      if (hasArrived) return;
      checkWanted();
      const { status, error } = await ask({ action: "status" });
      isRendering = status === "running";
      if (status === "failed") throw failed(error || "unknown reason");
      if (!isRendering && status !== "done") {
        throw new Error("The project was reopened while the cut was rendering; watch it again.");
      }
    }
    // The editor can report "done" before the upload has been written out here, so the file gets
    // two more seconds.
    if (await withinPatience(sink.arrived, { waitMs: ARRIVAL_GRACE_MS, signal })) return;
    checkWanted();
    throw new Error("The render finished but did not reach the app; try again.");
  } finally {
    // An error thrown here would replace the one already on its way to the caller.
    if (isRendering) await ask({ action: "cancel" }).catch(() => {});
  }
}

const failed = (why: string) => new Error(`The cut could not be rendered: ${why}`);
