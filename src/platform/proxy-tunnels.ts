import type { Socket } from "node:net";
import { hasBridge, isOwnHost, reach } from "./proxy-ways.ts";

/** Leads a tunnel to its far end. `accept` tells the client that it stands. */
export async function joinTunnel(url: URL, client: Socket, accept: () => void) {
  if (isOwnHost(url) || !hasBridge(url)) {
    const far = await reach(url);
    accept();
    return join(client, far);
  }
  // Only what is asked for inside the tunnel tells where it leads.
  accept();
  client.once("data", (first: Buffer) => {
    client.pause();
    client.unshift(first);
    const [, path = "/"] = /^GET (\/\S*)/.exec(first.toString("latin1", 0, 512)) ?? [];
    reach(new URL(url.origin + path)).then(
      (far) => join(client, far),
      () => client.destroy(),
    );
  });
}

/** When one of them is gone, so is the other. */
function join(client: Socket, far: Socket) {
  client.pipe(far);
  far.pipe(client);
  far.on("close", () => client.destroySoon());
  client.on("close", () => far.destroy());
  if (client.destroyed) far.destroy();
}
