import type { Bridge } from "../src/bridge/main.ts";

declare global {
  interface Window {
    tavrenDesktop: Bridge;
  }
}

/** Who clicks twice means it once. */
document.addEventListener(
  "click",
  (event) => {
    if (event.detail < 2 || !(event.target as Element).closest("button")) return;
    event.preventDefault();
    event.stopPropagation();
  },
  { capture: true },
);

/** A panel for one thing that the studio can do, in a group of the page. */
export function corner(title: string, html: string, group: string): HTMLElement {
  const section = document.createElement("section");
  section.innerHTML = `<h2></h2>${html}`;
  (section.querySelector("h2") as HTMLElement).textContent = title;
  document.getElementById(group)?.append(section);
  return section;
}

/**
 * Runs what the creator sends off, by which button, and says under it how that went, in words or with
 * a link. `tell` says it meanwhile.
 */
export function onSubmit(
  section: HTMLElement,
  run: (text: string, button: string, tell: (how: string) => void) => unknown,
) {
  const said = section.appendChild(document.createElement("output"));
  const tell = (how: string | Node) => said.replaceChildren(how);
  const running = new Set<string>();
  section.querySelector("form")?.addEventListener("submit", async (event) => {
    event.preventDefault();
    const field = section.querySelector<HTMLInputElement | HTMLSelectElement>("input, select");
    const button = (event.submitter as HTMLButtonElement | null)?.value ?? "";
    if (running.has(button)) return;
    running.add(button);
    tell("");
    try {
      const how = (await run(field?.value ?? "", button, tell)) ?? "Done.";
      tell(how instanceof Node ? how : String(how));
    } catch (error) {
      tell(`That failed: ${(error as Error).message}`);
    }
    running.delete(button);
  });
}

/** Asks before something goes that the creator may still want. */
export async function isMeant(question: string, yes: string): Promise<boolean> {
  const dialog = document.createElement("dialog");
  dialog.innerHTML = `<p></p><form method="dialog">
    <button class="quiet" autofocus>Cancel</button><button value="yes"></button></form>`;
  (dialog.querySelector("p") as HTMLElement).textContent = question;
  (dialog.querySelector("[value=yes]") as HTMLElement).textContent = yes;
  document.body.append(dialog);
  dialog.showModal();
  await new Promise((resolve) => dialog.addEventListener("close", resolve));
  dialog.remove();
  return dialog.returnValue === "yes";
}
