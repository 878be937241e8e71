import { spawnSync } from "node:child_process";

/** By the settings that decide. */
const known = new Map<string, boolean>();

/**
 * What programs need in their environment to know every letter, in texts and in the names of files. By
 * themselves they only know those of the system's character set: in a plain "C" locale, and in one that
 * isn't installed, those of English.
 */
export function utf8Env(): { LC_ALL?: string } {
  if (process.platform !== "linux") return {};
  const { LC_ALL, LC_CTYPE, LANG } = process.env;
  const key = [LC_ALL, LC_CTYPE, LANG].join();
  let knowsAll = known.get(key);
  if (knowsAll === undefined) {
    const { stdout, stderr } = spawnSync("locale", ["charmap"], { encoding: "utf8" });
    knowsAll = stdout?.trim() === "UTF-8" && stderr === "";
    known.set(key, knowsAll);
  }
  return knowsAll ? {} : { LC_ALL: "C.UTF-8" };
}
