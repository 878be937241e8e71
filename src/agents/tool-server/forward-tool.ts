import { randomUUID } from "node:crypto";
import { asList, asRecord } from "../runtimes/loosely.ts";
import type { ToolContent, ToolContext, Upstream } from "./tool-contract.ts";

export type ToolResult = { content: ToolContent[]; isError?: boolean };

/** Calls a studio tool that isn't one of this computer's own, for a tool that is. */
export type ForwardTool = (
  name: string,
  args: Record<string, unknown>,
  ctx: ToolContext,
  signal?: AbortSignal,
) => Promise<ToolResult>;

export function forwardTo(upstream: Upstream): ForwardTool {
  return async (name, args, ctx, signal) => {
    const request = {
      jsonrpc: "2.0",
      id: randomUUID(),
      method: "tools/call",
      params: { name, arguments: args },
    };
    const answer = await upstream.forward(request, ctx, signal);
    if (answer?.error) throw new Error(answer.error.message);
    if (!answer?.result) {
      return { content: [{ type: "text", text: `${name} gave no answer` }], isError: true };
    }
    const { content, isError } = asRecord(answer.result);
    return { content: asList(content) as ToolContent[], ...(isError === true && { isError }) };
  };
}

/** What a tool says in words. */
export function wordsOf({ content }: ToolResult): string {
  return content.flatMap((part) => (part.type === "text" ? [part.text] : [])).join("\n");
}

/** A tool's answer as another tool's own, which fails with the words of one that failed. */
export function answerOf(result: ToolResult): ToolContent[] {
  if (result.isError) throw new Error(wordsOf(result));
  return result.content;
}
