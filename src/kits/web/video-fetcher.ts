import { spawn } from "node:child_process";
import { realpathSync } from "node:fs";
import { dirname } from "node:path";
import { fileURLToPath } from "node:url";
import { type YtDlpProgram, ytDlpProgram } from "./yt-dlp-program.ts";

/** Where the latest release is offered: set as the studio writes this out as a script. */
declare const YTDLP_RELEASES: string;

const CHECK_LIMIT_MS = 30_000;
const FETCH_FAILED = 69;
const STUCK_MS = 1000;

const say = (text: string) => process.stderr.write(`${text}\n`);

/** The agents' command "yt-dlp": fetches the program when it has to, and runs it. Gives its exit code. */
async function launch(program: YtDlpProgram, args: string[]): Promise<number> {
  if (!(await program.isThere())) {
    say("Getting the video download tool (once, about 50 MB)...");
    try {
      await program.fetchTool();
    } catch (error) {
      const again = "Check the connection and run the command again.";
      say(`The video download tool could not be fetched: ${reasonOf(error)}. ${again}`);
      return FETCH_FAILED;
    }
  } else if (await program.isDue()) {
    const updating = () => say("Updating the video download tool...");
    await program.update(updating, { checkLimitMs: CHECK_LIMIT_MS }).catch(() => {}); // the old one runs
  }
  return runTool(program.path, args);
}

function runTool(path: string, args: string[]): Promise<number> {
  const passOn = (signal: NodeJS.Signals) => void tool.kill(signal);
  // Listened for first: who is ended while the program starts would leave it behind.
  process.on("SIGINT", passOn).on("SIGTERM", passOn);
  const tool = spawn(path, args, { stdio: "inherit" });
  return new Promise((resolve) => {
    tool.on("error", (error) => {
      say(`The video download tool could not start: ${reasonOf(error)}.`);
      resolve(1);
    });
    tool.on("exit", (code) => resolve(code ?? 1));
  });
}

function reasonOf(error: unknown): string {
  const { name, message, cause } = error as Error;
  if (name === "TimeoutError" || name === "AbortError") return "it took too long";
  const said = cause instanceof Error ? cause.message : message;
  return (said || String(error)).replace(/[.\s]+$/, "");
}

const script = fileURLToPath(import.meta.url);
if (process.argv[1] && realpathSync(process.argv[1]) === realpathSync(script)) {
  const program = ytDlpProgram({ tools: dirname(script), releases: YTDLP_RELEASES, fetch });
  process.exitCode = await launch(program, process.argv.slice(2));
  setTimeout(() => process.exit(), STUCK_MS).unref(); // something may still hold it open
}
