import { execFile } from "node:child_process";
import { promisify } from "node:util";
import { userLanguage } from "./identity.ts";

/** By the settings that decide. */
const known = new Map<string, Promise<boolean>>();

/**
 * What programs need in their environment to know every letter, in texts and in the names of files. By
 * themselves they only know those of the system's character set: in a plain "C" locale, and in one that
 * isn't installed, those of English.
 */
export async function utf8Env(): Promise<{ LC_ALL?: string; LANGUAGE?: string }> {
  if (process.platform !== "linux") return {};
  const { LC_ALL, LC_CTYPE, LANG } = process.env;
  const key = [LC_ALL, LC_CTYPE, LANG].join();
  const knowsAll = known.get(key) ?? knowsEveryLetter();
  known.set(key, knowsAll);
  if (await knowsAll) return {};
  const { language, region } = userLanguage();
  // The first alone would hide the user's language.
  return { LC_ALL: "C.UTF-8", LANGUAGE: `${language}_${region}` };
}

function knowsEveryLetter(): Promise<boolean> {
  return promisify(execFile)("locale", ["charmap"]).then(
    ({ stdout, stderr }) => stdout.trim() === "UTF-8" && stderr === "",
    () => false,
  );
}
