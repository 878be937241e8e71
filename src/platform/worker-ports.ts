import { connect } from "node:net";
import { WebSocketServer } from "ws";
import { createServer } from "./http.ts";
import { MAX_MESSAGE_BYTES, SocketPort } from "./socket-port.ts";

const sockets = new WebSocketServer({
  noServer: true,
  perMessageDeflate: false,
  maxPayload: MAX_MESSAGE_BYTES,
});

/** Waits at the proxy for the page that comes by the token. From then on it is served like a caller. */
export function acceptPort(
  { proxy, token }: { proxy: number; token: string },
  listener: (port: SocketPort) => void,
) {
  const page = connect({ port: proxy, host: "127.0.0.1", noDelay: true });
  page.on("error", () => {}); // the page hears that nobody is there
  page.write(
    `GET /${token} HTTP/1.1\r\nHost: proxy\r\nConnection: Upgrade\r\nUpgrade: port\r\n\r\n`,
  );
  const server = createServer();
  server.on("upgrade", (request, connection, head) => {
    sockets.handleUpgrade(request, connection, head, (socket) => listener(new SocketPort(socket)));
  });
  server.emit("connection", page);
}
