import { tmpdir } from "node:os";

/**
 * A path as the system knows it. The shell that comes with Git for Windows, in which agents like to work there,
 * writes "/c/Users" and "/tmp" for folders that no other program finds by these names.
 */
export function fromShell(path: string, platform: string = process.platform): string {
  if (platform !== "win32") return path;
  return path
    .replace(/^\/tmp(?=\/|$)/, () => tmpdir())
    .replace(/^\/([a-z])(?:\/|$)/i, (_, drive: string) => `${drive.toUpperCase()}:/`);
}
