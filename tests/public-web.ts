/**
 * A public web of a test's own, and a home as by "own-home.ts": the test goes on in a network in which
 * nobody but it has sites. They lie at an address that counts as public, so whatever keeps pages from
 * this computer works as it does outside. Where other imports make a home, "own-network.ts" comes first.
 */
import "./own-network.ts";

import { execFileSync } from "node:child_process";
import { readFileSync, rmSync, writeFileSync } from "node:fs";
import { createServer, type RequestListener } from "node:http";
import { createServer as createSecureServer } from "node:https";
import { join } from "node:path";
import { after } from "node:test";
import { createSecureContext } from "node:tls";
import { home } from "./own-home.ts";
import { folder, KEY, PUBLIC_ADDRESS } from "./own-network.ts";

export { home };

const file = (name: string) => join(folder, name);
const openssl = (...args: string[]) => execFileSync("openssl", args, { stdio: "pipe" });
const answers = new Map<string, RequestListener>();
const certified = new Map<string, ReturnType<typeof createSecureContext>>();
const addresses = new Map([["localhost", "127.0.0.1"]]);

const answer: RequestListener = (request, response) => {
  const host = request.headers.host?.replace(/:\d+$/, "") ?? "";
  const own = answers.get(host);
  if (own) own(request, response);
  else response.writeHead(404).end();
};
const open = createServer(answer);
const secure = createSecureServer({ SNICallback: certify }, answer);
for (const [server, port] of [
  [open, 80],
  [secure, 443],
] as const) {
  await new Promise<void>((resolve) => server.listen(port, PUBLIC_ADDRESS, resolve));
}
after(() => {
  for (const server of [open, secure]) {
    server.close();
    server.closeAllConnections();
  }
});
process.on("exit", () => rmSync(folder, { recursive: true, force: true }));

/** Puts a site on the web, at "http:" and "https:". */
export function publish(host: string, answer: RequestListener) {
  answers.set(host, answer);
  point(host, PUBLIC_ADDRESS);
}

/** Lets a name lead to another address from now on. */
export function point(host: string, address: string) {
  addresses.set(host, address);
  const lines = [...addresses].map(([name, at]) => `${at} ${name}\n`);
  writeFileSync(file("hosts"), lines.join(""));
}

/** Every host gets a certificate from an authority that this test alone trusts. */
function certify(
  host: string,
  done: (error: Error | null, found?: ReturnType<typeof createSecureContext>) => void,
) {
  const [key, cert] = [file(`${host}.key`), file(`${host}.pem`)];
  try {
    if (!certified.has(host)) {
      const signed = ["-CA", file("ca.pem"), "-CAkey", file("ca.key")];
      const named = ["-subj", "/CN=site", "-addext", `subjectAltName=DNS:${host}`];
      openssl("req", "-x509", ...KEY, ...signed, ...named, "-keyout", key, "-out", cert);
      const chain = readFileSync(cert, "utf8") + readFileSync(file("ca.pem"), "utf8");
      certified.set(host, createSecureContext({ key: readFileSync(key), cert: chain }));
    }
    done(null, certified.get(host));
  } catch (error) {
    done(error as Error);
  }
}
