/*
 * Shows the skills that the user has in a corner of the page, with buttons to add, keep or forget
 * them. No list is held here: the controls call the desktop bridge, and when it reports a change,
 * refresh reads settings and skills anew and replaces the rows. If the bridge lacks skills or
 * agents, nothing is drawn.
 */
import type { DesktopSkill, OwnSkillListing } from "../src/core/answers/skills.ts";
import { corner, onSubmit } from "./corner.ts";

const { skills, agents } = window.tavrenDesktop;

const REFUSALS: Record<string, string> = {
  "not-a-skill": "that folder has no SKILL.md",
  "empty-skill": "its SKILL.md is empty",
  "invalid-skill": "its SKILL.md is no plain text",
  "skill-too-large": "it is too large for an agent",
};

/** The skills that the creator has, beside those of the studio. */
if (skills && agents) {
  // The check above does not narrow the types inside the hoisted functions below, so this object
  // carries both on as surely present.
  const studio = { skills, agents };
  const section = corner(
    "Skills",
    `<form><button value="add">Add a folder…</button> <a href="/auth/sign-in">Sign in for yours</a>
       <label><input type="checkbox" name="terminal"> also those of my terminal's agents</label>
     </form><ul></ul>`,
    "skills",
  );
  section.className = "skills";
  const terminal = section.querySelector("[name=terminal]") as HTMLInputElement;

  onSubmit(section, async () => {
    // A failed add has a code as its message. Known codes become a sentence, others pass through
    // unchanged.
    const added = await studio.skills.add().catch(({ message }: Error) => {
      throw new Error(REFUSALS[message] ?? message);
    });
    return added ? `Agents have ${added.name} from their next session on.` : "";
  });
  terminal.addEventListener("change", () =>
    studio.agents.setSkillSettings({ fromTerminal: terminal.checked }),
  );
  studio.skills.onChanged(() => void refresh());
  void refresh();

  async function refresh() {
    // Both answers are awaited before the page is touched, so the checkbox and the rows change
    // together.
    const [{ fromTerminal }, listed] = await Promise.all([
      studio.agents.skillSettings(),
      studio.skills.list(),
    ]);
    terminal.checked = fromTerminal;
    const mine = listed.filter(({ source }) => source !== "external");
    section.querySelector("ul")?.replaceChildren(...mine.map(skillRow));
  }

  function skillRow(skill: DesktopSkill): HTMLLIElement {
    const item = document.createElement("li");
    item.title = skill.description;
    const place = document.createElement("small");
    place.textContent = "in your account";
    item.append(skill.name, skill.source === "own" ? ownButton(skill) : place);
    return item;
  }

  function ownButton({ id, added }: OwnSkillListing): HTMLButtonElement {
    const textContent = added ? "Forget" : "Keep";
    const button = Object.assign(document.createElement("button"), { textContent });
    button.className = "quiet";
    // The click does not alter the row; that waits for the bridge to report the change.
    button.addEventListener("click", () =>
      added ? studio.skills.forget(id) : studio.skills.adopt(id),
    );
    return button;
  }
}
