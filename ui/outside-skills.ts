/*
 * Builds the corner of the page where a skill is looked up by address or archive, shown with its
 * facts and then installed, updated, exported or removed. Its buttons carry their command as their
 * value, words parted by spaces; one submit handler splits that value, calls the matching function
 * and returns a sentence for the creator. An inspection or an update check ends in an offer, which
 * keeps a token that the install after it sends back. The actions don't redraw the list of
 * installed skills themselves: that happens when the studio reports a change.
 */
import type {
  ExternalSkillApproval,
  ExternalSkillListing,
  InspectAnswer,
  InvocationPolicy,
  ScriptPolicy,
  SkillReady,
  SkillScope,
} from "../src/core/answers/skills.ts";
import { corner, isMeant, onSubmit } from "./corner.ts";
import { skillFacts } from "./skill-facts.ts";

const { skills } = window.tavrenDesktop;

/** Skills that others wrote. They come in only as the creator decides here. */
if (skills) {
  // TypeScript doesn't carry the check above into hoisted function declarations, so they use this
  // constant, whose type has no undefined.
  const studio = skills;
  const section = corner(
    "Skills from outside",
    `<form><input name="source" aria-label="Where the skill is"
       placeholder="An address, owner/repo, or an install command">
     <button value="look">Look at it</button>
     <button value="pick" class="quiet">Open an archive…</button>
     <div></div><ul></ul></form>`,
    "skills",
  );
  section.className = "outside-skills";
  const found = section.querySelector("div") as HTMLElement;
  let projectId = "";
  // Set together with the buttons of an offer and sent by install, so it belongs to whatever was
  // offered last.
  let token = "";
  /** What a choice among several skills goes back to. */
  let looked: { source?: string; localArchivePath?: string } = {};

  onSubmit(section, (source, button) => {
    // "allow project with-scripts" becomes allow, project and with-scripts. A part that may hold a
    // space has to be encoded first, or it would be cut in two.
    const [what = "", id = "", more = ""] = button.split(" ");
    switch (what) {
      case "look":
        return look({ source });
      case "pick":
        return pick();
      case "choose":
        return look(looked, decodeURIComponent(id));
      case "allow":
        return install(id as SkillScope, more as ScriptPolicy);
      case "update":
        return update(id);
      case "policy":
        return studio.setExternalInvocation(id, more as InvocationPolicy).then(() => "");
      case "export":
        return studio.exportExternal(id).then((saved) => (saved.canceled ? "" : saved.path));
      default:
        return remove(id);
    }
  });
  document.addEventListener("project", (event) => {
    projectId = (event as CustomEvent<string>).detail;
  });
  studio.onChanged(() => void refresh());
  void refresh();

  async function look(where: typeof looked, skill?: string) {
    looked = where;
    found.replaceChildren();
    // Without a chosen skill the key is left out altogether.
    return show(await studio.inspectExternal({ ...where, ...(skill && { skill }) }));
  }

  async function pick() {
    const picked = await studio.pickExternalArchive();
    return picked ? look({ localArchivePath: picked.path }) : "";
  }

  function show(seen: InspectAnswer): string {
    switch (seen.kind) {
      case "blocked":
        return `That can't be let in: ${seen.details}`;
      case "skill_collection":
        // A slug is encoded because the value is split at spaces: "a b" travels as "choose a%20b"
        // and is decoded before the second look.
        found.replaceChildren(
          ...seen.skills.map(({ slug, name }) =>
            button(name, `choose ${encodeURIComponent(slug)}`),
          ),
        );
        return "Which one?";
      case "social_content":
        return seen.loginWall
          ? "That page can only be read by who is signed in."
          : "That is a page and no skill. An agent can make one of it: ask it to.";
      case "skill_ready":
        offer(seen, seen.preview);
        return "";
    }
  }

  // Both a first inspection and an update check end here, so an update goes through the same
  // choice of scope and scripts as a new skill.
  function offer(
    ready: SkillReady,
    about: Parameters<typeof skillFacts>[0] & Pick<ExternalSkillApproval, "canIncludeScripts">,
  ) {
    token = ready.token;
    // With a project open and scripts allowed this makes four buttons, the project's first in each
    // pair; with no project and no scripts just one.
    const scopes: [string, string][] = [["For all projects", "app"]];
    if (projectId) scopes.unshift(["For this project", "project"]);
    found.replaceChildren(
      skillFacts(about),
      ...scopes.map(([label, scope]) => button(label, `allow ${scope} instructions-only`)),
      ...(about.canIncludeScripts
        ? scopes.map(([label, scope]) =>
            button(`${label}, with its scripts`, `allow ${scope} with-scripts`),
          )
        : []),
    );
  }

  async function install(scope: SkillScope, scriptPolicy: ScriptPolicy) {
    // The open project goes along whatever the scope is; with none open the key is missing.
    const decided = { token, scope, scriptPolicy, ...(projectId && { projectId }) };
    const { name } = await studio.installExternal(decided);
    found.replaceChildren();
    return `Agents have ${name} now.`;
  }

  async function update(id: string) {
    const checked = await studio.checkExternalUpdate(id);
    // Whatever was offered before stays in place then, and so does its token.
    if (checked.upToDate) return "There is no newer version.";
    offer(checked.inspect, checked.approval);
    return "There is another version.";
  }

  async function remove(id: string) {
    if (!(await isMeant("Remove this skill from all projects?", "Remove"))) return "";
    await studio.removeExternal(id);
    return "Removed.";
  }

  async function refresh() {
    const listed = await studio.list();
    const installed = listed.filter((one) => one.source === "external");
    section.querySelector("ul")?.replaceChildren(...installed.map(row));
  }

  function row({ id, name, description, external }: ExternalSkillListing): HTMLLIElement {
    const { originLabel, updatable, invocationPolicy } = external;
    const item = document.createElement("li");
    item.title = `${description}\n${originLabel}`;
    // The button names the policy to change to, not the present one: a skill on auto gets the
    // button that sends explicit.
    const isAuto = invocationPolicy === "auto";
    item.append(
      name,
      isAuto
        ? button("Only when asked for", `policy ${id} explicit`)
        : button("Agents may pick it", `policy ${id} auto`),
      ...(updatable ? [button("Update", `update ${id}`)] : []),
      button("Export…", `export ${id}`),
      button("Remove", `remove ${id}`),
    );
    return item;
  }

  // A button in a form submits it unless its type says otherwise, so a click hands this value to
  // the submit handler. That holds because both the offers and the list lie inside the form.
  function button(textContent: string, value: string): HTMLButtonElement {
    return Object.assign(document.createElement("button"), {
      textContent,
      value,
      className: "quiet",
    });
  }
}
