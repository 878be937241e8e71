import { once } from "node:events";
import { setTimeout as wait } from "node:timers/promises";
import { Worker } from "node:worker_threads";
import { logger } from "../log.ts";
import { newSecret } from "../secret.ts";
import { type Certificate, makeCertificate } from "./proxy-certificate.ts";
import { type Guard, type Outside, standGuard } from "./proxy-guard.ts";
import type { Notice, Ports, ProxySettings } from "./proxy-settings.ts";

/** The way of one browser to the application's own hosts and to the outside. */
export type Proxy = AsyncDisposable & {
  /** On 127.0.0.1: plain requests go to one port, web sockets and encrypted sites to the other. */
  ports: Ports;
  username: string;
  password: string;
  /** What leads a browser here, or only some of its pages. */
  switches: string[];
  context: { proxyServer: string; proxyBypassList: string };
  /** What leads other programs here, by their variable "http_proxy" and its like. */
  forPrograms: string;
  /**
   * An address on a host that shows a document to whoever asks: a new window begins there, and may
   * be loaded again by its user, before the browser knows the credentials.
   */
  admit(host: string, html: string): string;
  /** Leads the bridge of a host's pages to the scheme server, even if the host is outside. */
  addBridge(hostname: string): void;
  /** A token by which a page and a worker find each other at the port for tunnels. */
  addPort(): string;
};

const log = logger("proxy");
const BEFORE_RESTART_MS = 100;
/** Also this computer's own ports. */
const BYPASSED = "<-loopback>";

/** A browser knows only one certificate, and may be led to several proxies. */
let certificateOfAll: Certificate | undefined;

/** Serves in a thread of its own, so that pages keep their connections while this one is busy. */
export async function openProxy(to: {
  /** Ends of host names, such as ".my-app.localhost", that the scheme server answers for. */
  ownHosts: string[];
  /** The scheme server's Unix socket, a named pipe on Windows. */
  socketPath: string;
  /** Decides on every connection to the outside. Without one, all are made. */
  guard?: Guard;
  /** Hears at which address a place outside was reached. */
  reached?(to: Outside, address: string): void;
  /** Hears that the browser has forgotten the credentials that it once knew. */
  forgotten?(): void;
}): Promise<Proxy> {
  const { guard, reached, forgotten, ...ways } = to;
  const credentials = { username: "browser", password: newSecret() };
  certificateOfAll ??= makeCertificate();
  const { pin, ...certificate } = certificateOfAll;
  const notices: Notice[] = [];
  const bridged = new Set<string>();
  let thread: Worker;
  let isClosing = false;

  async function start(ports?: Ports): Promise<Ports> {
    const gate = guard && standGuard(guard, reached);
    const workerData: ProxySettings = { ...ways, ...credentials, certificate, ports, gate };
    thread = new Worker(new URL("./proxy-thread.ts", import.meta.url), {
      workerData,
      transferList: gate ? [gate] : [],
    });
    thread.on("error", (error) => log.error(`the proxy failed: ${error.stack}`));
    const ended = once(thread, "exit");
    for (const notice of notices) thread.postMessage(notice);
    const opened = await Promise.race([once(thread, "message"), ended.then(() => null)]);
    if (!opened) throw new Error("the proxy did not start");
    thread.on("message", () => forgotten?.());
    ended.then(() => restart(opened[0]));
    return opened[0];
  }

  /** The browser asks nobody else: without this thread, no page could call or load anything. */
  async function restart(ports: Ports) {
    while (!isClosing) {
      log.error("the proxy has ended; starting it again");
      const isUp = await start(ports).catch(() => null);
      if (isUp) return;
      await wait(BEFORE_RESTART_MS);
    }
  }

  function tell(notice: Notice) {
    notices.push(notice); // a further thread needs it too
    thread.postMessage(notice);
  }

  const ports = await start();
  const [requests, tunnels] = [ports.requests, ports.tunnels].map((port) => `127.0.0.1:${port}`);
  const proxyServer = `http=https://${requests};https=http://${tunnels}`;
  return {
    ports,
    ...credentials,
    switches: [
      `--proxy-server=${proxyServer}`,
      `--ignore-certificate-errors-spki-list=${pin}`,
      `--proxy-bypass-list=${BYPASSED}`,
    ],
    context: { proxyServer, proxyBypassList: BYPASSED },
    forPrograms: `http://${credentials.username}:${credentials.password}@${tunnels}`,
    admit(host, html) {
      const address = `http://${host}/.first-document?${newSecret()}`;
      tell({ address, html });
      return address;
    },
    addBridge(hostname) {
      if (!bridged.has(hostname)) tell({ bridged: hostname });
      bridged.add(hostname);
    },
    addPort() {
      const port = newSecret();
      thread.postMessage({ port } satisfies Notice);
      return port;
    },
    async [Symbol.asyncDispose]() {
      isClosing = true;
      await thread.terminate();
    },
  };
}
