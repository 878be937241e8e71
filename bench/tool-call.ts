/*
 * Sends one tools/call request over and over to the tool server and to a bare HTTP server, through
 * the same client code. The first, untimed call fetches the answer that the bare server then
 * repeats, so it must come before that server is used.
 */
import { once } from "node:events";
import { Agent, createServer, request } from "node:http";
import type { AddressInfo } from "node:net";
import { text } from "node:stream/consumers";
import { mediansMs } from "../tests/medians.ts";
import { localTool, toolServer } from "../tests/tool-server.ts";

const CALLS = 500;
const ROUNDS = 21;

/** A call of a tool through the tool server against a bare server that answers the same JSON. */
export default async function toolCall(): Promise<string[]> {
  await using studio = await toolServer({ tools: [localTool("look")] });
  const { endpoint } = studio.open();
  const params = { name: "look", arguments: { at: 2 } };
  const body = JSON.stringify({ jsonrpc: "2.0", id: 1, method: "tools/call", params });
  // Connections are kept and used again, so the rounds measure calls rather than TCP handshakes.
  const keepAlive = new Agent({ keepAlive: true });

  async function call(url: string): Promise<string> {
    const asked = request(url, { method: "POST", headers: endpoint.headers, agent: keepAlive });
    asked.end(body);
    const [response] = await once(asked, "response");
    // Reading the body to its end also frees the connection for the next call.
    return text(response);
  }

  const answer = await call(endpoint.url);
  const bare = createServer(async (incoming, response) => {
    // Parsed though the result is not used: the bare server also bears the cost of reading the
    // JSON.
    JSON.parse(await text(incoming));
    response.writeHead(200, { "content-type": "application/json" }).end(answer);
  }).listen(0, "127.0.0.1");
  await once(bare, "listening");
  const bareUrl = `http://127.0.0.1:${(bare.address() as AddressInfo).port}/`;

  const calls = (url: string) => async () => {
    // One call at a time, so a round of 250 ms means 0.5 ms a call.
    for (let count = 0; count < CALLS; count++) await call(url);
  };
  const [ownMs = 0, bareMs = 0] = await mediansMs(ROUNDS, calls(endpoint.url), calls(bareUrl));
  // Closes the kept connections, which would otherwise stay open to both servers.
  keepAlive.destroy();
  bare.close();
  return [
    `a tool's call through the server: ${(ownMs / CALLS).toFixed(3)} ms`,
    `a bare server with the same answer: ${(bareMs / CALLS).toFixed(3)} ms`,
    `ratio: ${(ownMs / bareMs).toFixed(2)} (at most 1.5)`,
  ];
}
