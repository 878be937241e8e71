import { shellLanguage } from "../core/settings.ts";
import type { ShellMessageKey } from "../core/shell-messages/en.ts";
import { shellText } from "../core/shell-messages.ts";

/** A text of the main process in the creator's language. */
export function ownText(key: ShellMessageKey): string {
  return shellText(shellLanguage(), key);
}
