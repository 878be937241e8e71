/*
 * Puts a local file where makers can fetch it, in a fixed order: register it for its signature and
 * type, prepare the upload, ask the account for a place, send the bytes, then ask for the address
 * to fetch them from. The key from the "put" answer ties the two questions together. Each failure
 * is thrown as an error whose text starts with its code, and the caller turns it into a receipt.
 */
import { basename } from "node:path";
import { asText } from "../agents/runtimes/loosely.ts";
import { askAccountMedia, sendFile } from "../kits/media/account-media.ts";
import { contentSigForFile } from "../storage/media/content-signature.ts";
import type { GenerationNeeds } from "./generation-needs.ts";
import { prepareImageUpload } from "./image-upload.ts";

type Needs = Pick<GenerationNeeds, "site" | "origin" | "registerMedia" | "scratch">;

/** The address from where makers can fetch it, and what names its content. */
export type SentFile = { url: string; sig: string };

const NOT_SENT = "the file did not reach the creator's account";
const failed = (why: string) => new Error(`upload_failed: ${why}; nothing was charged`);

/** Copies a file of this computer to the creator's account. */
export async function sendToAccount(
  needs: Needs,
  path: string,
  signal: AbortSignal,
): Promise<SentFile> {
  const [medium] = await needs.registerMedia([path], true); // the keep's files have no extension
  if (!medium?.contentSig) throw new Error(`unreadable: ${basename(path)} could not be read`);
  // The upload is disposed when this function ends, so its file must not be used after that.
  await using upload = await prepareImageUpload(path, medium.mime, () =>
    needs.scratch("video-sources", "picture"),
  );
  // A prepared copy has other bytes than the registered file, so it needs a signature of its own;
  // otherwise the known one saves reading the file again.
  const sig = upload.isCopy ? await contentSigForFile(upload.path) : medium.contentSig;
  const { size, contentType } = upload;

  const place = await ask(needs, { action: "put", sig, size, content_type: contentType }, signal);
  const key = String(place.key ?? "");
  if (!key) throw failed("the account gave no place for the file");
  // Without an upload address no bytes are sent, and the key alone is enough for the "get"
  // question.
  if (typeof place.url === "string") {
    const cacheControl = asText(place.cache_control);
    const headers = {
      "content-type": asText(place.content_type) || contentType,
      ...(cacheControl && { "cache-control": cacheControl }),
    };
    const sent = await sendFile(needs, place.url, { path: upload.path, sig }, headers, signal);
    if (!sent.ok) throw failed(`${NOT_SENT} (${sent.status})`);
  }
  const { url } = await ask(needs, { action: "get", key }, signal);
  if (typeof url !== "string") throw failed("the account could not give the file back");
  return { url, sig };
}

async function ask(
  needs: Needs,
  question: { action: string; [more: string]: unknown },
  signal: AbortSignal,
) {
  const { ok, status, answer } = await askAccountMedia(needs, question, signal);
  // This comes before the general failure, so that the creator is asked to sign in instead of
  // reading that an upload failed.
  if (status === 401) {
    throw new Error(
      "signed_out: sending a file needs the creator's Tavren account; ask them to sign in to Tavren in the app",
    );
  }
  if (!ok) throw failed(`${NOT_SENT} (${answer.error ?? status})`);
  return answer;
}
