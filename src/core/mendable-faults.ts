import { shellLanguage } from "./settings.ts";
import type { ShellMessageKey } from "./shell-messages/en.ts";
import { SHELL_MESSAGES, shellText } from "./shell-messages.ts";

/** Faults that creators can end themselves, by the text that says how. */
const MENDABLE = [
  "startup.diskFull",
  "startup.readOnly",
  "startup.noAccess",
  "disk.inUse",
  "disk.silent",
  "disk.failing",
  "disk.away",
  "disk.noLargeFiles",
  "disk.folderGone",
  "file.changed",
  "file.wentAway",
  "group.nameTaken",
  "file.nameTaken",
  "net.silent",
  "account.signIn",
  "account.changed",
  "agent.signIn",
  "agent.signInLate",
  "agent.slow",
  "agent.ended",
  "agent.stopped",
] as const satisfies ShellMessageKey[];
export type Mendable = (typeof MENDABLE)[number];

/** The fault as agents and the log read it: in English. */
export function mendableFault(key: Mendable, cause?: unknown): Error {
  return new Error(asThrown(key), { cause });
}

/** Words that only say what went wrong, behind what can be done about it. */
export function explained(key: Mendable, said: string): string {
  return `${asThrown(key)} (${said})`;
}

/** The same fault as a page shows it: what can be done about it is told in the creator's language. */
export function inCreatorsLanguage(error: unknown): unknown {
  if (!(error instanceof Error)) return error;
  const message = faultForCreator(error.message);
  return message === error.message ? error : new Error(message, { cause: error });
}

/** What Node.js says of sites that it can't reach, and what is said of models that don't come. */
const SAID: [said: RegExp, key: Mendable][] = [
  [/^fetch failed|could not be downloaded \(offline\)/, "net.silent"],
  [/bytes and the disk has \d+ free/, "startup.diskFull"],
];

export function faultForCreator(message: string): string {
  const [, said] = SAID.find(([said]) => said.test(message)) ?? [];
  const told = said ? explained(said, message) : message;
  const language = shellLanguage();
  const key = MENDABLE.find((key) => told.includes(asThrown(key)));
  if (!key || language === "en") return told;
  return told.replace(asThrown(key), shellText(language, key));
}

/** Errors begin small and have no final stop. */
function asThrown(key: Mendable): string {
  const text = SHELL_MESSAGES.en[key];
  return text.charAt(0).toLowerCase() + text.slice(1).replace(/\.$/, "");
}
