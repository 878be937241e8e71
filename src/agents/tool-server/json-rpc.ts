/** The messages of the tool protocol, as agents, editor pages and the site exchange them. */

export type RpcId = string | number | null;
export type RpcRequest = { jsonrpc?: string; id?: RpcId; method: string; params?: unknown };
export type RpcResponse = {
  jsonrpc: "2.0";
  id: RpcId;
  result?: unknown;
  error?: { code: number; message: string; [more: string]: unknown };
  [more: string]: unknown;
};

export const rpcError = (id: RpcId | undefined, code: number, message: string): RpcResponse => ({
  jsonrpc: "2.0",
  id: id ?? null,
  error: { code, message },
});

export const rpcResult = (id: RpcId | undefined, result: unknown): RpcResponse => ({
  jsonrpc: "2.0",
  id: id ?? null,
  result,
});

/** A tool's answer that is one text; the agent reads its faults there too. */
export function textResult(id: RpcId | undefined, text: string, isError = false): RpcResponse {
  return rpcResult(id, { content: [{ type: "text", text }], ...(isError && { isError }) });
}
