/*
 * Adds four small corners to the page: facts about the studio, a line for its log, the choice of
 * its language and a web address to open outside. They share the desktop bridge but no state, and
 * each form hands its value to the bridge and returns the sentence to show.
 */
import { LOCALES, type Locale } from "../src/core/locales.ts";
import { corner, onSubmit } from "./corner.ts";

const studio = window.tavrenDesktop;

const facts = corner("This computer", "<dl></dl>", "studio").querySelector("dl") as HTMLElement;
for (const [name, value] of [
  ["Version", studio.appVersion],
  ["System", `${studio.platform}, ${studio.arch}`],
  ["Site", studio.siteOrigin],
  ["Page", location.origin],
] as const) {
  facts.append(Object.assign(document.createElement("dt"), { textContent: name }));
  facts.append(Object.assign(document.createElement("dd"), { textContent: value }));
}

const log = corner(
  "Log",
  `<form><input name="line" aria-label="A line for the log" value="Hello from the page" required>
   <button>Write</button></form>`,
  "studio",
);
onSubmit(log, (line) => {
  studio.log("ui", line);
  return "Written to the log.";
});

/**
 * Names are in English whatever language is chosen, so "ja" reads "Japanese".
 */
const languages = new Intl.DisplayNames(["en"], { type: "language" });
const language = corner(
  "Language",
  `<form><select name="language" aria-label="Language">${LOCALES.map(
    (locale) => `<option value="${locale}">${languages.of(locale)}</option>`,
  ).join("")}</select><button>Use</button></form>`,
  "studio",
);
/**
 * The path begins with a slash, so the first piece is empty and the second is the language:
 * "/ja/x" gives "ja".
 */
const [, spoken = ""] = location.pathname.split("/");
(language.querySelector("select") as HTMLSelectElement).value = spoken;
onSubmit(language, async (locale) => {
  await studio.setLanguage(locale as Locale);
  // Swaps the first piece of the path, "/en/x" to "/ja/x", without loading the page or adding a
  // step to the history.
  history.replaceState(null, "", location.pathname.replace(/^\/[^/]*/, `/${locale}`));
  return `The studio now speaks ${languages.of(locale)}.`;
});

const link = corner(
  "Outside",
  `<form><input name="link" aria-label="Web address" value="https://tavren.example/" required>
   <button>Open</button></form>`,
  "studio",
);
onSubmit(link, async (url) => {
  await studio.openExternal(url);
  return "Opened in your browser.";
});
