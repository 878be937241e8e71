import assert from "node:assert/strict";
import { mkdtempDisposable } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import test from "node:test";
import { DreaminaStandIn } from "../../../tests/dreamina/stand-in.ts";
import { programsFor, until } from "../../../tests/processes.ts";
import { createDreaminaCli } from "./program.ts";
import { parseDreaminaOutput } from "./program-answer.ts";

const failed = (code: number, message: string) => ({ code, message });
/**
 * Only the fields named in a row are compared. In "its answer last" the whole text is no JSON, so
 * the lines that open with a brace are tried from the last one up: the cut-off line fails to parse
 * and n 2 is found before n 1.
 */
const outputs: [what: string, exit: number, out: string, err: string, expected: object][] = [
  ["nothing", 0, "", "", { exitCode: 1, error: failed(0, "no answer") }],
  [
    "a failure that exits well",
    0,
    '{"ok":false,"error":{"code":"40011"}}',
    "",
    { exitCode: 1, error: failed(40011, "") },
  ],
  [
    "its answer last",
    0,
    'a\n{"data":{"n":1}}\n {"data":{"n":2}}\r\n{"half',
    "",
    { data: { n: 2 } },
  ],
  ["a list", 0, '[\n{"data":{}}\n]', "", { exitCode: 1, error: failed(0, "no answer") }],
  [
    "its complaint apart",
    3,
    '{"data":{}}',
    'x\n{"error":{"code":"x","message":"no","reason":"r"}}',
    { exitCode: 3, error: { ...failed(0, "no"), reason: "r" } },
  ],
  ["data without success", 3, '{"data":{}}', "", { exitCode: 3, error: failed(3, "exit 3") }],
];
for (const [what, exit, out, err, expected] of outputs) {
  test(`the account's program prints ${what}`, () => {
    assert.partialDeepStrictEqual(parseDreaminaOutput(exit, out, err), expected);
  });
}

test("a run of the account's program ends, whatever the program does", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-dreamina-"));
  const service = new DreaminaStandIn(temp.path);
  const binary = join(temp.path, "dreamina-canvas");
  const log: string[] = [];
  const run = createDreaminaCli({
    root: temp.path,
    binary: () => binary,
    env: { ...process.env, TAVREN_SECRET: "x", NODE_OPTIONS: "--no-warnings" },
    log: (line) => log.push(line),
  });
  await assert.rejects(run("cn", ["auth", "status"]), /ENOENT/);
  service.install(binary);
  const asked = await run("cn", ["auth", "status"]);
  assert.deepEqual(asked.ok && asked.data, { loggedIn: false });
  assert.equal((await run("cn", ["auth", "account"])).exitCode, 11);
  assert.equal((await run("cn", ["auth", "account", "--sekret"])).exitCode, 2);

  service.oddly({ "auth status": { hangs: true } });
  const tooLong = /^Error: dreamina-canvas auth status took longer than 300 ms$/;
  await assert.rejects(run("cn", ["auth", "status"], { timeoutMs: 300 }), tooLong);
  const stop = new AbortController();
  const stopped = assert.rejects(run("cn", ["auth", "status"], { signal: stop.signal }), /enough/);
  stop.abort(new Error("enough"));
  await stopped;
  // This signal was aborted before the call, so no process is started and no log line is written.
  await assert.rejects(run("cn", ["auth", "login"], { signal: stop.signal }), /enough/);
  await until(() => programsFor(temp.path).length === 0);
  // The first line is dropped because it holds the system's own words for the failed start.
  // "--sekret" is missing from the third because words that begin with a dash are not logged.
  assert.deepEqual(log.slice(1), [
    "auth status: exit 0",
    "auth account: exit 11, error 11",
    "auth account: exit 2, error 2",
    "auth status: stopped",
    "auth status: stopped",
  ]);
});
