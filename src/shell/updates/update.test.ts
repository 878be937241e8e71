/*
 * Takes a whole installed studio from 1.0.0 to 1.1.0 against an HTTPS server inside the test. The
 * old feed address serves nothing, so the studio has to read the signed bootstrap, switch to the
 * new feed, fetch the archive and restart itself. The server must listen before anything is
 * installed, because its port goes into the sources of both versions. What happened is read from
 * the studio's log, the desktop entry and the folder that the "current" link leads to.
 */
import assert from "node:assert/strict";
import { execFileSync, spawn } from "node:child_process";
import { createHash, generateKeyPairSync, sign } from "node:crypto";
import { once } from "node:events";
import { cpSync, existsSync, mkdirSync, readFileSync, symlinkSync, writeFileSync } from "node:fs";
import { createServer } from "node:https";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { test } from "node:test";
import { home } from "../../../tests/own-home.ts";
import { killProgramsFor, until } from "../../../tests/processes.ts";
import { bootstrapSignedText } from "./update-bootstrap.ts";
import { PLATFORM_FOLDER, releaseSignedText } from "./update-client.ts";

const ROOT = join(import.meta.dirname, "../../..");
const { publicKey, privateKey } = generateKeyPairSync("ed25519");
/**
 * An Ed25519 key in SPKI form is 44 bytes: a 12-byte header, then the 32-byte key. The last 32
 * bytes in base64 are the form in which the update sources list a key.
 */
const KEY = publicKey.export({ format: "der", type: "spki" }).subarray(-32).toString("base64");
const signed = (text: string) => sign(null, Buffer.from(text), privateKey).toString("base64");

/** The page of an installed studio, which wants to be renewed at once. */
const PAGE = `tavrenDesktop.uiReady();
tavrenDesktop.onUpdateState(({ status }) => {
  if (status === "downloaded") tavrenDesktop.installUpdate();
});
tavrenDesktop.checkForUpdates();`;

/** An installed studio of these sources, whose updates come from an address of the test. */
function install(folder: string, version: string, address: string) {
  mkdirSync(join(folder, "resources", "ui"), { recursive: true });
  for (const name of ["src", "dev", "start"]) {
    cpSync(join(ROOT, name), join(folder, name), { recursive: true });
  }
  // Linked, not copied; tar stores the link itself, and as its target is absolute it still leads
  // to the modules once unpacked elsewhere.
  symlinkSync(join(ROOT, "node_modules"), join(folder, "node_modules"));
  const about = JSON.parse(readFileSync(join(ROOT, "package.json"), "utf8"));
  writeFileSync(
    join(folder, "package.json"),
    JSON.stringify({ ...about, version, packaged: true }),
  );
  writeFileSync(
    join(folder, "src/shell/updates/update-sources.ts"),
    `export const DEFAULT_UPDATE_FEED_BASE = "${address}/old";
     export const UPDATE_BOOTSTRAP_URLS = ["${address}/bootstrap.json"];
     export const UPDATE_BOOTSTRAP_PUBLIC_KEYS = ["${KEY}"];`,
  );
  const page = '<!doctype html><title>Installed</title>Hello<script src="/main.js"></script>';
  writeFileSync(join(folder, "resources/ui/index.html"), page);
  // Only the page of 1.0.0 asks for the update; the script of 1.1.0 is empty, so the new version's
  // page doesn't begin another round.
  writeFileSync(join(folder, "resources/ui/main.js"), version === "1.0.0" ? PAGE : "");
}

test("an installed studio finds a feed that has moved, and the newer version runs after it", async (t) => {
  const certificate = join(home, "certificate.pem");
  const key = join(home, "key.pem");
  const forHost = ["-subj", "/CN=feed", "-addext", "subjectAltName=IP:127.0.0.2"];
  const curve = ["-newkey", "ec", "-pkeyopt", "ec_paramgen_curve:prime256v1", "-noenc"];
  const made = ["req", "-x509", ...curve, "-keyout", key, "-out", certificate, ...forHost];
  execFileSync("openssl", made, { stdio: "ignore" });
  const files = new Map<string, Buffer>();
  const server = createServer({ key: readFileSync(key), cert: readFileSync(certificate) });
  server.on("request", ({ url = "" }, response) => {
    const file = files.get(url);
    response.writeHead(file ? 200 : 404).end(file);
  });
  server.listen(0, "127.0.0.2");
  await once(server, "listening");
  t.after(() => server.close().closeAllConnections());
  const address = `https://127.0.0.2:${(server.address() as AddressInfo).port}`;

  const versions = join(home, "installed");
  const next = join(home, "next");
  install(join(versions, "tavren-1.0.0"), "1.0.0", address);
  install(next, "1.1.0", address);
  symlinkSync("tavren-1.0.0", join(versions, "current"));
  const archive = join(home, "next.tar.gz");
  execFileSync("tar", ["-czf", archive, "-C", next, "."]);
  const bytes = readFileSync(archive);
  const sha256 = createHash("sha256").update(bytes).digest("hex");
  const release = { version: "1.1.0", archive: "tavren-1.1.0.tar.gz", size: bytes.length, sha256 };
  const feed = `/new/${PLATFORM_FOLDER}`;
  files.set(`${feed}/${release.archive}`, bytes);
  const announced = { ...release, signature: signed(releaseSignedText(release)) };
  files.set(`${feed}/latest.json`, Buffer.from(JSON.stringify(announced)));
  const moved = { seq: 1, feedBaseUrl: `${address}/new` };
  const bootstrap = { ...moved, signature: signed(bootstrapSignedText(moved)) };
  files.set("/bootstrap.json", Buffer.from(JSON.stringify(bootstrap)));

  const log = join(home, "Tavren", "logs", "main.log");
  const says = (text: string) => existsSync(log) && readFileSync(log, "utf8").includes(text);
  const env = { ...process.env, NODE_EXTRA_CA_CERTS: certificate, TAVREN_CRASH_REPORTS: "0" };
  const studio = spawn(join(versions, "current", "start"), [], { env, stdio: "ignore" });
  // The new version is no child that the test holds, so what runs for this home is killed again
  // and again until none is left.
  t.after(async () => {
    await until(() => killProgramsFor(home) === 0);
  });
  // The old version has to end by itself with code 0. The new one writes to the same log later,
  // which is why its line is waited for below.
  const [code] = await once(studio, "exit");
  assert.equal(code, 0);
  assert.ok(says(`switched update feed to ${address}/new (seq 1)`));
  assert.ok(says("installing 1.1.0"));
  await until(() => says("Tavren Desktop 1.1.0"));
  assert.match(readFileSync(log, "utf8"), /Tavren Desktop 1\.1\.0 \(.*Chromium \d/);
  const asked = ["query", "default", "x-scheme-handler/tavren"];
  const handler = execFileSync("xdg-mime", asked, { encoding: "utf8" }).trim();
  const entry = readFileSync(join(home, "data", "applications", handler), "utf8");
  // The entry has to name the start file through "current"; a path with the version in it would
  // stop fitting with the next update.
  assert.ok(entry.includes(`Exec="${join(versions, "current", "start")}" %u`));
  assert.match(readFileSync(join(versions, "current", "package.json"), "utf8"), /"1\.1\.0"/);
});
