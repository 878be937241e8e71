/*
 * Swaps the local files that a tool call names for addresses the maker can fetch. One function is
 * a dry pass that only locates each reference, so a bad path is refused early; the other locates
 * them again, since a file may have gone in the meantime, and sends them. Both walk the same
 * fields and answer with a refusal receipt when a file is missing. The uploading one builds two
 * argument sets side by side, one with addresses for the maker and one with content signatures for
 * the job key.
 */
import { asText } from "../agents/runtimes/loosely.ts";
import type { Receipt, ToolContext } from "../agents/tool-server/tool-contract.ts";
import { faultMessage } from "../core/log.ts";
import { explainDiskFault } from "../platform/files/disk-faults.ts";
import type { GenerationNeeds } from "./generation-needs.ts";
import { deriveJobKey } from "./job-key.ts";
import { locate, referenceFields, referencesIn, withReferences } from "./references.ts";
import { sendToAccount } from "./send-to-account.ts";
import type { SourceVideo } from "./source-video.ts";
import { connectedRefusal } from "./tavren-offer.ts";

type Args = Record<string, unknown>;
type Call = { tool: string; args: Args; ctx: ToolContext };

const notFound = (field: string, ref: string, why: string) =>
  connectedRefusal("reference_not_found", `${field}: "${ref}" is ${why}. Nothing was charged.`);

/** Refuses files that aren't there, before the creator is asked for anything. */
export async function missingReference(
  needs: GenerationNeeds,
  { tool, args, ctx }: Call,
): Promise<Receipt | null> {
  for (const { name, kinds, ...field } of referenceFields(tool)) {
    for (const ref of referencesIn(args, { name, kinds, ...field })) {
      const found = await locate(needs, ctx, ref, kinds);
      if (!("missing" in found)) continue;
      // The article follows the first kind: "a video file", "an image file", and "an audio or
      // video file" for the audioUrl of lip_sync.
      const file = `${kinds[0] === "video" ? "a" : "an"} ${kinds.join(" or ")} file`;
      return notFound(name, ref, `not ${file} on this computer, nor a URL`);
    }
  }
  return null;
}

/**
 * Brings the files that a call names to the creator's account, from where the maker can fetch them. The
 * same files make the same job, though they lie at another address each time.
 */
export async function uploadReferences(
  needs: GenerationNeeds,
  { tool, args, ctx }: Call,
  source: SourceVideo | undefined,
  signal: AbortSignal,
): Promise<Receipt | { args: Args }> {
  // Both must get the same edits. `sent` holds the fetchable addresses, `keyed` holds "file:" plus
  // the signature in their place.
  let [sent, keyed] = [args, args];
  let isAnySent = false;
  async function send(path: string): Promise<[url: string, content: string]> {
    const { url, sig } = await sendToAccount(needs, path, signal);
    isAnySent = true;
    return [url, `file:${sig}`];
  }
  try {
    if (source) {
      const [url, content] = await source.lend(signal, send);
      sent = { ...sent, video: { url } };
      keyed = { ...keyed, video: { url: content } };
    }
    for (const field of referenceFields(tool)) {
      const places: [url: string, content: string][] = [];
      for (const ref of referencesIn(args, field)) {
        const found = await locate(needs, ctx, ref, field.kinds);
        if ("missing" in found) return notFound(field.name, ref, "no longer on this computer");
        // A reference that is kept stands for itself in both sets, so its own text counts towards
        // the job key.
        places.push("path" in found ? await send(found.path) : [ref, ref]);
      }
      // Writing back an empty field would add an argument the call never had, such as firstFrame
      // with an undefined image.
      if (places.length === 0) continue;
      sent = withReferences(
        sent,
        field,
        places.map(([url]) => url),
      );
      keyed = withReferences(
        keyed,
        field,
        places.map(([, content]) => content),
      );
    }
  } catch (error) {
    return connectedRefusal("upload_failed", faultMessage(explainDiskFault(error)));
  }
  // With nothing uploaded, the call goes on with its arguments untouched and gets no derived key.
  if (!isAnySent) return { args };
  // A key the caller gave wins; a blank one counts as none.
  const hasKey = asText(args.idempotencyKey).trim() !== "";
  return { args: hasKey ? sent : { ...sent, idempotencyKey: deriveJobKey(tool, keyed) } };
}
