import type { AddressInfo } from "node:net";
import { WebSocketServer } from "ws";

const matte = new Uint8Array(1920 * 1080);

/** Answers like the lane, on a socket without anything around it. */
const server = new WebSocketServer({ host: "127.0.0.1", port: 0, perMessageDeflate: false });
server.on("connection", (socket) => socket.on("message", () => socket.send(matte)));
server.on("listening", () => process.send?.((server.address() as AddressInfo).port));
