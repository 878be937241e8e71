/** The languages of the shell's own texts, which are also locale segments of page addresses. */
export const LOCALES = ["en", "zh", "zh-TW", "ja", "ko", "es"] as const;
export type Locale = (typeof LOCALES)[number];

export function isLocale(value: unknown): value is Locale {
  return (LOCALES as readonly unknown[]).includes(value);
}

/** The shell's language for a system language tag such as "zh_Hant_TW". */
export function shellLocale(tag: string): Locale {
  const parts = tag.trim().toLowerCase().replaceAll("_", "-").split("-").filter(Boolean);
  const [first] = parts;
  if (first === "zh") {
    if (parts.includes("hans")) return "zh";
    return parts.some((part) => ["hant", "tw", "hk", "mo"].includes(part)) ? "zh-TW" : "zh";
  }
  return first === "ja" || first === "ko" || first === "es" ? first : "en";
}
