import { explainDiskFault } from "../platform/files/disk-faults.ts";
import { faultMessage } from "./log.ts";
import { shellLanguage } from "./settings.ts";
import type { ShellMessageKey } from "./shell-messages/en.ts";
import { SHELL_MESSAGES, shellText } from "./shell-messages.ts";

/** Faults that creators can end themselves, by the text that says how. */
const MENDABLE = [
  "startup.diskFull",
  "startup.readOnly",
  "startup.noAccess",
  "startup.private",
  "disk.inUse",
  "disk.silent",
  "disk.failing",
  "disk.away",
  "disk.noLargeFiles",
  "file.changed",
  "file.wentAway",
  "file.gone",
  "file.unreadable",
  "group.nameTaken",
  "file.nameTaken",
  "work.failed",
  "page.faulty",
  "skill.none",
  "export.noSound",
  "dialog.missing",
  "net.silent",
  "account.signIn",
  "account.changed",
  "credits.unsure",
  "agent.missing",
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

/**
 * The same fault as pages get it. In English they know it by its words. In other languages they are told what can
 * be done about it.
 */
export function inCreatorsLanguage(error: unknown): unknown {
  if (!(error instanceof Error) || shellLanguage() === "en") return error;
  const message = faultForCreator(faultMessage(explainDiskFault(error)));
  return message === error.message ? error : new Error(message, { cause: error });
}

/** What is said in English of faults where nobody thinks of creators, the first that fits. */
const SAID: [said: RegExp, key: Mendable][] = [
  [/may have been made and charged/, "credits.unsure"],
  [/bytes and the disk has \d+ free|no space left/i, "startup.diskFull"],
  [/File too large$/, "disk.noLargeFiles"],
  [/Read-only file system$/, "startup.readOnly"],
  [/(Input\/output error|EIO: i\/o error, \w+)$/, "disk.failing"],
  [/^upstream 401:/, "account.signIn"],
  [/^(upstream unreachable: )?fetch failed|^upstream (429|5\d\d):|due to timeout$/, "net.silent"],
  [/could not be downloaded \((offline|unavailable|damaged)\)/, "net.silent"],
  [/\bcode stage (page|frame)/, "page.faulty"],
  [/cut off, so/, "file.unreadable"],
  [/(video|picture|sound) could not be read|could not read the (video|sound)/, "file.unreadable"],
  [/^ENOENT|is no longer there|^no such project|project was removed/, "file.gone"],
  [/no sound to export/, "export.noSound"],
  [/process (ended|keeps ending|did not start)|timed out$|inspection expired/, "work.failed"],
  [/encoding stopped|export windows? /, "work.failed"],
];

/** By how these begin, pages know what to say themselves. */
const KNOWN_TO_PAGES = /^([a-z]+_[a-z_]+|ff(mpeg|probe) -?\w+):/;

export function faultForCreator(message: string): string {
  const language = shellLanguage();
  if (language === "en") return message;
  const told = MENDABLE.find((key) => message.includes(asThrown(key)));
  if (told) return message.replace(asThrown(told), shellText(language, told));
  if (KNOWN_TO_PAGES.test(message)) return message;
  const key = SAID.find(([said]) => said.test(message))?.[1];
  // Windows that draw for another one hand on what they were told.
  if (!key || message.includes(shellText(language, key))) return message;
  return explained(key, message).replace(asThrown(key), shellText(language, key));
}

/** Errors begin small and have no final stop. */
function asThrown(key: Mendable): string {
  const text = SHELL_MESSAGES.en[key];
  return text.charAt(0).toLowerCase() + text.slice(1).replace(/\.$/, "");
}
