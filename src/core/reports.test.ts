/*
 * Runs small programs in child processes, because crash reporting changes the environment and may
 * end the process. Each program imports the real reports module, and its reports land as files in
 * an outbox folder, which the tests then read. One test checks what is reported and what is
 * scrubbed, the other that an unpackaged build stays silent by default. Both share the outbox and
 * the program file, so runs must follow one another.
 */
import assert from "node:assert/strict";
import { fork } from "node:child_process";
import { once } from "node:events";
import { mkdir, readdir, readFile, writeFile } from "node:fs/promises";
import { hostname } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { home } from "../../tests/own-home.ts";

const outbox = join(home, "outbox", "reports");
const TOKEN = "0123456789abcdef0123456789abcdef";

/** Runs a program that gets the reports' functions as `reports`, and tells how it ended. */
async function run(program: string, env: NodeJS.ProcessEnv) {
  const file = join(home, "program.ts");
  const module = new URL("./reports.ts", import.meta.url).href;
  // Each run overwrites the same file, so wait for one to end before starting the next.
  await writeFile(file, `import * as reports from "${module}";\n${program}`);
  const own = { HOME: home, TAVREN_CRASH_REPORTS_OUTBOX: outbox };
  // Later spreads win, so a test's own variables override the inherited ones. With silent, the
  // child's output stays out of the test's output.
  const child = fork(file, { env: { ...process.env, ...own, ...env }, silent: true });
  // The code is null when a signal ended the child, which fails a comparison with 0 or 1.
  const [code] = await once(child, "exit");
  return code;
}

/** The reports in the outbox, in the order in which they were written. */
async function written() {
  // Names begin with the time in milliseconds, then process id and a counter, so sorting them as
  // text gives the order of writing.
  const names = (await readdir(outbox)).sort();
  const texts = await Promise.all(names.map((name) => readFile(join(outbox, name), "utf8")));
  // An envelope holds its header, an item header and the payload on separate lines, hence index 2.
  return texts
    .filter((text) => !text.includes('{"type":"client_report"}')) // it counts what was dropped
    .map((text) => ({ text, report: JSON.parse(text.split("\n")[2] ?? "") }));
}

const secrets = `${home}/Videos bearer abc tavren-work://${TOKEN}/a`;
const clean = "~/Videos Bearer <token> tavren-work://<token>/a";

test("reports of the main process and of a worker tell nothing of the user", async () => {
  const env = { SECRETS: secrets, QUERY: "/?code=secret" };
  // The server sets exit code 2 if a request brings tracing headers. The first problem is reported
  // while the client is still loading, and the loop then waits for TAVREN_REPORTS, so that the
  // fetch happens with the client running. The EPIPE fault must be dropped.
  const main = `
    import { createServer } from "node:http";
    const traces = ["sentry-trace", "baggage"];
    const server = createServer(({ headers }, answer) => {
      if (traces.some((name) => name in headers)) process.exitCode = 2;
      answer.end();
    });
    await new Promise((listening) => server.listen(0, "127.0.0.1", listening));

    reports.startCrashReports();
    reports.reportAs("account-1");
    reports.reportProblem("told before the client was there", { at: process.env.SECRETS });
    while (!process.env.TAVREN_REPORTS) await new Promise(setImmediate);
    await fetch("http://127.0.0.1:" + server.address().port + process.env.QUERY);
    server.close();
    reports.reportFault(Object.assign(new Error("broken"), { code: "EPIPE" }), "ipc");
    await reports.reportFatal(new TypeError(process.env.SECRETS), "startup");`;
  assert.equal(await run(main, { ...env, TAVREN_CRASH_REPORTS: "1" }), 0);
  // The interval keeps the worker alive, so it cannot simply run out of work before the rejection
  // ends it.
  const worker = `
    await reports.startWorkerReports();
    Promise.reject(new TypeError(process.env.SECRETS));
    setInterval(() => {}, 1000);`;
  // The main process would set TAVREN_REPORTS for its workers; this one is started directly and
  // gets it here.
  assert.equal(await run(worker, { ...env, TAVREN_REPORTS: "1" }), 1);

  const [problem, fatal, ended, ...more] = await written();
  // Three reports in all: a fourth would mean that the EPIPE fault got through.
  assert.equal(more.length, 0);
  assert.equal(problem?.report.extra.at, clean);
  assert.deepEqual(problem?.report.fingerprint, ["told before the client was there"]);
  assert.deepEqual(fatal?.report.user, { id: "account-1" });
  assert.deepEqual(fatal?.report.tags, { arch: process.arch, where: "startup" });
  for (const told of [fatal, ended]) {
    assert.equal(told?.report.level, "fatal");
    assert.equal(told?.report.exception.values.at(-1).value, clean);
  }
  for (const { text, report } of [problem, fatal, ended].filter((one) => one !== undefined)) {
    // Collects the strings that leaked, so a failure names them.
    const found = [home, TOKEN, "bearer abc", "code=secret"].filter((it) => text.includes(it));
    assert.deepEqual(found, []);
    assert.equal(report.server_name, undefined);
    // With its quotes, the host name matches only as a whole JSON string and not as part of
    // another word.
    assert.ok(!text.includes(`"${hostname()}"`));
  }
});

test("a development build reports nothing unasked, and its workers neither", async () => {
  // Creates the folder first, so that this test also works alone, and remembers what earlier runs
  // left there.
  const before = await mkdir(outbox, { recursive: true }).then(() => readdir(outbox));
  const program = `
    reports.startCrashReports();
    await reports.startWorkerReports();
    await reports.reportFatal(new Error("unheard"), "startup");
    process.exitCode = process.env.TAVREN_REPORTS || reports.reportsOn() ? 1 : 0;`;
  // Neither value is "1", which an unpackaged build needs to turn reports on.
  for (const wish of ["", "0"]) assert.equal(await run(program, { TAVREN_CRASH_REPORTS: wish }), 0);
  assert.deepEqual(await readdir(outbox), before);
});
