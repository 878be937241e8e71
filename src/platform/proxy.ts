import { once } from "node:events";
import { Worker } from "node:worker_threads";
import type { Notice, ProxySettings } from "./proxy-thread.ts";
import { newSecret } from "./secret.ts";

/** The way of one browser to the application's own hosts and to the outside. */
export type Proxy = AsyncDisposable & {
  /** It listens on 127.0.0.1. */
  port: number;
  username: string;
  password: string;
  /**
   * An address on a host that shows a document once, to whoever asks first: a new window begins
   * there, before the browser knows the credentials.
   */
  admit(host: string, html: string): string;
  /** Leads the bridge of a host's pages to the scheme server, even if the host is outside. */
  addBridge(hostname: string): void;
};

/** Serves in a thread of its own, so that pages keep their connections while this one is busy. */
export async function openProxy(to: {
  /** Ends of host names, such as ".my-app.localhost", that the scheme server answers for. */
  ownHosts: string[];
  /** The scheme server's Unix socket, a named pipe on Windows. */
  socket: string;
}): Promise<Proxy> {
  const credentials = { username: "browser", password: newSecret() };
  const workerData: ProxySettings = { ...to, ...credentials };
  const thread = new Worker(new URL("./proxy-thread.ts", import.meta.url), { workerData });
  const [port] = await once(thread, "message");

  return {
    port,
    ...credentials,
    admit(host, html) {
      const address = `http://${host}/.first-document?${newSecret()}`;
      thread.postMessage({ address, html } satisfies Notice);
      return address;
    },
    addBridge(hostname) {
      thread.postMessage({ bridged: hostname } satisfies Notice);
    },
    async [Symbol.asyncDispose]() {
      await thread.terminate();
    },
  };
}
