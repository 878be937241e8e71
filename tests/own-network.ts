/**
 * Starts this process again in a network of its own, which it never leaves: "public-web.ts" puts sites
 * there. It must run before anything else, and at once: a module that waits would be overtaken.
 */
import { execFileSync } from "node:child_process";
import { createHash, createPublicKey } from "node:crypto";
import { existsSync, mkdirSync, mkdtempSync, readFileSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { delimiter, join } from "node:path";
import { findProgram } from "../src/platform/programs.ts";

export const PUBLIC_ADDRESS = "203.0.113.10";
/** How "openssl" makes a key for a certificate. */
export const KEY = [
  "-newkey",
  "ec",
  "-pkeyopt",
  "ec_paramgen_curve:P-256",
  "-nodes",
  "-days",
  "3650",
];
/** Which sites other programs believe. */
const AUTHORITIES = "/etc/ssl/certs/ca-certificates.crt";
const BROWSERS = ["chromium", "chromium-headless-shell"];

/** Holds the authority that all in this network trust, and the names of its sites. */
export const folder = process.env.PUBLIC_WEB ?? enter();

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
  const known = existsSync(AUTHORITIES) ? readFileSync(AUTHORITIES, "utf8") : "";
  writeFileSync(file("authorities.pem"), known + readFileSync(file("ca.pem"), "utf8"));
  const inside = `ip link set lo up && ip address add ${PUBLIC_ADDRESS} dev lo &&
    mount --bind "$PUBLIC_WEB/hosts" /etc/hosts &&
    { [ ! -e ${AUTHORITIES} ] || mount --bind "$SSL_CERT_FILE" ${AUTHORITIES}; } && exec "$@"`;
  const again = [process.execPath, ...process.execArgv, ...process.argv.slice(1)];
  const unshare = findProgram("unshare") ?? "unshare";
  process.execve?.(unshare, ["unshare", "-r", "-n", "-m", "sh", "-c", inside, "sh", ...again], {
    ...process.env,
    PUBLIC_WEB: folder,
    PATH: `${file("bin")}${delimiter}${process.env.PATH}`,
    NODE_EXTRA_CA_CERTS: file("ca.pem"),
    SSL_CERT_FILE: file("authorities.pem"),
  });
  throw new Error("this test needs a system that can give it a network of its own");
}
