/**
 * Runs test files side by side, each in a process of its own. `node --test` would take them by the alphabet:
 * those with a whole studio come last then, all at once, and want more cores than there are.
 */
import { availableParallelism } from "node:os";
import { run } from "node:test";
import { spec } from "node:test/reporters";

const files = process.argv.slice(2);
const studios = files.filter((file) => file.startsWith("ui/"));
const others = files.filter((file) => !file.startsWith("ui/"));
const between = Math.floor(others.length / (studios.length + 1));
const spread = studios.flatMap((file) => [file, ...others.splice(0, between)]);

// A file that ends at once would lose the end of its report when this process is too busy to read it.
const wholeReport = "data:text/javascript,process.stdout._handle?.setBlocking?.(true)";

const stop = new AbortController();
process.once("SIGINT", () => stop.abort());
run({
  files: [...spread, ...others],
  // Three quarters of the cores: a studio keeps two busy, and with more each test only takes longer.
  concurrency: Math.ceil(availableParallelism() * 0.75),
  // A test that hangs ends with its name, and its file with it, whatever it has left open. So a file has to
  // name all its tests before the first one ends. On a busy machine some take minutes.
  timeout: 300_000,
  execArgv: ["--test-force-exit", "--import", wholeReport],
  signal: stop.signal,
})
  .on("test:summary", ({ success }) => {
    if (!success) process.exitCode = 1;
  })
  .compose(new spec())
  .pipe(process.stdout);
