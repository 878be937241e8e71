/*
 * Drives the tool server over real HTTP, partly with the protocol's published client and partly
 * with raw requests. The cases cover who is let in, how broken or oversized bodies are answered,
 * what stops a running call and what a stopped but paid call leaves behind. Tools and the hosted
 * side are fakes; where timing matters they are held by promises that the test resolves, so that a
 * stop or a departure falls in the middle of a call and not by chance before or after it.
 */
import assert from "node:assert/strict";
import { once } from "node:events";
import { request as httpRequest } from "node:http";
import test from "node:test";
import { Client } from "@modelcontextprotocol/sdk/client/index.js";
import { StreamableHTTPClientTransport } from "@modelcontextprotocol/sdk/client/streamableHttp.js";
import { until } from "../../../tests/processes.ts";
import { localTool, post, toolServer } from "../../../tests/tool-server.ts";
import type { ToolContent, ToolContext } from "./tool-contract.ts";

const BODY_LIMIT = 8 * 1024 * 1024;
const PING = { jsonrpc: "2.0", id: 7, method: "ping" };
const PONG = { jsonrpc: "2.0", id: 7, result: {} };

test("the published client finds the studio's tools and uses them", async () => {
  const hosted = { name: "get_state", description: "", inputSchema: { type: "object" } };
  await using studio = await toolServer({
    tools: [localTool("look", { upFront: true })],
    // Methods other than the two above fall through to the handshake, which hands the client's own
    // protocol version back so that it accepts the server.
    hosted({ method, params }) {
      if (method === "tools/list") return { tools: [hosted] };
      if (method === "tools/call") return { content: [{ type: "text", text: "two clips" }] };
      const { protocolVersion } = params as { protocolVersion: string };
      const serverInfo = { name: "studio", version: "1" };
      return {
        protocolVersion,
        capabilities: { tools: {} },
        serverInfo,
        instructions: "Cut well.",
      };
    },
  });
  const { url, headers } = studio.open().endpoint;
  const client = new Client({ name: "test", version: "1" });
  await client.connect(
    new StreamableHTTPClientTransport(new URL(url), { requestInit: { headers } }) as never,
  );
  assert.equal(client.getInstructions(), undefined); // an agent has them with its session
  const { tools } = await client.listTools();
  const about = tools.map(({ name, _meta }) => [name, _meta?.["anthropic/alwaysLoad"]]);
  // Hosted and local tools come in one list, and upFront turns into a mark in the tool's _meta.
  assert.deepEqual(about, [
    ["get_state", undefined],
    ["look", true],
  ]);
  const answers = [
    await client.callTool({ name: "get_state" }),
    await client.callTool({ name: "look", arguments: { at: 2 } }),
  ];
  const texts = answers.map(({ content }) => (content as { text: string }[])[0]?.text);
  assert.deepEqual(texts, ["two clips", 'look {"at":2}']);
  await client.close();
  // The text is withheld from the client's handshake but can be had from the server by session id.
  assert.equal(await studio.server.instructions("s1"), "Cut well.");
});

test("only a session's own key opens its way", async () => {
  await using studio = await toolServer();
  const { endpoint } = studio.open();
  const other = studio.open({ sessionId: "s2" }).endpoint;
  const authorization = String(endpoint.headers.Authorization);
  // Each row changes one thing about a request that would otherwise pass. All must end in the same
  // 401, so the answer doesn't tell a wrong key from a session that isn't there.
  const wrong: [what: string, headers: Record<string, string>, path?: string][] = [
    ["another session's", { Authorization: String(other.headers.Authorization) }],
    ["a longer one", { Authorization: `${authorization}A` }],
    ["written otherwise", { Authorization: authorization.replace("Bearer", "bearer") }],
    ["a web page of somebody else", { Authorization: "", origin: "https://elsewhere.example" }],
    ["with a query", {}, "/mcp/s1?x=1"],
    ["a session that isn't there", {}, "/mcp/s3"],
  ];
  for (const [what, headers, path] of wrong) {
    const { status, json, headers: said } = await post(endpoint, PING, { headers, path });
    assert.deepEqual([status, json], [401, { error: "unauthorized" }], what);
    assert.equal(said["access-control-allow-origin"], undefined);
  }
  assert.equal((await post(endpoint, "", { method: "GET" })).headers.allow, "POST");
  assert.equal((await post(endpoint, "", { method: "DELETE" })).status, 204);
  // The right key still works after all the refusals, and stops working once the session is
  // unregistered.
  assert.deepEqual((await post(endpoint, PING)).json, PONG);
  studio.server.unregister("s1");
  assert.equal((await post(endpoint, PING)).status, 401);
  // "Bearer " has seven characters, so the log is searched for the bare key.
  assert.ok(studio.log.every((line) => !line.includes(authorization.slice(7))));
});

test("what is too large or no request is told so, and all else is answered", async () => {
  await using studio = await toolServer();
  const { endpoint } = studio.open();
  // Spaces after the JSON keep it valid while giving it an exact size; as it is all ASCII,
  // characters and bytes are the same number.
  const padded = (length: number) => Buffer.from(JSON.stringify(PING).padEnd(length));
  // A chunked body announces no length, so its size shows only while it is read.
  const chunked = { headers: { "transfer-encoding": "chunked" } };
  const fault = (code: number, message: string) => ({
    jsonrpc: "2.0",
    id: null,
    error: { code, message },
  });
  const notice = { jsonrpc: "2.0", method: "notifications/initialized" };

  // Exactly the limit is still accepted; one byte more, below, is not.
  assert.deepEqual((await post(endpoint, padded(BODY_LIMIT), chunked)).json, PONG);
  for (const sent of [{}, chunked]) {
    const { status, text } = await post(endpoint, padded(BODY_LIMIT + 1), sent);
    assert.deepEqual([status, text], [413, "body too large"]);
  }
  // A batch may hold 256 requests but not 257. Bad items within a batch get a fault in their own
  // place while the good ones are answered, so four items give four answers. An empty batch has
  // nothing to answer and gets a 202.
  const answers: [body: unknown, status: number, json: unknown][] = [
    ["{", 400, fault(-32700, "parse error")],
    [Array(257).fill(PING), 400, fault(-32600, "batch too large")],
    [Array(256).fill(PING), 200, Array(256).fill(PONG)],
    [[PING, [], 5, { id: 1 }], 200, [PONG, ...Array(3).fill(fault(-32600, "invalid request"))]],
    [[], 202, null],
  ];
  for (const [body, status, json] of answers) {
    const answer = await post(endpoint, body);
    assert.deepEqual(
      [answer.status, answer.json],
      [status, json],
      JSON.stringify(body).slice(0, 80),
    );
  }
  // A notification expects no answer, so a null from the hosted side becomes an empty 202.
  await using silent = await toolServer({ hosted: () => null });
  assert.equal((await post(silent.open().endpoint, notice)).status, 202);
});

test("an answer that ends in half an emoji is one that every agent can read", async () => {
  // Four characters of one unit each, then the first half of the emoji's pair.
  const text = "海辺の朝🌊".slice(0, 5);
  const look = localTool("look", { call: async () => [{ type: "text", text }] });
  await using studio = await toolServer({ tools: [look] });
  // A lone half can't be written as UTF-8, so U+FFFD has to stand in its place.
  assert.equal((await studio.open().call("look")).text, "海辺の朝\ufffd");
});

test("a client that leaves stops its call, and one that has its answer doesn't", async () => {
  // The short call's signal is the first in here, the long one's the second.
  const signals: AbortSignal[] = [];
  const begun = Promise.withResolvers<void>();
  const render = localTool("render", {
    async call(args, _ctx, signal): Promise<ToolContent[]> {
      signals.push(signal);
      if (!(args as { long?: true }).long) return [];
      begun.resolve();
      await once(signal, "abort");
      throw new Error("stopped");
    },
  });
  await using studio = await toolServer({ tools: [render] });
  const { endpoint, call } = studio.open();
  await call("render");

  const params = { name: "render", arguments: { long: true } };
  const leaving = httpRequest(endpoint.url, { method: "POST", headers: endpoint.headers });
  // Destroying the request raises an error on it, which would end the test if nobody listened.
  leaving.on("error", () => {});
  leaving.end(JSON.stringify({ ...PING, method: "tools/call", params }));
  // Leaving before the tool has started would show nothing about a running call.
  await begun.promise;
  // Listens before the client leaves, since an abort that came earlier would be missed.
  const stopped = once(signals[1] as AbortSignal, "abort");
  leaving.destroy();
  await stopped;
  // The first connection's end came after its whole answer, so it must not count as leaving.
  assert.equal(signals[0]?.aborted, false);
});

test("Stop ends what a session's tools do, with the rest of a batch", async () => {
  const begun = Promise.withResolvers<void>();
  const render = localTool("render", {
    async call(_args, _ctx, signal): Promise<ToolContent[]> {
      begun.resolve();
      await once(signal, "abort");
      throw new Error("stopped");
    },
  });
  await using studio = await toolServer({ tools: [render] });
  const { endpoint, call } = studio.open();
  const request = { ...PING, method: "tools/call", params: { name: "render" } };
  // Not awaited yet, because the first request ends only when the session is aborted.
  const answering = post(endpoint, [request, { ...PING, id: 8 }, { ...PING, id: 9 }]);
  await begun.promise;
  studio.server.abortSession("s1");
  // Three requests give two answers: the running call ends with the tool's own error text, the
  // next is marked cancelled, and the batch breaks off there.
  const [ended, cancelled, ...more] = (await answering).json;
  assert.equal(ended.result.content[0].text, "stopped");
  assert.deepEqual(cancelled.error, { code: -32800, message: "request cancelled" });
  assert.equal(more.length, 0);
  assert.match((await call("get_state")).text, /^$/); // the session goes on
});

test("what was paid for when Stop came is had by the same call, and paid once", async () => {
  // Holds back the hosted answer, so that Stop arrives after the order has gone out but before the
  // result is in.
  const made = Promise.withResolvers<void>();
  let pieces = 0;
  await using studio = await toolServer({
    async hosted() {
      const piece = ++pieces;
      await made.promise;
      return { content: [{ type: "text", text: JSON.stringify({ ok: true, piece }) }] };
    },
  });
  let cards = 0;
  // The callback counts how often consent is asked for and grants it each time.
  const { call } = studio.open({}, async () => ++cards > 0);
  const stopped = call("generate_audio", { prompt: "calm", durationSec: 60 });
  // Once the hosted side has been reached, the piece is under way and a stop can't take it back.
  await until(() => pieces === 1);
  studio.server.abortSession("s1");
  // The same arguments in another order must still count as the same call.
  const again = call("generate_audio", { durationSec: 60, prompt: "calm" });
  made.resolve();
  await stopped;
  // The repeated call gets the piece the stopped one had ordered, with no second order and no
  // second question to the creator.
  assert.equal((await again).text, '{"ok":true,"piece":1}');
  assert.equal(cards, 1);
  // The kept result is given out once. Asking again after that is a new order, with its own
  // consent and a second piece.
  const another = await call("generate_audio", { prompt: "calm", durationSec: 60 });
  assert.deepEqual([another.text, cards], ['{"ok":true,"piece":2}', 2]);
});

test("what a tool notes of a call stays with that call", async () => {
  // Notes hang on the context object. If two calls of one session shared that object, the later
  // note would replace the earlier and both would answer the same.
  const noted = new WeakMap<ToolContext, unknown>();
  const both = Promise.withResolvers<void>();
  let checked = 0;
  const look = localTool("look", {
    async check(args, ctx) {
      noted.set(ctx, args);
      // Neither check returns before both have noted their arguments, so the calls are sure to
      // overlap.
      if (++checked === 2) both.resolve();
      await both.promise;
    },
    call: async (_args, ctx) => [{ type: "text", text: JSON.stringify(noted.get(ctx)) }],
  });
  await using studio = await toolServer({ tools: [look] });
  const { call } = studio.open();
  const answers = await Promise.all([call("look", { at: 1 }), call("look", { at: 2 })]);
  assert.deepEqual(
    answers.map(({ text }) => text),
    ['{"at":1}', '{"at":2}'],
  );
});

test("an agent sees the tools that its mode and its schemas allow", async () => {
  // Mixes a number, an empty text and null, none of which may get lost when the enum is turned
  // into words.
  const seconds = { type: "number", enum: [1, "", null], description: "How long." };
  const inputSchema = { type: "object", properties: { seconds, side: { enum: ["left"] } } };
  const tools = [localTool("get_icons", { inputSchema }), localTool("record_screen")];
  await using studio = await toolServer({
    tools,
    // The hosted list can't be had, yet the local tools must still be listed.
    hosted() {
      throw new Error("no network");
    },
  });
  const list = async (ctx: object) => {
    const { json } = await post(studio.open(ctx).endpoint, { ...PING, method: "tools/list" });
    return json.result.tools;
  };
  assert.equal((await list({})).length, 2);
  // Plan mode leaves out record_screen. With textEnums, an enum that holds more than text moves
  // into the description, each value written as JSON, while the all-text enum of "side" stays.
  const [tool, ...others] = await list({ mode: "plan", textEnums: true });
  assert.equal(others.length, 0);
  assert.deepEqual(tool.inputSchema.properties, {
    seconds: { type: "number", description: 'How long. One of: 1, "", null.' },
    side: { enum: ["left"] },
  });
});
