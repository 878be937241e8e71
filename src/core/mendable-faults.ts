import { shellLanguage } from "./settings.ts";
import type { ShellMessageKey } from "./shell-messages/en.ts";
import { SHELL_MESSAGES, shellText } from "./shell-messages.ts";

/** Faults that creators can end themselves, by the text that says how. */
const MENDABLE = [
  "startup.diskFull",
  "startup.readOnly",
  "startup.noAccess",
  "disk.silent",
  "disk.failing",
  "disk.away",
  "disk.noLargeFiles",
  "file.changed",
  "file.wentAway",
] as const satisfies ShellMessageKey[];
type Mendable = (typeof MENDABLE)[number];

/** The fault as agents and the log read it: in English. */
export function mendableFault(key: Mendable, cause?: unknown): Error {
  return new Error(asThrown(key), { cause });
}

/** The same fault as a page shows it: what can be done about it is told in the creator's language. */
export function inCreatorsLanguage(error: unknown): unknown {
  const language = shellLanguage();
  if (!(error instanceof Error) || language === "en") return error;
  const key = MENDABLE.find((key) => error.message.includes(asThrown(key)));
  if (!key) return error;
  const message = error.message.replace(asThrown(key), shellText(language, key));
  return new Error(message, { cause: error });
}

/** Errors begin small and have no final stop. */
function asThrown(key: Mendable): string {
  const text = SHELL_MESSAGES.en[key];
  return text.charAt(0).toLowerCase() + text.slice(1).replace(/\.$/, "");
}
