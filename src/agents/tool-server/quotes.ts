/*
 * Asks upstream for the price of a call and gives the quote only when its credits are above zero.
 * For some generations it first asks for the canvas, since their shape depends on it. Failure,
 * lateness and a price of zero all give null, so a caller can't tell them apart.
 */
import { randomBytes } from "node:crypto";
import { isRecord } from "../../core/payloads/fields.ts";
import { asRecord, asText } from "../runtimes/loosely.ts";
import { bareToolName } from "../runtimes/tool-permission.ts";
import { CANVAS_METHOD } from "./editor-upstream.ts";
import type { ToolContext, Upstream } from "./tool-contract.ts";

const QUOTE_METHOD = "tavren/quote";
const QUOTE_WAIT_MS = 4000;

/** Generations that take the shape of the project's picture, unless the call gives one. */
const CANVAS_SHAPED: Record<string, (args: Record<string, unknown>) => boolean> = {
  // Both must be given: with an aspect ratio alone, the canvas is still asked for.
  generate_video: ({ aspectRatio, resolution }) =>
    typeof aspectRatio === "string" && typeof resolution === "string",
  generate_image: ({ size }) => asText(size).trim() !== "",
};

/** What a call would cost; null when that can't be told soon. */
export async function quoteFor(
  upstream: Upstream,
  name: string,
  args: unknown,
  ctx: ToolContext,
): Promise<object | null> {
  const ask = async (method: string, params?: object) => {
    const id = `quote-${randomBytes(4).toString("hex")}`;
    const answer = await upstream.forward({ jsonrpc: "2.0", id, method, params }, ctx);
    return asRecord(answer?.result);
  };

  async function find(): Promise<object | null> {
    const given = asRecord(args);
    // Tools without an entry count as having their own shape, which saves them a request.
    const hasOwnShape = CANVAS_SHAPED[bareToolName(name)]?.(given) ?? true;
    const canvas = hasOwnShape
      ? null
      : await ask(CANVAS_METHOD).then(
          (result) => result.canvas ?? null,
          () => null,
        );
    const { quote } = await ask(QUOTE_METHOD, { name, arguments: given, canvas });
    return isRecord(quote) && Number(quote.credits) > 0 ? quote : null;
  }

  // One limit covers both requests: if the canvas takes 3 seconds, 1 is left for the quote. The
  // slower side isn't cancelled; its result is just ignored.
  const late = Promise.withResolvers<null>();
  const timer = setTimeout(late.resolve, QUOTE_WAIT_MS, null).unref();
  try {
    return await Promise.race([find(), late.promise]);
  } catch {
    return null;
  } finally {
    clearTimeout(timer);
  }
}
