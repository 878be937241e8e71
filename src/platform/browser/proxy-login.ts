import { setTimeout as wait } from "node:timers/promises";
import { ownHostEnds } from "../addresses.ts";
import type { Proxy } from "../proxy/proxy.ts";
import { type DebuggerConnection, noteGone } from "./debugger-pipe.ts";

/** Does nothing while there is no document that can hold the frames, or when it has them already. */
const OPEN_FRAMES = `(addresses) => {
  if (location.protocol !== "http:" || document.querySelector("iframe")) return;
  const frames = addresses.map((src) =>
    Object.assign(document.createElement("iframe"), { src, hidden: true }));
  document.body?.append(...frames);
}`;
const LOOK_EVERY_MS = 5;
/** The browser may lose a document on its way, with its process for the network. */
const LOST_MS = 4000;
/** What the browser answers between one document and the next. */
const NO_DOCUMENT = /navigated|execution context/i;

/**
 * Gives a browser the credentials for the proxy's tunnels, over a page that begins with an empty
 * document. From then on it sends them with every tunnel, but it takes them only for a document, never
 * for a socket. Those for plain requests come with the first page, or are given here too if `all` are
 * wanted.
 */
export async function logIn(
  page: DebuggerConnection,
  emptyDocument: string,
  { username, password }: Proxy,
  { all = false } = {},
) {
  const nowhere = `window${ownHostEnds()[0]}/`;
  // What is encrypted goes through a tunnel.
  const addresses = [`https://${nowhere}`, ...(all ? [`http://${nowhere}`] : [])];
  const unknown = new Set(addresses);
  const credentials = { response: "ProvideCredentials", username, password } as const;
  const stopListening = [
    page.on("Fetch.requestPaused", ({ requestId }) => {
      page.call("Fetch.continueRequest", { requestId }).catch(noteGone);
    }),
    page.on("Fetch.authRequired", ({ requestId, request }) => {
      const answer = { requestId, authChallengeResponse: credentials };
      page.call("Fetch.continueWithAuth", answer).then(() => {
        unknown.delete(request.url);
      }, noteGone);
    }),
  ];
  const patterns = addresses.map((urlPattern) => ({ urlPattern }));
  await page.call("Fetch.enable", { patterns, handleAuthRequests: true });
  const expression = `(${OPEN_FRAMES})(${JSON.stringify(addresses)})`;
  // The document may be yet to come, and its user may load it again.
  let lostAt = performance.now() + LOST_MS;
  try {
    for (let patienceMs = LOST_MS; unknown.size > 0; ) {
      if (performance.now() > lostAt) {
        patienceMs *= 2; // or the computer is busy
        lostAt = performance.now() + patienceMs;
        // A page that is still held would wait for good: the browser lets only its first document come.
        page.call("Runtime.runIfWaitingForDebugger").catch(noteGone);
        page.call("Page.navigate", { url: emptyDocument }).catch(noteGone);
      }
      await page.call("Runtime.evaluate", { expression }).catch((error: Error) => {
        if (!NO_DOCUMENT.test(error.message)) throw error;
      });
      await wait(LOOK_EVERY_MS);
    }
  } finally {
    for (const stop of stopListening) stop(); // the next try has its own
  }
}
