import { randomUUID } from "node:crypto";
import { isRecord } from "../../core/payloads/fields.ts";
import { asList, asRecord, asText } from "../runtimes/loosely.ts";
import type { EditorAnswer, EditorBridge } from "./editor-upstream.ts";
import type { RpcRequest } from "./json-rpc.ts";
import type { ToolContent, ToolContext } from "./tool-contract.ts";

const PAGE_WAIT_MS = 10_000;
const CALL_MS = 120_000;
const QUESTION_MS = 30_000;
const MAX_DETAILS = 8;

type Receipt = Record<string, unknown>;
type Image = Extract<ToolContent, { type: "image" }>;
type Limits = {
  /** The call's own: after Stop nothing may reach the project. Null for work that outlives its call. */
  signal: AbortSignal | null;
  timeoutMs?: number;
};

type Caller = Pick<ToolContext, "projectId" | "sessionId">;

/** What only the editor knows or can do, beside its tools. */
export type EditorMethod =
  "tavren/media" | "tavren/release" | "tavren/lut" | "tavren/render" | "tavren/edit-style";

/**
 * Asks the project's editor something that is no tool. Gives its result, and an empty record from an
 * editor that doesn't know the question. Without an editor it fails.
 */
export async function askEditor(
  editors: EditorBridge,
  ctx: Caller,
  method: EditorMethod,
  params: Record<string, unknown>,
  { signal, timeoutMs = QUESTION_MS, waitMs = PAGE_WAIT_MS }: Limits & { waitMs?: number },
): Promise<Receipt> {
  const request = { jsonrpc: "2.0", id: randomUUID(), method, params };
  const answer = await asked(editors, ctx, request, { waitMs, timeoutMs, signal });
  return answer.handled ? asRecord(answer.response?.result) : {};
}

async function asked(
  editors: EditorBridge,
  { projectId, sessionId }: Caller,
  request: RpcRequest,
  { signal, ...patience }: Limits & { waitMs: number; timeoutMs: number },
): Promise<EditorAnswer> {
  const limits = { ...patience, sessionId, ...(signal && { signal }) };
  const answer = await editors.ask(projectId, request, limits);
  if (answer) return answer;
  throw new Error(
    "editor_unavailable: Tavren could not open this project on this computer just now. Try again in a moment; if it keeps failing, tell the creator.",
  );
}

/** Runs a studio tool on the project's editor, for a tool of this computer. Gives what it answered. */
export async function editorCall(
  editors: EditorBridge,
  ctx: Caller,
  name: string,
  args: Record<string, unknown>,
  { signal, timeoutMs = CALL_MS }: Limits,
): Promise<Receipt & { images: Image[] }> {
  const request = {
    jsonrpc: "2.0",
    id: randomUUID(),
    method: "tools/call",
    params: { name, arguments: args },
  };
  const answer = await asked(editors, ctx, request, { waitMs: PAGE_WAIT_MS, timeoutMs, signal });
  if (!answer.handled || !answer.response) throw new Error(`${name} gave no answer`);
  const { error, result } = answer.response;
  if (error) throw new Error(`${name}: ${error.message}`);

  const { content, isError } = asRecord(result);
  const parts = asList(content).map(asRecord);
  const text = asText(parts.find(({ type }) => type === "text")?.text);
  const receipt = readReceipt(text) ?? { ok: !isError, data: text };
  if (isError || receipt.ok === false) throw new Error(faultOf(name, receipt, text));
  const images = parts.filter(({ type }) => type === "image") as unknown as Image[];
  return { ...receipt, images };
}

function readReceipt(text: string): Receipt | null {
  try {
    const receipt = JSON.parse(text);
    return isRecord(receipt) ? receipt : null;
  } catch {
    return null;
  }
}

/** All that an agent can use of a refusal, on one line. */
function faultOf(name: string, receipt: Receipt, text: string): string {
  const data = asRecord(receipt.data);
  const issues = asList(data.issues)
    .slice(0, MAX_DETAILS)
    .map(asRecord)
    .map(({ path, code, message }) => {
      const at = [path, code].filter(Boolean).join(" ");
      return [at, message].filter(Boolean).join(": ");
    });
  const problems = asList(data.problems).filter((one) => asText(one).trim());
  const details = [...issues, ...problems.slice(0, MAX_DETAILS)].filter(Boolean);
  const path = asText(receipt.path) || asText(data.path);
  const fix = asText(receipt.fix) || asText(data.fix);
  return [
    `${name}: ${asText(receipt.error) || text}`,
    path && details.length === 0 ? `[${path}]` : "",
    details.length > 0 ? `— ${details.join("; ")}` : "",
    fix ? `(${fix})` : "",
  ]
    .filter(Boolean)
    .join(" ");
}
