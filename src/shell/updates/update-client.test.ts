/*
 * Takes a copy of the program from 1.0.0 to 1.1.0, with the fixture told to act once for Linux and
 * once for Windows. `makeFeed` packs and signs the new version; the test lays out the old one, the
 * links to it and the remains of an interrupted update. A child process then runs the fixture from
 * the old copy, and the test checks where the link leads and which names remain.
 */
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { createHash, generateKeyPairSync, sign } from "node:crypto";
import {
  cpSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { home } from "../../../tests/own-home.ts";
import { releaseSignedText } from "./update-client.ts";

const ROOT = join(import.meta.dirname, "../../..");
const { publicKey, privateKey } = generateKeyPairSync("ed25519");

function makeFeed(feed: string, version: string) {
  const next = join(home, "next");
  mkdirSync(next);
  mkdirSync(feed);
  writeFileSync(join(next, "start"), "#!/bin/sh\n", { mode: 0o755 });
  execFileSync("tar", ["-czf", join(feed, "next.tar.gz"), "-C", next, "."]);
  const bytes = readFileSync(join(feed, "next.tar.gz"));
  const sha256 = createHash("sha256").update(bytes).digest("hex");
  const release = { version, archive: "next.tar.gz", size: bytes.length, sha256 };
  // Ed25519 does its own hashing, so no digest is named here.
  const signature = sign(null, Buffer.from(releaseSignedText(release)), privateKey);
  const announced = { ...release, signature: signature.toString("base64") };
  writeFileSync(join(feed, "latest.json"), JSON.stringify(announced));
  writeFileSync(join(feed, "key.pem"), publicKey.export({ format: "pem", type: "spki" }));
  return { bytes, sha256 };
}

test("an update goes on where it broke off, is found though links lead there, and starts only when asked for", () => {
  const versions = join(home, "disk/of/programs");
  const old = join(versions, "tavren-1.0.0");
  mkdirSync(old, { recursive: true });
  cpSync(join(ROOT, "src"), join(old, "src"), { recursive: true });
  symlinkSync(join(ROOT, "node_modules"), join(old, "node_modules"));
  const about = JSON.parse(readFileSync(join(ROOT, "package.json"), "utf8"));
  writeFileSync(join(old, "package.json"), JSON.stringify({ ...about, version: "1.0.0" }));
  symlinkSync("tavren-1.0.0", join(versions, "current"));
  // This shortcut lies less deep than the folder it leads to. A relative target worked out from
  // here would lead nowhere once the system follows it from `disk/of/programs`.
  symlinkSync(versions, join(home, "programs"));
  mkdirSync(join(versions, ".update/left/by/another"), { recursive: true });
  const feed = join(home, "feed");
  const { bytes, sha256 } = makeFeed(feed, "1.1.0");
  // What is here already can't be had again.
  writeFileSync(join(versions, `.update-${sha256}.tar.gz`), bytes.subarray(0, 50));
  // The first 50 bytes served are zeros, so the signed digest is met just when the download goes
  // on from byte 50 of the part on disk.
  writeFileSync(join(feed, "next.tar.gz"), Buffer.concat([Buffer.alloc(50), bytes.subarray(50)]));

  const link = join(home, "programs/current");
  const script = join(old, "src/shell/updates/fixtures/renewed-studio.ts");
  for (const system of ["linux", "win32"]) {
    const args = [script, link, feed, system];
    execFileSync(process.execPath, args, { stdio: ["ignore", "ignore", "inherit"] });
    assert.equal(realpathSync(link), join(realpathSync(versions), "tavren-1.1.0"));
    assert.deepEqual(readdirSync(versions).sort(), ["current", "tavren-1.0.0", "tavren-1.1.0"]);
    // Back to the old version for the next round. That round finds `tavren-1.1.0` in place, so it
    // skips the download and tries the turning of the link.
    rmSync(link);
    symlinkSync("tavren-1.0.0", link);
  }
});
