import type { Bridge } from "../src/bridge/main.ts";

declare global {
  interface Window {
    tavrenDesktop: Bridge;
  }
}

/** A part of the page for one thing that the studio can do. */
export function corner(title: string, html: string): HTMLElement {
  const section = document.createElement("section");
  section.innerHTML = `<h2></h2>${html}`;
  (section.querySelector("h2") as HTMLElement).textContent = title;
  document.querySelector("main")?.append(section);
  return section;
}

/** Runs what the creator sends off, by which button, and says under it how that went. */
export function onSubmit(section: HTMLElement, run: (text: string, button: string) => unknown) {
  const said = section.appendChild(document.createElement("output"));
  section.querySelector("form")?.addEventListener("submit", async (event) => {
    event.preventDefault();
    const field = section.querySelector<HTMLInputElement | HTMLSelectElement>("input, select");
    const button = (event.submitter as HTMLButtonElement | null)?.value ?? "";
    try {
      said.textContent = String((await run(field?.value ?? "", button)) ?? "Done.");
    } catch (error) {
      said.textContent = `That failed: ${(error as Error).message}`;
    }
  });
}
