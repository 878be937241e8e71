import { once } from "node:events";
import { type AddressInfo, createServer } from "node:net";
import { parentPort, workerData } from "node:worker_threads";
import type { Ports, ProxySettings } from "./proxy-settings.ts";

const { ports }: ProxySettings = workerData;

/** Connections wait at first: a browser can be started as soon as the ports are known. */
const loaded = Promise.withResolvers<typeof import("./proxy-servers.ts")>();

async function listen(name: keyof Ports): Promise<number> {
  // A tunnel stays until its far end has taken what a page sent last.
  const how = { pauseOnConnect: true, noDelay: true, allowHalfOpen: name === "tunnels" };
  const port = createServer(how, async (connection) => {
    connection.on("error", () => {}); // "close" follows
    const { [name]: server } = await loaded.promise;
    server.emit("connection", connection);
    connection.resume();
  });
  port.listen(ports?.[name] ?? 0, "127.0.0.1");
  await once(port, "listening");
  port.on("error", () => {}); // one connection that could not be taken: too many files are open
  return (port.address() as AddressInfo).port;
}

const [requests, tunnels] = await Promise.all([listen("requests"), listen("tunnels")]);
parentPort?.postMessage({ requests, tunnels } satisfies Ports);
loaded.resolve(import("./proxy-servers.ts"));
