/*
 * Gathers the main process's texts by language and looks one up by locale and key.
 */
import type { Locale } from "./locales.ts";
import {
  SHELL_MESSAGES_EN,
  type ShellMessageKey,
  type ShellMessages,
} from "./shell-messages/en.ts";
import { SHELL_MESSAGES_ES } from "./shell-messages/es.ts";
import { SHELL_MESSAGES_JA } from "./shell-messages/ja.ts";
import { SHELL_MESSAGES_KO } from "./shell-messages/ko.ts";
import { SHELL_MESSAGES_ZH } from "./shell-messages/zh.ts";
import { SHELL_MESSAGES_ZH_TW } from "./shell-messages/zh-tw.ts";

/**
 * The type demands an entry for each locale. The tests also compare keys in sequence, so a
 * translation keeps the English order.
 */
export const SHELL_MESSAGES: Readonly<Record<Locale, ShellMessages>> = {
  en: SHELL_MESSAGES_EN,
  zh: SHELL_MESSAGES_ZH,
  "zh-TW": SHELL_MESSAGES_ZH_TW,
  ja: SHELL_MESSAGES_JA,
  ko: SHELL_MESSAGES_KO,
  es: SHELL_MESSAGES_ES,
};

/** A text that the main process shows itself: menus, dialogs and the pages it makes. */
export function shellText(locale: Locale, key: ShellMessageKey): string {
  // Parts in braces come back unfilled.
  return SHELL_MESSAGES[locale][key];
}
