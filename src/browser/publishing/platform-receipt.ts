/*
 * Turns a platform's network answer into the ids and link of what was submitted, or into an error.
 * One wait is started for each matcher and all of them race; the first to settle decides, be it
 * with a receipt or a failure. The other waits are then aborted.
 */
import { readJsonPath } from "../adapter-values.ts";
import type { ReceiptMatcher } from "../adapters/adapter-document.ts";
import type { BrowserTarget } from "../tools/browser-target.ts";

export const DEFAULT_RECEIPT_TIMEOUT_MS = 30_000;

export type Receipt = { postId?: string; draftId?: string; shareUrl?: string };

const textAt = (body: unknown, path: string | undefined) =>
  path ? String(readJsonPath(body, path) ?? "") : "";

/** Waits for the platform's answer to what is submitted: the first that comes decides. */
export async function waitForPlatformReceipt(
  { network }: Pick<BrowserTarget, "network">,
  matchers: ReceiptMatcher[],
  signal: AbortSignal,
  timeoutMs = DEFAULT_RECEIPT_TIMEOUT_MS,
): Promise<Receipt | null> {
  if (matchers.length === 0) return null;
  const over = new AbortController();
  // The caller can end the waits through its own signal, and the finally block below through the
  // second one.
  const waiting = { timeoutMs, signal: AbortSignal.any([signal, over.signal]) };
  const receipts = matchers.map(async (matcher) => {
    const { urlPattern, method } = matcher;
    const filter = { urlPattern, methods: [method] };
    return read(await network.waitForResponse(filter, undefined, waiting), matcher);
  });
  // These handlers hide nothing from the caller, since the race watches the receipts themselves.
  for (const receipt of receipts) receipt.catch(() => {});
  try {
    return await Promise.race(receipts);
  } finally {
    over.abort();
  }
}

/** Platforms number their posts with more digits than a number holds: such a one stays a text. */
const keepDigits = (_key: string, value: unknown, { source = "" }: { source?: string } = {}) =>
  /^\d{16,}$/.test(source) ? source : value;

async function read(
  response: { text(): Promise<string> },
  matcher: ReceiptMatcher,
): Promise<Receipt> {
  const body: unknown = await response
    .text()
    .then((text) => JSON.parse(text, keepDigits))
    .catch(() => {
      throw new Error("publish_receipt_unreadable: platform returned non-JSON receipt");
    });
  const { successJsonPath: success, errorMessageJsonPath, shareUrlTemplate } = matcher;
  // The comparison is strict: an expected 0 isn't met by "0".
  if (readJsonPath(body, success.path) !== success.equals) {
    const told = errorMessageJsonPath && readJsonPath(body, errorMessageJsonPath);
    const why = typeof told === "string" && told ? told : "submission rejected by platform";
    throw new Error(`platform_submit_rejected: ${why}`);
  }
  const postId = textAt(body, matcher.postIdJsonPath);
  const draftId = textAt(body, matcher.draftIdJsonPath);
  // Encoding turns "$" into "%24", so replaceAll can't take part of an id for a replacement
  // pattern.
  const shareUrl = postId && shareUrlTemplate?.replaceAll("{postId}", encodeURIComponent(postId));
  // Spreading an empty text adds no key, so a missing id is absent from the receipt, while an id
  // of 0 has become "0" and stays.
  return { ...(postId && { postId }), ...(draftId && { draftId }), ...(shareUrl && { shareUrl }) };
}
