import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { EventEmitter, once } from "node:events";
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { after, test } from "node:test";
import { folder } from "../platform/identity.ts";
import { catchFaults, looksLikeBug, plainAddress } from "./log.ts";

const home = mkdtempSync(join(tmpdir(), "core-log-"));
process.env.HOME = process.env.XDG_CONFIG_HOME = process.env.APPDATA = home;
after(() => rmSync(home, { recursive: true }));

const logFile = join(folder("logs"), "main.log");

test("faults and a console that went away end neither the process nor its log", async () => {
  const child = spawn(
    process.execPath,
    ["--input-type=module", "--eval", PROGRAM, new URL("./log.ts", import.meta.url).href],
    { stdio: ["pipe", "pipe", "pipe"] },
  );
  const complaints = text(child.stderr);
  await once(child.stdout, "data");
  child.stdout.destroy();
  await once(child.stdout, "close");
  child.stdin.end();
  const [code] = await once(child, "exit");

  assert.equal(code, 0);
  const written = readFileSync(logFile, "utf8");
  assert.match(written, /error uncaught exception: thrown text\n/);
  assert.match(written, /error unhandled rejection: Error: nobody waits\n {4}at /);
  assert.match(written, /error after the console\n/);
  assert.match(await complaints, /thrown text/);
  assert.doesNotMatch(await complaints, /after the console/);
});

const PROGRAM = `
  import { once } from "node:events";
  const { log, setUpLogging } = await import(process.argv[1]);
  setUpLogging();
  setImmediate(() => { throw "thrown text"; });
  Promise.reject(new Error("nobody waits"));
  await new Promise((caught) => setImmediate(caught));
  log.info("ready");
  await once(process.stdin.resume(), "end");
  log.info("into the closed pipe");
  await once(process.stdout, "error");
  log.error("after the console");
`;

const circle: Record<string, unknown> = {};
circle.self = circle;
const bareCircle = Object.assign(Object.create(null), circle);
const closedPipe = Object.assign(new Error("write EPIPE"), { code: "EPIPE" });

const faults: [unknown, string][] = [
  [{ code: 7 }, 'error unhandled rejection: {"code":7}'],
  [undefined, "error unhandled rejection: undefined"],
  [12n, "error unhandled rejection: 12"],
  [circle, "error unhandled rejection: [object Object]"],
  [bareCircle, "error unhandled rejection: [object Object]"],
  [closedPipe, "quiet, warn unhandled rejection: a pipe closed under a write (EPIPE)"],
];
for (const [fault, expected] of faults) {
  test(`a fault is written as "${expected}"`, () => {
    const source = new EventEmitter();
    const did: string[] = [];
    catchFaults(source, {
      warn: (line) => did.push(`warn ${line}`),
      error: (line) => did.push(`error ${line}`),
      quietConsole: () => did.push("quiet"),
    });
    source.emit("unhandledRejection", fault);
    assert.equal(did.join(", "), expected);
  });
}

test("a failed request is no mistake in the program", () => {
  const bugs = [new TypeError("run is not a function"), new RangeError("Invalid array length")];
  const failures = [new TypeError("Fetch failed"), new Error("the disk is full"), "a text", null];
  assert.deepEqual(bugs.map(looksLikeBug), [true, true]);
  assert.deepEqual(failures.map(looksLikeBug), [false, false, false, false]);
});

const token = "0123456789abcdef0123456789abcdef";
const addresses: [string, string][] = [
  ["https://ann:secret@site.example/a/b?code=1#token", "https://site.example/a/b"],
  [`tavren-work://${token}/index.html?x=1`, "tavren-work://<token>/index.html"],
  [`TAVREN-WORK://${token.toUpperCase()}`, "tavren-work://<token>"],
  [`blob:tavren-work://${token}/5f1c`, "blob:tavren-work://<token>/5f1c"],
  ["tavren-app://app/en/studio?project=p1", "tavren-app://app/en/studio"],
  ["/en/studio?code=1", "/en/studio"],
  ["http://ann:secret@site.example:port/a#token\nmore", "http://site.example:port/a"],
];
for (const [address, plain] of addresses) {
  test(`in the log, ${address} is ${plain}`, () => assert.equal(plainAddress(address), plain));
}
