import { isRecord } from "../../core/payloads/fields.ts";
import { asList, asRecord, asText } from "../runtimes/loosely.ts";
import type { RpcResponse } from "./json-rpc.ts";
import type { ToolContent } from "./tool-contract.ts";

/** What a tool answers in JSON, as its first text. */
export type ToolReceipt = Record<string, unknown>;

/** A tool's answer: its receipt, and the pictures that belong to it. */
export function receiptContent(receipt: ToolReceipt, images: ToolContent[] = []): ToolContent[] {
  return [{ type: "text", text: JSON.stringify(receipt) }, ...images];
}

const isText = (part: unknown) => asRecord(part).type === "text";

/** The receipt in a tool's answer, unless the tool failed or answered in plain words. */
export function receiptOf({ result }: RpcResponse): ToolReceipt | null {
  const { content, isError } = asRecord(result);
  if (isError) return null;
  try {
    const receipt = JSON.parse(asText(asRecord(asList(content).find(isText)).text));
    return isRecord(receipt) ? receipt : null;
  } catch {
    return null;
  }
}

/** The same answer with another receipt. */
export function withReceipt(response: RpcResponse, receipt: ToolReceipt): RpcResponse {
  const result = asRecord(response.result);
  const content = asList(result.content);
  const at = content.findIndex(isText);
  const text = { ...asRecord(content[at]), text: JSON.stringify(receipt) };
  return { ...response, result: { ...result, content: content.with(at, text) } };
}

/** Whether an answer is a tool's own, of which the agent reads every text. */
export function takesText({ result }: RpcResponse): boolean {
  const { content, structuredContent } = asRecord(result);
  return Array.isArray(content) && structuredContent === undefined; // or it may read only that
}

/** The same answer with one more text, which is no part of its receipt. */
export function withText(response: RpcResponse, text: string): RpcResponse {
  const result = asRecord(response.result);
  const content = [...asList(result.content), { type: "text", text }];
  return { ...response, result: { ...result, content } };
}
