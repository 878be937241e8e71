import { EN_ENGINE } from "./messages/en.ts";
import { ES_ENGINE } from "./messages/es.ts";
import { JA_ENGINE } from "./messages/ja.ts";
import { KO_ENGINE } from "./messages/ko.ts";
import { ZH_ENGINE } from "./messages/zh.ts";
import { ZH_TW_ENGINE } from "./messages/zh-tw.ts";

/** The texts of each language by their keys. */
export const CATALOGS = new Map<string, Map<string, string>>([
  ["zh", new Map()],
  ["en", new Map()],
]);

/** The keys that were asked for and that the studio's language has no text for. */
export const missingKeys = new Set<string>();

export const studioLocale = () => "zh";

/** Adds texts to a language; a text that it already has under the same key is replaced. */
export function registerMessages(locale: string, entries: Readonly<Record<string, string>>) {
  const catalog = CATALOGS.get(locale) ?? new Map<string, string>();
  for (const [key, text] of Object.entries(entries)) catalog.set(key, text);
  CATALOGS.set(locale, catalog);
}

type Values = Readonly<Record<string, string | number | boolean | null | undefined>>;

/** A text in the studio's language, else in English, else the key itself, with `{name}` filled in. */
export function t(key: string, vars?: Values): string {
  let text = CATALOGS.get(studioLocale())?.get(key);
  if (text === undefined) {
    missingKeys.add(key);
    text = CATALOGS.get("en")?.get(key) ?? key;
  }
  if (!vars) return text;
  return text.replace(/\{(\w+)\}/g, (placeholder, name: string) =>
    Object.hasOwn(vars, name) ? String(vars[name] ?? placeholder) : placeholder,
  );
}

registerMessages("zh", ZH_ENGINE);
registerMessages("en", EN_ENGINE);
registerMessages("zh-TW", ZH_TW_ENGINE);
registerMessages("ja", JA_ENGINE);
registerMessages("ko", KO_ENGINE);
registerMessages("es", ES_ENGINE);
