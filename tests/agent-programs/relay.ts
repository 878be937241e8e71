import { randomUUID } from "node:crypto";
import { once } from "node:events";
import { createServer, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { json } from "node:stream/consumers";
import type { AgentSpec } from "../../src/agents/runtimes/records.ts";

/** What the model does next: it says something, or calls a tool. */
export type Step = string | { tool: string; input: object };
/** Its service answers so instead of the next step. */
type Refusal = { refusal: string };

type Message = { role: string; content: string | { type: string; content?: unknown }[] };
type CodexRequest = { input: { type: string; output?: unknown }[]; tools?: unknown[] };
type ModelRequest = {
  system?: unknown;
  messages: Message[];
  tools?: { name: string }[];
  stream?: boolean;
};

/**
 * Stands in for the services behind Claude Code and Codex: it speaks their protocols, but does what
 * the test says. Each request with tools takes the next step; any other is the program's own.
 */
export async function startRelay() {
  const steps: (Step | Refusal)[] = [];
  /** What the tools answered, as the model would read it. */
  const toolResults: string[] = [];
  /** All that the model read for its last step. */
  let lastRead = "";
  /** What Claude Code told it before that. */
  let instructions = "";
  /** The studio's tools that the agent told the model of, also those that it would look up first. */
  const studioTools = new Set<string>();
  /** Who asked: the credentials of each request. */
  const askers = new Set<string | undefined>();

  const server = createServer(async (request, response) => {
    if (request.method === "POST" && request.url === "/mcp") {
      answerToolServer(response, (await json(request)) as ToolServerRequest);
      return;
    }
    if (request.method === "POST" && request.url === "/responses") {
      const { input, tools } = (await json(request)) as CodexRequest;
      const results = input
        .filter(({ type }) => type === "function_call_output")
        .map(({ output }) => JSON.stringify(output));
      if (tools) {
        toolResults.splice(0, Infinity, ...results);
        lastRead = JSON.stringify(input);
      }
      const step = (tools && steps.shift()) || "Done.";
      if (typeof step === "object" && "refusal" in step) refuse(response, step);
      else answerCodex(response, step);
      return;
    }
    if (request.method !== "POST" || !request.url?.startsWith("/v1/messages")) {
      response.writeHead(404).end();
      return;
    }
    const asked = (await json(request)) as ModelRequest;
    if (request.url.includes("count_tokens")) {
      response.writeHead(200, { "content-type": "application/json" }).end('{"input_tokens":1}');
      return;
    }
    for (const [, name = ""] of JSON.stringify(asked).matchAll(/mcp__tavren_desktop__(\w+)/g)) {
      studioTools.add(name);
    }
    askers.add(request.headers.authorization);
    const isTurn = (asked.tools?.length ?? 0) > 0;
    if (isTurn) {
      toolResults.splice(0, Infinity, ...asked.messages.flatMap(resultsIn));
      lastRead = JSON.stringify(asked.messages);
      instructions = JSON.stringify(asked.system);
    }
    const step = (isTurn && steps.shift()) || "Done.";
    if (typeof step === "object" && "refusal" in step) refuse(response, step);
    else answer(response, step, asked.stream === true);
  });
  server.listen(0, "127.0.0.1");
  await once(server, "listening");

  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    steps,
    toolResults,
    lastRead: () => lastRead,
    instructions: () => instructions,
    studioTools,
    askers,
    async [Symbol.asyncDispose]() {
      server.closeAllConnections();
      server.close();
      await once(server, "close");
    },
  };
}

/** Codex knows its service by its settings. */
export function withRelay(codex: AgentSpec, url: string): AgentSpec {
  const service = { name: "stand-in", base_url: url, wire_api: "responses" };
  const asked = { model: "gpt-5", model_provider: "relay", model_providers: { relay: service } };
  return {
    ...codex,
    async env(...given) {
      const env = await codex.env(...given);
      const config = { ...JSON.parse(env.CODEX_CONFIG ?? ""), ...asked };
      return { ...env, CODEX_CONFIG: JSON.stringify(config) };
    },
  };
}

type ToolServerRequest = { id?: number; method: string; params?: { protocolVersion?: string } };

/** The studio's tool server, with one tool: agents wait for one that doesn't answer. */
function answerToolServer(response: ServerResponse, { id, method, params }: ToolServerRequest) {
  if (id === undefined) {
    response.writeHead(202).end();
    return;
  }
  const about = {
    protocolVersion: params?.protocolVersion,
    capabilities: { tools: {} },
    serverInfo: { name: "stand-in", version: "1" },
  };
  const tools = [{ name: "look", description: "looks", inputSchema: { type: "object" } }];
  const results: Record<string, object> = {
    initialize: about,
    "tools/call": { content: [{ type: "text", text: "two clips" }] },
  };
  const result = results[method] ?? { tools };
  response.writeHead(200, { "content-type": "application/json" });
  response.end(JSON.stringify({ jsonrpc: "2.0", id, result }));
}

function refuse(response: ServerResponse, { refusal }: Refusal) {
  response.writeHead(400, { "content-type": "application/json" });
  response.end(JSON.stringify({ error: { type: "invalid_request_error", message: refusal } }));
}

function resultsIn({ content }: Message): string[] {
  if (!Array.isArray(content)) return [];
  const results = content.filter(({ type }) => type === "tool_result");
  return results.map(({ content }) => JSON.stringify(content));
}

function answer(response: ServerResponse, step: Step, isStreamed: boolean) {
  const isText = typeof step === "string";
  const end = { stop_reason: isText ? "end_turn" : "tool_use", stop_sequence: null };
  const block = isText
    ? { type: "text", text: "" }
    : { type: "tool_use", id: `toolu_${randomUUID()}`, name: step.tool, input: {} };
  const delta = isText
    ? { type: "text_delta", text: step }
    : { type: "input_json_delta", partial_json: JSON.stringify(step.input) };
  const message = {
    id: `msg_${randomUUID()}`,
    type: "message",
    role: "assistant",
    model: "stand-in",
    content: [],
    stop_reason: null,
    stop_sequence: null,
    usage: { input_tokens: 1, output_tokens: 1 },
  };
  if (!isStreamed) {
    // So Claude Code asks only whether there is such a model.
    response.writeHead(200, { "content-type": "application/json" });
    response.end(JSON.stringify({ ...message, ...end, content: [{ type: "text", text: "Yes." }] }));
    return;
  }
  const events = [
    { type: "message_start", message },
    { type: "content_block_start", index: 0, content_block: block },
    { type: "content_block_delta", index: 0, delta },
    { type: "content_block_stop", index: 0 },
    { type: "message_delta", delta: end, usage: { output_tokens: 1 } },
    { type: "message_stop" },
  ];
  sendEvents(response, events);
}

function answerCodex(response: ServerResponse, step: Step) {
  const id = randomUUID();
  const text = {
    type: "message",
    role: "assistant",
    content: [{ type: "output_text", text: step }],
  };
  const usage = { input_tokens: 1, output_tokens: 1, total_tokens: 2 };
  sendEvents(response, [
    { type: "response.created", response: { id } },
    { type: "response.output_item.done", item: typeof step === "string" ? text : codexCall(step) },
    { type: "response.completed", response: { id, usage } },
  ]);
}

/** Codex knows a server's tools by the server's name and their own. */
function codexCall({ tool, input }: Exclude<Step, string>) {
  const [, namespace, name = tool] = /^(mcp__.+)__(.+)$/.exec(tool) ?? [];
  const call_id = randomUUID();
  return { type: "function_call", namespace, name, call_id, arguments: JSON.stringify(input) };
}

function sendEvents(response: ServerResponse, events: { type: string; [more: string]: unknown }[]) {
  response.writeHead(200, { "content-type": "text/event-stream" });
  response.end(
    events.map((event) => `event: ${event.type}\ndata: ${JSON.stringify(event)}\n\n`).join(""),
  );
}
