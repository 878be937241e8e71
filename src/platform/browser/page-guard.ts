import type { Protocol } from "devtools-protocol";
import { fromBrowserText } from "../addresses.ts";
import type { Proxy } from "../proxy/proxy.ts";
import { type DebuggerConnection, noteGone } from "./debugger-pipe.ts";
import type { NamedSession } from "./named-session.ts";

/** What a page was answered, from wherever. */
export type PageAnswer = { url: string; status: number; headers: Record<string, string> };

/** A page of a named session, as its guard needs it. */
export type GuardedPage = {
  session: NamedSession;
  proxy: Proxy;
  connection(id: string): DebuggerConnection;
  /** Whether the page may ask for a document in place of its own. */
  mayBecome(request: Protocol.Fetch.RequestPausedEvent): boolean;
  answered?(answer: PageAnswer): void;
  /** What runs before the scripts of its documents, and of those of other sites within them. */
  scripts?: string;
  /** It was answered from where its session may not be. */
  close(): void;
};

export const ATTACHING = { autoAttach: true, waitForDebuggerOnStart: true, flatten: true };

/** Holds a page, or a frame or worker of it, to what its session may ask for. */
export async function guardPart(part: DebuggerConnection, page: GuardedPage): Promise<void> {
  const answered = (url: string) => {
    const address = page.session.reachedAt(url);
    if (address && !page.session.mayAnswer(url, address)) page.close();
  };
  part.on("Fetch.requestPaused", (event) => {
    judge(part, event, page).catch(noteGone);
  });
  part.on("Fetch.authRequired", ({ requestId, authChallenge }) => {
    const { username, password } = page.proxy;
    const authChallengeResponse =
      authChallenge.source === "Proxy"
        ? ({ response: "ProvideCredentials", username, password } as const)
        : ({ response: "Default" } as const);
    part.call("Fetch.continueWithAuth", { requestId, authChallengeResponse }).catch(noteGone);
  });
  part.on("Network.responseReceived", ({ response }) => {
    const { url, status, headers, fromDiskCache } = response;
    if (!fromDiskCache) answered(url);
    page.answered?.({ url, status, headers });
  });
  const sockets = new Map<string, string>();
  part.on("Network.webSocketCreated", ({ requestId, url }) => sockets.set(requestId, url));
  part.on("Network.webSocketClosed", ({ requestId }) => sockets.delete(requestId));
  part.on("Network.webSocketHandshakeResponseReceived", ({ requestId }) => {
    answered(sockets.get(requestId) ?? "");
  });
  part.on("Target.attachedToTarget", ({ sessionId }) => {
    guardPart(page.connection(sessionId), page).catch(noteGone);
  });
  await Promise.allSettled([
    part.call("Fetch.enable", { patterns: [{ urlPattern: "*" }], handleAuthRequests: true }),
    part.call("Network.enable"),
    part.call("Target.setAutoAttach", ATTACHING),
    ...(page.scripts
      ? [part.call("Page.addScriptToEvaluateOnNewDocument", { source: page.scripts })]
      : []),
  ]);
  await part.call("Runtime.runIfWaitingForDebugger");
}

async function judge(
  part: DebuggerConnection,
  event: Protocol.Fetch.RequestPausedEvent,
  page: GuardedPage,
) {
  const { requestId, request } = event;
  const url = fromBrowserText(request.url);
  const mayGo = await Promise.resolve(page.session.mayRequest(url)).catch(() => false);
  if (!page.mayBecome(event)) {
    await part.call("Fetch.failRequest", { requestId, errorReason: "Aborted" });
  } else if (mayGo) await part.call("Fetch.continueRequest", { requestId });
  else await part.call("Fetch.failRequest", { requestId, errorReason: "BlockedByClient" });
}
