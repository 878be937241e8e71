/*
 * Fills a details element with fields for a theme, its colours and a skill, and returns a function
 * that reads them as a message needs them. The lists are fetched when the element opens and again
 * when skills change while it is open.
 */
import type { AgentId } from "../src/core/answers/agents.ts";
import { themePackage } from "../src/core/skill-names.ts";

const studio = window.tavrenDesktop;

/** Lets the creator pick a theme, with colours for it, and a skill for a message. */
export function offerPicks(
  place: HTMLElement,
  about: () => { projectId: string; agent?: AgentId },
) {
  place.innerHTML = `<summary>Theme and skill</summary>
    <select name="theme" aria-label="Theme"></select>
    <input name="colours" aria-label="Colours of the theme" placeholder="#101010 #ff0044">
    <select name="skill" aria-label="Skill"></select>`;
  const field = (name: string) =>
    place.querySelector(`[name=${name}]`) as HTMLInputElement | HTMLSelectElement;

  /** Keeps what is picked, if it is still there. */
  function offer(name: string, options: HTMLOptionElement[]) {
    const list = field(name);
    const picked = list.value;
    list.replaceChildren(new Option(`No ${name}`, ""), ...options);
    // Replacing the options loses the choice. If the old value is gone, the select has nothing
    // selected, and the next line falls back to the "No …" entry.
    list.value = picked;
    if (!list.value) list.value = "";
  }

  async function offerThemes() {
    const themes = (await studio.skills?.themes()) ?? [];
    offer(
      "theme",
      themes.map((theme) => new Option(theme, themePackage(theme))),
    );
  }

  async function offerSkills() {
    const { projectId, agent } = about();
    // Without an agent, or where the studio lacks a part, the answer is undefined and the defaults
    // make it an empty list.
    const [listed = [], installed = []] = await Promise.all([
      studio.skills?.list(),
      agent && studio.agents?.skills(projectId, agent),
    ]);
    // Skills of the account are picked by id, installed ones by name.
    const accounts = listed.filter(({ source }) => source === "account");
    offer("skill", [
      ...accounts.map(({ id, name }) => new Option(name, id)),
      ...installed.map(({ name }) => new Option(name, name)),
    ]);
  }

  function refresh() {
    if (!(place as HTMLDetailsElement).open) return;
    void offerThemes();
    void offerSkills();
  }

  place.addEventListener("toggle", refresh);
  studio.skills?.onChanged(refresh);

  return {
    /** As a message names them. */
    picked(): string[] {
      // "#101010 #ff0044" becomes "101010.ff0044", and the theme is then named
      // "theme~101010.ff0044". Without a theme the colours are dropped.
      const colours = field("colours")
        .value.match(/[0-9a-f]{6}\b/gi)
        ?.join(".");
      const theme = field("theme").value;
      return [theme && colours ? `${theme}~${colours}` : theme, field("skill").value].filter(
        Boolean,
      );
    },
  };
}
