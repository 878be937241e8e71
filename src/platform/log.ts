import { appendFileSync, mkdirSync, renameSync, statSync } from "node:fs";
import { join } from "node:path";
import { folder } from "./identity.ts";

const MAX_FILE_BYTES = 5 * 1024 * 1024;
const LEVELS = ["debug", "info", "warn", "error", "off"] as const;

export type LogLevel = (typeof LEVELS)[number];
export type Logger = Record<Exclude<LogLevel, "off">, (text: string) => void>;

/** The lowest level that is written. The file is off until the application asks for it. */
const lowest: { console: LogLevel; file: LogLevel } = { console: "debug", file: "off" };

export function setLogLevels(levels: Partial<typeof lowest>) {
  Object.assign(lowest, levels);
}

/** Writes lines of the running program about itself, under the name of a part of it. */
export function logger(scope?: string): Logger {
  const at = (level: keyof Logger) => (text: string) => {
    const name = scope ? ` (${scope})` : "";
    // Only an entry's first line starts at the margin, whatever text it is given.
    const indented = text.replaceAll(/\r?\n(?=\S)/g, "\n    ");
    write(level, `${new Date().toISOString()} ${level}${name} ${indented}`);
  };
  return { debug: at("debug"), info: at("info"), warn: at("warn"), error: at("error") };
}

function write(level: keyof Logger, entry: string) {
  const reaches = (place: keyof typeof lowest) =>
    LEVELS.indexOf(level) >= LEVELS.indexOf(lowest[place]);
  if (reaches("console")) {
    if (level === "warn" || level === "error") console.error(entry);
    else console.log(entry);
  }
  if (reaches("file")) append(`${entry}\n`);
}

/** At once, so that the last lines before a crash are there too. */
function append(text: string) {
  const file = join(folder("logs"), "main.log");
  try {
    mkdirSync(folder("logs"), { recursive: true });
    appendFileSync(file, text);
    if (statSync(file).size >= MAX_FILE_BYTES) {
      renameSync(file, join(folder("logs"), "main.old.log"));
    }
  } catch {
    // There is nowhere left to say that the log can't be written.
  }
}
