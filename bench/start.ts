import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdir, writeFile } from "node:fs/promises";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { ensureDisplay } from "../src/platform/display.ts";
import { home } from "../tests/own-home.ts";

const START = fileURLToPath(new URL("../start", import.meta.url));
const AS_ROOT = process.getuid?.() === 0 ? ["--no-sandbox", "--test-type"] : [];
/** Without a network of its own it would spend its first seconds on calls home. */
const BARE = [...AS_ROOT, "--no-first-run", "--disable-background-networking"];
const ROUNDS = 5;

/** From the command to the first painted page, against the bare browser with a blank app window. */
export default async function start(): Promise<string[]> {
  await ensureDisplay();
  const server = createServer((request, response) => {
    response.setHeader("access-control-allow-origin", "*");
    response.setHeader("content-type", "text/html");
    if (request.url === "/painted") server.emit("painted");
    response.end(page);
  });
  await once(server.listen(0, "127.0.0.1"), "listening");
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  // The second frame is asked for when the first has been painted.
  const page = `<body>hello<script>requestAnimationFrame(() =>
    requestAnimationFrame(() => fetch("${address}/painted", { mode: "no-cors" })))</script>`;
  const ui = join(home, "ui");
  const temp = join(home, "temp"); // a browser that is ended from outside leaves something there
  for (const folder of [ui, temp]) await mkdir(folder);
  await writeFile(join(ui, "index.html"), page);

  async function timed(program: string, args: string[]) {
    const startedAt = performance.now();
    const child = spawn(program, args, {
      stdio: "ignore",
      env: { ...process.env, TAVREN_UI_DIR: ui, TMPDIR: temp },
    });
    await once(server, "painted");
    const tookMs = performance.now() - startedAt;
    child.kill();
    await once(child, "exit");
    return tookMs;
  }

  const studioMs: number[] = [];
  const browserMs: number[] = [];
  const profile = `--user-data-dir=${join(home, "bare")}`;
  for (let round = 0; round <= ROUNDS; round++) {
    studioMs.push(await timed(START, []));
    browserMs.push(await timed("chromium", [profile, ...BARE, `--app=${address}/`]));
  }
  server.close();
  const median = (times: number[]) => times.slice(1).sort((a, b) => a - b)[ROUNDS >> 1] ?? 0;
  const [studio, browser] = [median(studioMs), median(browserMs)];
  return [
    `the studio's first paint: ${studio.toFixed(0)} ms`,
    `the bare browser's: ${browser.toFixed(0)} ms`,
    `ratio: ${(studio / browser).toFixed(2)} (at most 2)`,
  ];
}
