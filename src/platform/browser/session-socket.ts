import { join } from "node:path";
import { folder } from "../identity.ts";

let last = 0;

/** Where the scheme server of one more session can listen. A longer path may be refused. */
export function nextSocket(name: string): string {
  return process.platform === "win32"
    ? `\\\\.\\pipe\\${name}-${process.pid}-${++last}`
    : join(folder("userData"), "sessions", `${++last}.sock`);
}
