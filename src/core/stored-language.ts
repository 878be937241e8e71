import { readFileSync } from "node:fs";
import { join } from "node:path";
import { folder, setChosenLanguage, systemLocale, userLanguage } from "../platform/identity.ts";
import { isLocale, shellLocale } from "./locales.ts";

/**
 * Has the browser start in the language that the creator has chosen, before the settings can be read as
 * usual: what checks them takes long to load.
 */
export function startInStoredLanguage() {
  const chosen = storedLanguage();
  if (chosen && chosen !== shellLocale(systemLocale())) setChosenLanguage(() => chosen);
  if (!process.env.FC_LANG) writeUsersLetters();
}

/**
 * Fonts go by the variable: the same Chinese letter looks otherwise in Japan, in the editor and in films alike.
 * Programs that start from now on have it.
 */
export function writeUsersLetters() {
  const { language, region } = userLanguage();
  // Who speaks English and writes Chinese has told the system of it by another variable.
  if (language !== "en") process.env.FC_LANG = `${language}_${region}`;
}

function storedLanguage() {
  try {
    const file = join(folder("userData"), "settings.json");
    const { language } = JSON.parse(readFileSync(file, "utf8"));
    return isLocale(language) ? language : undefined;
  } catch {
    return; // none was chosen yet
  }
}
