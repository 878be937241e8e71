import { randomUUID } from "node:crypto";
import { isRecord } from "../../core/payloads/fields.ts";
import { asList, asRecord, asText } from "../runtimes/loosely.ts";
import type { EditorBridge } from "./editor-upstream.ts";
import type { ToolContent, ToolContext } from "./tool-contract.ts";

const PAGE_WAIT_MS = 10_000;
const CALL_MS = 120_000;
const MAX_DETAILS = 8;

type Receipt = Record<string, unknown>;
type Image = Extract<ToolContent, { type: "image" }>;
type Limits = {
  /** The call's own: after Stop nothing may reach the project. Null for work that outlives its call. */
  signal: AbortSignal | null;
  timeoutMs?: number;
};

/** Runs a studio tool on the project's editor, for a tool of this computer. Gives what it answered. */
export async function editorCall(
  editors: EditorBridge,
  ctx: Pick<ToolContext, "projectId" | "sessionId">,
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
  const { sessionId } = ctx;
  const patience = { waitMs: PAGE_WAIT_MS, timeoutMs, sessionId, ...(signal && { signal }) };
  const answer = await editors.ask(ctx.projectId, request, patience);
  if (!answer) {
    throw new Error(
      "editor_unavailable: Tavren could not open this project on this computer just now. Try again in a moment; if it keeps failing, tell the creator.",
    );
  }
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
