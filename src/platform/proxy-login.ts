import { setTimeout as wait } from "node:timers/promises";
import { ownHostEnds } from "./addresses.ts";
import type { DebuggerConnection } from "./debugger-pipe.ts";
import type { Proxy } from "./proxy.ts";

/** Says whether there is a document yet that can hold the frame. */
const OPEN_FRAME = `(address) => {
  if (!document.body || location.protocol !== "http:") return false;
  document.body.append(Object.assign(document.createElement("iframe"), { src: address }));
  return true;
}`;
const LOOK_EVERY_MS = 5;

/**
 * Gives a browser the credentials for the proxy's tunnels, over an empty page. From then on it sends
 * them with every tunnel, but it takes them only for a document, never for a socket.
 */
export async function logIn(page: DebuggerConnection, { username, password }: Proxy) {
  const address = `https://window${ownHostEnds()[0]}/`; // encrypted, and so in a tunnel; to nowhere
  const asked = Promise.withResolvers<string>();
  asked.promise.catch(() => {}); // it is waited for only at the end
  page.ended.then(() => asked.reject(new Error("the page has gone")));
  const stopListening = [
    page.on("Fetch.requestPaused", ({ requestId }) => {
      page.call("Fetch.continueRequest", { requestId }).catch(asked.reject);
    }),
    page.on("Fetch.authRequired", ({ requestId }) => asked.resolve(requestId)),
  ];
  const patterns = [{ urlPattern: address }];
  await page.call("Fetch.enable", { patterns, handleAuthRequests: true });
  const expression = `(${OPEN_FRAME})(${JSON.stringify(address)})`;
  while (!(await page.call("Runtime.evaluate", { expression })).result.value) {
    await wait(LOOK_EVERY_MS);
  }
  await page.call("Fetch.continueWithAuth", {
    requestId: await asked.promise,
    authChallengeResponse: { response: "ProvideCredentials", username, password },
  });
  for (const stop of stopListening) stop();
}
