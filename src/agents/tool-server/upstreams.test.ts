/*
 * Checks the two places that answer calls which the main process doesn't: the hosted site, reached
 * over HTTP, and a project's open editor, which is put in front of it. Real local servers play the
 * site where the transport matters, and plain objects do where only the choice between editor and
 * site counts. The last test covers editorCall, with which a local tool asks the editor and reads
 * its receipt.
 */
import assert from "node:assert/strict";
import { createServer, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import test from "node:test";
import { toolServer } from "../../../tests/tool-server.ts";
import { editorCall } from "./editor-call.ts";
import { createEditorUpstream, type EditorAnswer, type EditorBridge } from "./editor-upstream.ts";
import { createHostedUpstream } from "./hosted-upstream.ts";
import { rpcResult } from "./json-rpc.ts";
import type { ToolContext } from "./tool-contract.ts";

/**
 * The id has a space and a letter outside ASCII on purpose: in the header the letter is
 * percent-encoded and the space stays, giving "p1 %C3%A9".
 */
const ctx: ToolContext = { sessionId: "s1", projectId: "p1 é", mode: "edit" };
const request = (method: string) => ({ jsonrpc: "2.0", id: 1, method });
const message = (id: number) => JSON.stringify({ jsonrpc: "2.0", id, result: {} });
const STREAM = "text/event-stream; charset=utf-8";

/**
 * In a stream the last message that parses is the answer: of 1, 2 and "bye" it is 2, with either
 * kind of line ending. A stream of mere comments, a web page and a bare null each become an error
 * that says so. The body of a 500 is cut from 1000 characters to 300 and an ellipsis, and an empty
 * 202 gives no answer at all.
 */
const answers: [status: number, type: string, body: string, answer: string][] = [
  [200, "application/json", message(1), message(1)],
  [
    200,
    STREAM,
    `event: message\ndata: ${message(1)}\n\ndata: ${message(2)}\n\ndata: bye\n\n`,
    message(2),
  ],
  [200, STREAM, `data: ${message(1)}\r\n\r\ndata: ${message(3)}\r\n\r\n`, message(3)],
  [200, STREAM, ": still here\n\n", "empty upstream stream"],
  [200, "text/html", "<p>Sign in</p>", "upstream returned non-JSON: <p>Sign in</p>"],
  [200, "application/json", "null", "upstream returned nothing"],
  [500, "text/plain", "x".repeat(1000), `upstream 500: ${"x".repeat(300)}…`],
  [202, "text/plain", "", "null"],
];
test("an answer of the site reaches the agent, or else what went wrong", async () => {
  // Shared with the server below, which reads it anew for each request.
  let next = answers[0] as (typeof answers)[0];
  const server = createServer((asked, response) => {
    assert.equal(asked.headers["x-tavren-agent-project"], "p1 %C3%A9");
    response.writeHead(next[0], { "content-type": next[1] }).end(next[2]);
  }).listen(0, "127.0.0.1");
  await new Promise((listening) => server.once("listening", listening));
  const endpoint = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  const site = createHostedUpstream({ endpoint, fetch });
  // Assigns to the outer variable, so the server replies with the current row. The calls must
  // therefore run one after another.
  for (next of answers) {
    const answer = await site.forward(request("tools/list"), ctx);
    assert.equal(answer?.error?.message ?? JSON.stringify(answer), next[3]);
  }
  server.close();
  // Ends connections that fetch may have kept alive, so the next request has to connect anew and
  // finds nobody.
  server.closeAllConnections();
  const gone = await site.forward(request("tools/list"), ctx);
  assert.equal(gone?.error?.message, "upstream unreachable: fetch failed");
});

/**
 * Both ways lose the answer after the site has received the call: once with no reply at all, once
 * with a stream that closes without a message.
 */
const losses: [how: string, lose: (response: ServerResponse) => void, told: RegExp][] = [
  ["is cut off", (response) => response.destroy(), /^upstream unreachable: /],
  [
    "ends before it is there",
    (response) => {
      response.writeHead(200, { "content-type": STREAM, connection: "close" });
      response.end(": still here\n\n");
    },
    /^empty upstream stream/,
  ],
];
for (const [how, lose, told] of losses) {
  test(`an agent whose music ${how} hears that it may be paid for`, async () => {
    const server = createServer((_asked, response) => void lose(response)).listen(0, "127.0.0.1");
    await new Promise((listening) => server.once("listening", listening));
    const endpoint = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
    const site = createHostedUpstream({ endpoint, fetch });
    // Gives the error's text, or an empty one if there was no error.
    const errorOf = async (name: string) => {
      const answer = await site.forward({ ...request("tools/call"), params: { name } }, ctx);
      return answer?.error?.message ?? "";
    };
    const warned = /may have been .*charged/;
    const music = await errorOf("generate_audio");
    assert.match(music, told);
    assert.match(music, warned);
    // The connection fails in the same way, but this tool makes nothing that is paid for, so a
    // warning would mislead the agent.
    assert.doesNotMatch(await errorOf("list_models"), warned);
    server.close();
    assert.doesNotMatch(await errorOf("generate_audio"), warned); // nobody was asked
  });
}

/**
 * A null page means that no editor is there, and handled: false that the editor leaves the call to
 * the site. With no editor, a tools/call fails instead of going to the site, while tools/list
 * still does. Quotes and initialize get the site's answer even when an editor has one, and ping is
 * answered by neither.
 */
const asked: [method: string, page: EditorAnswer | null, answer: string][] = [
  ["tools/call", { handled: true, response: rpcResult(1, "page") }, "page"],
  ["tools/call", { handled: false }, "site"],
  ["tools/call", null, "editor_unavailable"],
  ["tools/list", null, "site"],
  ["tavren/canvas", null, "null"],
  ["tavren/quote", { handled: true, response: rpcResult(1, "page") }, "site"],
  ["initialize", { handled: true, response: rpcResult(1, "page") }, "site"],
  ["ping", null, '"result":{}'],
];
test("a project's editor answers before the site, and the site never acts on a timeline", async () => {
  for (const [method, page, expected] of asked) {
    const site = { forward: async () => rpcResult(1, "site") };
    const answer = await createEditorUpstream({ ask: async () => page }, site).forward(
      request(method),
      ctx,
    );
    assert.ok(JSON.stringify(answer).includes(expected), `${method}: ${JSON.stringify(answer)}`);
  }
  // The exception for initialize: if the site answers with an error, the editor's answer is taken
  // after all.
  const own: EditorAnswer = { handled: true, response: rpcResult(1, "page") };
  const offline = {
    forward: async () => ({ ...rpcResult(1, null), error: { code: 1, message: "" } }),
  };
  const upstream = createEditorUpstream({ ask: async () => own }, offline);
  assert.equal((await upstream.forward(request("initialize"), ctx))?.result, "page");
});

test("a call that still waits for its editor when the creator presses Stop does nothing", async () => {
  // Two promises fix the order: the first resolves once the editor has been asked, the second
  // holds its answer back until Stop has been pressed.
  const asked = Promise.withResolvers<void>();
  const editor = Promise.withResolvers<EditorAnswer>();
  const ask = () => {
    asked.resolve();
    return editor.promise;
  };
  const site = { forward: () => assert.fail("the site was asked") };
  await using studio = await toolServer({ upstream: createEditorUpstream({ ask }, site) });
  const answer = studio.open().call("set_texts");
  await asked.promise;
  studio.server.abortSession("s1");
  // Normally this answer would pass the call on to the site, whose forward fails the test. The
  // stopped call must end here instead.
  editor.resolve({ handled: false });
  assert.match((await answer).text, /^stopped: /);
});

/**
 * An object is what the call resolves to, a text the message that it rejects with. Texts that
 * aren't JSON become the data themselves. An error names its path in square brackets and its fix
 * in round ones; where issues are listed, they take the place of the path "x", and the blank
 * problem is left out.
 */
const receipts: [result: object, outcome: object | string][] = [
  [
    { content: [{ type: "text", text: '{"ok":true,"data":{"clips":2}}' }] },
    { ok: true, data: { clips: 2 } },
  ],
  [{ content: [{ type: "text", text: "done" }] }, { ok: true, data: "done" }],
  [{ isError: true, content: [{ type: "text", text: "timeout: no" }] }, "cut: timeout: no"],
  [
    {
      content: [
        { type: "text", text: '{"ok":false,"error":"bad","path":"clips.0","fix":"read it"}' },
      ],
    },
    "cut: bad [clips.0] (read it)",
  ],
  [
    {
      content: [
        {
          type: "text",
          text: '{"ok":false,"error":"bad","path":"x","data":{"issues":[{"path":"a","code":"c","message":"m"},{"message":"n"}],"problems":["p"," "]}}',
        },
      ],
    },
    "cut: bad — a c: m; n; p",
  ],
];
test("a tool of this computer reads what the editor answered", async () => {
  const { signal } = new AbortController();
  const call = (response: EditorAnswer | null) => {
    const ask: EditorBridge["ask"] = async (_projectId, _request, patience) => {
      assert.equal(patience.signal, signal); // or Stop would not reach it
      return response;
    };
    return editorCall({ ask }, ctx, "cut", {}, { signal });
  };
  for (const [result, outcome] of receipts) {
    const answer = call({ handled: true, response: rpcResult(1, result) });
    // A receipt without pictures still carries an empty list of images.
    if (typeof outcome === "string") await assert.rejects(answer, { message: outcome });
    else assert.deepEqual(await answer, { ...outcome, images: [] });
  }
  await assert.rejects(call(null), /^Error: editor_unavailable: /);
  // Here no site stands behind the editor, so a call that it leaves to others is an error.
  await assert.rejects(call({ handled: false }), { message: "cut gave no answer" });
});
