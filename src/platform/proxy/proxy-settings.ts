import type { MessagePort } from "node:worker_threads";
import type { Certificate } from "./proxy-certificate.ts";

export type Ports = { requests: number; tunnels: number };
export type ProxySettings = {
  ownHosts: string[];
  socketPath: string;
  username: string;
  password: string;
  certificate: Omit<Certificate, "pin">;
  /** Where an earlier thread listened, which the browser goes on asking. */
  ports?: Ports;
  /** Where the guard is asked, if there is one. */
  gate?: MessagePort;
};

export type Notice =
  /** A document that whoever asks for this address may have. */
  | { address: string; html: string }
  /** The name of a host whose pages have a bridge. */
  | { bridged: string }
  /** The token by which a page and a worker find each other. */
  | { port: string };
