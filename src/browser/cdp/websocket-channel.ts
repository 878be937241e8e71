import { WebSocket } from "ws";
import { type CdpWire, WireEnd } from "./wire.ts";

type Handshake = {
  /** What a failure's text begins with. */
  errorPrefix?: string;
  /** Without it the browser may take as long as it likes. */
  handshakeTimeoutMs?: number | undefined;
};

const REFUSED_APPROVAL = "live_browser_approval_denied";

/** Speaks with a browser over the port that it opened on this computer. */
export async function createCdpWebSocketChannel(
  wsUrl: string,
  signal?: AbortSignal,
  { errorPrefix = "cdp_connect_failed", handshakeTimeoutMs = 0 }: Handshake = {},
): Promise<CdpWire> {
  const aborted = () => new Error("cancelled: CDP WebSocket connect aborted");
  if (signal?.aborted) throw aborted();
  // A picture of a page may be larger than the usual limit.
  const socket = new WebSocket(wsUrl, { maxPayload: 0, perMessageDeflate: false });
  const end = new WireEnd();
  socket.on("message", (message) => end.hear(message.toString()));
  socket.on("error", () => end.end("ws_error"));
  socket.on("close", () => end.end("ws_closed"));

  const opened = Promise.withResolvers<void>();
  const fail = (text: string) => opened.reject(new Error(`${errorPrefix}: ${text}`));
  const abort = () => opened.reject(aborted());
  socket.once("open", opened.resolve);
  socket.once("error", () => fail("could not connect to Chrome WebSocket"));
  socket.once("close", () => fail("Chrome WebSocket closed during handshake"));
  signal?.addEventListener("abort", abort);
  const timer = handshakeTimeoutMs > 0 && setTimeout(timeOut, handshakeTimeoutMs).unref();
  function timeOut() {
    const isApproval = errorPrefix === REFUSED_APPROVAL;
    const prefix = isApproval ? "live_browser_approval_timeout" : "cdp_startup_timeout";
    const waited = `timed out after ${handshakeTimeoutMs}ms waiting for Chrome WebSocket handshake`;
    opened.reject(new Error(`${prefix}: ${waited}`));
  }
  try {
    await opened.promise;
  } catch (error) {
    socket.close();
    throw error;
  } finally {
    if (timer) clearTimeout(timer);
    signal?.removeEventListener("abort", abort);
  }

  const wire: CdpWire = {
    get isOpen() {
      return end.isOpen && socket.readyState === WebSocket.OPEN;
    },
    sendRaw(message) {
      if (!this.isOpen) throw new Error("target_closed: CDP WebSocket is closed");
      socket.send(JSON.stringify(message));
    },
    onPayload: end.onPayload,
    onClose: end.onClose,
    close() {
      end.end("closed");
      socket.close();
    },
  };
  return wire;
}
