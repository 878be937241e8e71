/*
 * Runs a real `LocalMcpServer` for a test and keeps what it logs and what reaches its upstream in
 * arrays that the test can read. `open` registers a session, and the `call` it returns sends tool
 * calls through `post`, so they travel over HTTP like those of a real client. `localTool` makes
 * tools that echo their arguments. Disposing of the result closes the server.
 */
import { request as httpRequest } from "node:http";
import { text } from "node:stream/consumers";
import type { McpEndpoint } from "../src/agents/runtimes/records.ts";
import {
  type RpcRequest,
  type RpcResponse,
  rpcResult,
} from "../src/agents/tool-server/json-rpc.ts";
import { LocalMcpServer } from "../src/agents/tool-server/mcp-server.ts";
import type { Confirm, LocalTool, ToolContext } from "../src/agents/tool-server/tool-contract.ts";

type Needs = ConstructorParameters<typeof LocalMcpServer>[0];
type Hosted = (request: RpcRequest, ctx: ToolContext) => unknown;

/** The tool server, with what stands behind it as the test says. */
export async function toolServer(needs: Partial<Needs> & { hosted?: Hosted } = {}) {
  const { hosted = () => ({}), ...others } = needs;
  const log: string[] = [];
  const note = (line: string) => void log.push(line);
  /** What has reached the upstream. */
  const forwarded: RpcRequest[] = [];
  // What the test passes comes last, so its own `upstream` or `log` replaces these, and then
  // `forwarded` or `log` stays empty.
  const server = new LocalMcpServer({
    upstream: {
      async forward(request, ctx) {
        // Noted before `hosted` runs, so a request whose answer fails is counted too. A null from
        // `hosted` is passed on as it is, without being wrapped as a result.
        forwarded.push(request);
        const result = await hosted(request, ctx);
        return result === null ? null : rpcResult(request.id, result);
      },
    },
    log: { debug: note, info: note, warn: note, error: note },
    ...others,
  });
  const port = await server.listen();

  function open(ctx: Partial<ToolContext> = {}, confirm?: Confirm) {
    const sessionId = ctx.sessionId ?? "s1";
    // `sessionId` comes after `ctx`, so an undefined one there cannot wipe out the default.
    // Sessions opened without an id share "s1".
    const about: ToolContext = { projectId: "p1", mode: "edit", ...ctx, sessionId };
    const endpoint = server.register(about, "tavren_desktop", confirm);
    const call = async (name: string, args: unknown = {}) => {
      const params = { name, arguments: args };
      const answer = await post(endpoint, { jsonrpc: "2.0", id: 1, method: "tools/call", params });
      const { error, result } = answer.json as RpcResponse;
      const { content, isError } = (result ?? {}) as {
        content?: { text: string }[];
        isError?: true;
      };
      // An error of the protocol has no content, so its message becomes the text while `isError`
      // stays undefined. Of several content items the first is given.
      return { text: content?.[0]?.text ?? error?.message ?? "", isError };
    };
    return { endpoint, call };
  }
  return { server, port, log, forwarded, open, [Symbol.asyncDispose]: () => server.close() };
}

type Sent = { method?: string; headers?: Record<string, string>; path?: string };

/** Sends a body as it is, or a value as JSON. */
export async function post({ url, headers }: McpEndpoint, body: unknown, sent: Sent = {}) {
  const request = httpRequest(new URL(sent.path ?? "", url), {
    method: sent.method ?? "POST",
    headers: { ...headers, ...sent.headers },
  });
  const response = await new Promise<import("node:http").IncomingMessage>((resolve, reject) => {
    request.on("response", resolve).on("error", reject);
    // Strings and buffers go out untouched, which lets a test send JSON that is broken.
    request.end(typeof body === "string" || body instanceof Buffer ? body : JSON.stringify(body));
  });
  const said = await text(response);
  // The type must match exactly; with a charset behind it, `json` is null and `text` still holds
  // the body.
  const isJson = response.headers["content-type"] === "application/json";
  return {
    status: response.statusCode,
    headers: response.headers,
    text: said,
    json: isJson ? JSON.parse(said) : null,
  };
}

/**
 * `more` can replace any part. As it stands, a tool `a` called with { x: 1 } answers `a {"x":1}`.
 */
export function localTool(name: string, more: Partial<LocalTool> = {}): LocalTool {
  return {
    name,
    description: `does ${name}`,
    inputSchema: { type: "object", properties: {} },
    available: () => true,
    call: async (args) => [{ type: "text", text: `${name} ${JSON.stringify(args)}` }],
    ...more,
  };
}
