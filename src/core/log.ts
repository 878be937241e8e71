import { type Logger, logger, setLogLevels } from "../platform/log.ts";
import { WORK_SCHEME } from "./schemes.ts";

const BROKEN_PIPE = new Set(["EPIPE", "ERR_STREAM_DESTROYED", "ERR_STREAM_WRITE_AFTER_END"]);
const NETWORK_TYPE_ERROR = /fetch failed|terminated|network|socket/i;
const WORK_TOKEN = new RegExp(`(${WORK_SCHEME}://)[^/]*`, "gi");

/** The root logger: lines of start-up itself. Every module has its own from `scoped`. */
export const log: Logger = logger();

export function scoped(name: string): Logger {
  return logger(name);
}

/** The first thing the application does: from here on there is a log file, and no fault ends it. */
export function setUpLogging() {
  const inProduction = process.env.NODE_ENV === "production";
  setLogLevels({ file: "info", console: inProduction ? "warn" : "debug" });
  catchFaults(process, { ...log, quietConsole: () => setLogLevels({ console: "off" }) });
}

type FaultSource = {
  on(event: string, listener: (fault: unknown) => void): unknown;
  stdout?: { on(event: "error", listener: () => void): unknown };
  stderr?: { on(event: "error", listener: () => void): unknown };
};
type FaultSink = Pick<Logger, "warn" | "error"> & { quietConsole(): void };

/** Writes down what nobody caught, and lets the process go on. */
export function catchFaults(source: FaultSource, sink: FaultSink) {
  source.stdout?.on("error", sink.quietConsole);
  source.stderr?.on("error", sink.quietConsole);

  const note = (kind: string) => (fault: unknown) => {
    if (isBrokenPipe(fault)) {
      sink.quietConsole();
      sink.warn(`${kind}: a pipe closed under a write (${fault.code})`);
    } else {
      sink.error(`${kind}: ${faultText(fault)}`);
    }
  };
  source.on("uncaughtException", note("uncaught exception"));
  source.on("unhandledRejection", note("unhandled rejection"));
}

/** Everything there is to say about a thrown value: an error's stack, where it has one. */
export function faultText(fault: unknown): string {
  if (fault instanceof Error) return fault.stack || `${fault.name}: ${fault.message}`;
  if (typeof fault === "string") return fault;
  try {
    const json = JSON.stringify(fault);
    if (json !== undefined) return json;
  } catch {}
  try {
    return String(fault);
  } catch {
    return Object.prototype.toString.call(fault); // an object without a text form
  }
}

/** A thrown value in a few words: an error's message. */
export function faultMessage(fault: unknown): string {
  return fault instanceof Error ? fault.message : faultText(fault);
}

export function isBrokenPipe(fault: unknown): fault is { code: string } {
  const code = (fault as { code?: unknown } | null | undefined)?.code;
  return typeof code === "string" && BROKEN_PIPE.has(code);
}

/** Whether a fault is a mistake in the program and not an ordinary failure. */
export function looksLikeBug(fault: unknown): boolean {
  if (fault instanceof TypeError) return !NETWORK_TYPE_ERROR.test(fault.message);
  return [ReferenceError, RangeError, SyntaxError].some((kind) => fault instanceof kind);
}

/** An address as a log line may hold it: without what could let a reader in. */
export function plainAddress(address: string): string {
  const url = URL.parse(address);
  if (url) {
    url.username = url.password = url.search = url.hash = "";
  }
  const plain = url?.href ?? address.replace(/[?#].*/s, "").replace(/\/\/[^/]*@/, "//");
  return plain.replace(WORK_TOKEN, "$1<token>");
}
