/*
 * Times a tool's round trip from the tool host to a page and back, next to a trivial evaluation in
 * the same page. The page is an empty document served under the editor's address, with the real
 * bridge and a handler that answers at once, so what is measured is the way and not the work. The
 * scheme and the handlers have to stand before the page loads and registers itself for the project
 * p1.
 */
import { answerTools } from "../src/agents/host/agent-ipc.ts";
import { EditorToolHosts } from "../src/agents/tool-server/editor-tool-hosts.ts";
import { registerIpcHandlers } from "../src/core/general-handlers.ts";
import { trustPageContents } from "../src/core/handle.ts";
import { UI_ORIGIN } from "../src/core/origins.ts";
import { registerSchemes } from "../src/platform/addresses.ts";
import { defaultSession } from "../src/platform/browser/session.ts";
import { Window } from "../src/platform/browser/windows.ts";
import { setLogLevels } from "../src/platform/log.ts";
import { pageBridge } from "../src/shell/main-window.ts";
import { mediansMs } from "../tests/medians.ts";

const CALLS = 50;
const ROUNDS = 101;

/** A tool's call to the editor page and back against evaluating `1` there through the debugger. */
export default async function editorCall(): Promise<string[]> {
  setLogLevels({ console: "warn" });
  registerSchemes([{ scheme: "tavren-app" }]);
  defaultSession.schemes.handle("tavren-app", () => {
    return new Response("", { headers: { "content-type": "text/html" } });
  });
  registerIpcHandlers({ agentsReady: () => true });
  const toolHosts = new EditorToolHosts();
  answerTools({ toolHosts });
  const { page } = new Window({ width: 400, height: 300, bridge: pageBridge() });
  trustPageContents(page);
  await page.loadURL(`${UI_ORIGIN}/en/studio`);
  // The script ends in 1 so that it evaluates to a plain number and not to what serveTools
  // returns.
  await page.run(`tavrenDesktop.agents.serveTools("p1", ({ id }) => (
    { handled: true, response: { jsonrpc: "2.0", id, result: 1 } }
  )); 1`);

  // The project id in the calls must be the one that the page serves, p1.
  const params = { name: "get_state", arguments: {} };
  const request = { jsonrpc: "2.0", id: 1, method: "tools/call", params };
  const patience = { waitMs: 10_000, timeoutMs: 10_000 };
  // One call is too short to time well, so a round makes 50, one after the other. The report
  // divides by 50 again: 25 ms a round would be 0.5 ms a call.
  const many = (call: () => Promise<unknown>) => async () => {
    for (let count = 0; count < CALLS; count++) await call();
  };
  const [ownMs = 0, bareMs = 0] = await mediansMs(
    ROUNDS,
    many(() => toolHosts.ask("p1", request, patience)),
    many(() => page.run("1")),
  );
  await defaultSession.close();
  return [
    `a tool's call to the editor: ${(ownMs / CALLS).toFixed(3)} ms`,
    `1 through the debugger: ${(bareMs / CALLS).toFixed(3)} ms`,
    `ratio: ${(ownMs / bareMs).toFixed(2)} (at most 1.5)`,
  ];
}
