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
  "group.nameTaken",
  "file.nameTaken",
  "agent.ended",
] as const satisfies ShellMessageKey[];
type Mendable = (typeof MENDABLE)[number];

/** So begins what pages tell in words of their own, such as "upload_failed: …". */
const CODED = /^[a-z]+(_[a-z]+)+\b/;

/** What else creators can do something about, by the words of the log. */
const EXPLAINED: [said: RegExp, key: ShellMessageKey][] = [
  [/fetch failed|Could not resolve host|Connection error|error sending request/, "net.silent"],
  [
    /not signed in to Tavren|signed out of Tavren|sign-in of this app has expired/,
    "account.signIn",
  ],
  [/signed in to Tavren|Tavren sign-in was renewed/, "account.changed"],
  [/Authentication required/, "agent.signIn"],
  [/did not (start|open a session|answer) in time/, "agent.slow"],
  [/agent runtime (exited|closed)|did not stop when asked/, "agent.ended"],
];

/** The fault as agents and the log read it: in English. */
export function mendableFault(key: Mendable, cause?: unknown): Error {
  return new Error(asThrown(key), { cause });
}

/** The same fault as a page shows it: what can be done about it is told in the creator's language. */
export function inCreatorsLanguage(error: unknown): unknown {
  if (!(error instanceof Error)) return error;
  const message = faultForCreator(error.message);
  return message === error.message ? error : new Error(message, { cause: error });
}

export function faultForCreator(message: string): string {
  const language = shellLanguage();
  const tell = (key: ShellMessageKey) =>
    language === "en" ? asThrown(key) : shellText(language, key);
  const key = MENDABLE.find((key) => message.includes(asThrown(key)));
  if (key) return message.replace(asThrown(key), tell(key));
  if (CODED.test(message)) return message;
  const [, explained] = EXPLAINED.find(([said]) => said.test(message)) ?? [];
  return explained ? `${tell(explained)} (${message})` : message;
}

/** Errors begin small and have no final stop. */
function asThrown(key: ShellMessageKey): string {
  const text = SHELL_MESSAGES.en[key];
  return text.charAt(0).toLowerCase() + text.slice(1).replace(/\.$/, "");
}
