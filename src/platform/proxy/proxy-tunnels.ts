import type { Socket } from "node:net";
import { PORT_PATH } from "../addresses.ts";
import { expectsPort, hasBridge, isOwnHost, reach } from "./proxy-ways.ts";

/** How long a page and its worker may wait for each other on a busy computer. */
const MEETING_MS = 60_000;

const waiting = new Map<string, Socket>();

/** Leads a tunnel to its far end. `accept` tells the client that it stands. */
export async function joinTunnel(url: URL, client: Socket, accept: () => void) {
  if (!isOwnHost(url) && !hasBridge(url)) {
    const far = await reach(url);
    accept();
    return join(client, far);
  }
  // Only what is asked for inside the tunnel tells where it leads.
  accept();
  client.once("data", (first: Buffer) => {
    client.pause();
    client.unshift(first);
    const [, path = "/", query = ""] =
      /^GET (\/[^\s?]*)\??(\S*)/.exec(first.toString("latin1", 0, 512)) ?? [];
    if (path === PORT_PATH) return joinPort(query, client);
    reach(new URL(url.origin + path)).then(
      (far) => join(client, far),
      () => client.destroy(),
    );
  });
}

/** Joins a page and a worker that come with the same token, whoever is first. */
export function joinPort(token: string, client: Socket) {
  const other = waiting.get(token);
  if (other) {
    waiting.delete(token);
    join(client, other);
  } else if (expectsPort(token)) {
    waiting.set(token, client);
    const giveUp = () => {
      if (waiting.get(token) !== client) return;
      waiting.delete(token);
      client.destroy();
    };
    setTimeout(giveUp, MEETING_MS);
    client.on("close", giveUp);
  } else {
    client.destroy();
  }
}

/** When one of them is gone, so is the other. */
function join(client: Socket, far: Socket) {
  client.pipe(far);
  far.pipe(client);
  far.on("close", () => client.destroySoon());
  client.on("close", () => far.destroy());
  if (client.destroyed) far.destroy();
}
