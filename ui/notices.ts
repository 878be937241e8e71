/*
 * Lists the works of others that the app is made with, in chapters that fold open, and then each
 * licence's text. Every press of the button asks anew and replaces the whole list.
 */
import type { Notice } from "../src/core/answers/notices.ts";
import { corner, onSubmit } from "./corner.ts";

const section = corner("Made with", "<form><button>Show</button></form><div></div>", "studio");
const list = section.querySelector("div") as HTMLElement;

onSubmit(section, async () => {
  const { models, libraries, fonts, licences } = await window.tavrenDesktop.thirdPartyNotices();
  list.replaceChildren(
    chapter("Models", models.map(lineOf)),
    chapter("Libraries", libraries.map(lineOf)),
    chapter("Fonts", fonts.map(lineOf)),
    ...licences.map(({ licence, text }) => chapter(licence, [text])),
  );
  return `${models.length + libraries.length + fonts.length} works of others.`;
});

/**
 * Authors or a notice that are missing leave no blank line behind.
 */
const lineOf = ({ name, authors, licence, notice }: Notice) =>
  [`${name}, ${licence}`, authors, notice].filter(Boolean).join("\n");

function chapter(title: string, texts: string[]): HTMLElement {
  const details = document.createElement("details");
  details.append(Object.assign(document.createElement("summary"), { textContent: title }));
  for (const text of texts) {
    // The text is set as text and not as markup, and the pre element keeps its line breaks.
    details.append(Object.assign(document.createElement("pre"), { textContent: text }));
  }
  return details;
}
