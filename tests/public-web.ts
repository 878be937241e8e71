/**
 * A public web of a test's own, and a home as by "own-home.ts". To be imported before all else: the test
 * then goes on in a network in which nobody but it has sites. They lie at an address that counts as
 * public, so whatever keeps pages from this computer works as it does outside.
 */
import { execFileSync } from "node:child_process";
import { createHash, createPublicKey } from "node:crypto";
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { createServer, type RequestListener } from "node:http";
import { createServer as createSecureServer } from "node:https";
import { tmpdir } from "node:os";
import { delimiter, join } from "node:path";
import { after } from "node:test";
import { createSecureContext } from "node:tls";
import { findProgram } from "../src/platform/programs.ts";

export const PUBLIC_ADDRESS = "203.0.113.10";
const BROWSERS = ["chromium", "chromium-headless-shell"];
const KEY = ["-newkey", "ec", "-pkeyopt", "ec_paramgen_curve:P-256", "-nodes", "-days", "3650"];

const folder = process.env.PUBLIC_WEB ?? enter();
/** Only made where the test stays. */
export const { home } = await import("./own-home.ts");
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

/** Starts this process again in a network of its own, which it never leaves. */
function enter(): never {
  const folder = mkdtempSync(join(tmpdir(), "tavren-public-web-"));
  const file = (name: string) => join(folder, name);
  const authority = ["-subj", "/CN=authority", "-keyout", file("ca.key"), "-out", file("ca.pem")];
  execFileSync("openssl", ["req", "-x509", ...KEY, ...authority], { stdio: "pipe" });
  const spki = createPublicKey(readFileSync(file("ca.pem"))).export({
    type: "spki",
    format: "der",
  });
  const pin = createHash("sha256").update(spki).digest("base64");
  mkdirSync(file("bin"));
  for (const name of BROWSERS) {
    // It trusts no authority but the system's; of several lists of keys it takes the last.
    const script = `#!/bin/sh
for given; do
  shift
  case $given in --ignore-certificate-errors-spki-list=*) given="$given,${pin}" ;; esac
  set -- "$@" "$given"
done
exec "${findProgram(name)}" "$@"
`;
    writeFileSync(file(`bin/${name}`), script, { mode: 0o755 });
  }
  writeFileSync(file("hosts"), "127.0.0.1 localhost\n");
  const inside = `ip link set lo up && ip address add ${PUBLIC_ADDRESS} dev lo &&
    mount --bind "$PUBLIC_WEB/hosts" /etc/hosts && exec "$@"`;
  const again = [process.execPath, ...process.execArgv, ...process.argv.slice(1)];
  const unshare = findProgram("unshare") ?? "unshare";
  process.execve?.(unshare, ["unshare", "-r", "-n", "-m", "sh", "-c", inside, "sh", ...again], {
    ...process.env,
    PUBLIC_WEB: folder,
    PATH: `${file("bin")}${delimiter}${process.env.PATH}`,
    NODE_EXTRA_CA_CERTS: file("ca.pem"),
    SSL_CERT_FILE: file("ca.pem"),
  });
  throw new Error("this test needs a system that can give it a network of its own");
}
