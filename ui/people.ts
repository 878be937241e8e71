import type { PanelPerson, PeoplePanel } from "../src/core/answers/analysis.ts";
import { corner, isMeant, onSubmit } from "./corner.ts";
import { readTimeline } from "./timeline.ts";

const { people } = window.tavrenDesktop;
const LOOK_EVERY_MS = 500;
/** The studio looks through no more at a time. */
const MOST_FILES = 200;

type Source = Parameters<NonNullable<typeof people>["list"]>[1][number];

/** Who is seen in the open project's films and photos. */
if (people) {
  const section = corner(
    "People",
    `<form><button value="scan">Look for people</button>
       <button value="forget" class="quiet">Forget them</button></form><ul></ul>`,
  );
  section.className = "people";
  section.hidden = true;
  const list = section.querySelector("ul") as HTMLUListElement;
  let project = "";

  document.addEventListener("project", (event) => {
    project = (event as CustomEvent<string>).detail;
    section.hidden = !project;
    list.replaceChildren();
    if (project) void refresh();
  });

  onSubmit(section, async (_text, button, tell) => {
    const id = project;
    const sources = await sourcesOf(id);
    if (button === "forget") {
      if (!(await isMeant("Forget these people and their names?", "Forget"))) return "";
      await people.forget(id, sources);
      await refresh();
      return "Nobody is known any more.";
    }
    const watch = setInterval(async () => {
      const { scanning } = (await people.list(id, sources)) ?? {};
      if (scanning) tell(`Looking, ${Math.round(100 * scanning.progress)} % …`);
    }, LOOK_EVERY_MS);
    try {
      const found = await people.scan(id, sources);
      if (id === project) show(found);
      if (!found) return "Stopped.";
      return `${found.people.length} people. ${found.scanned} of ${found.total} files could be looked at.`;
    } finally {
      clearInterval(watch);
    }
  });

  async function refresh() {
    const id = project;
    const found = await people?.list(id, await sourcesOf(id));
    if (id === project) show(found ?? null);
  }

  function show(panel: PeoplePanel | null) {
    list.replaceChildren(...(panel?.people ?? []).map(personRow));
  }

  function personRow({ id, name = "", face, seconds, appearances }: PanelPerson): HTMLLIElement {
    const item = document.createElement("li");
    const field = Object.assign(document.createElement("input"), { value: name, maxLength: 80 });
    field.placeholder = "Who is this?";
    field.setAttribute("aria-label", "Name of this person");
    field.addEventListener("change", async () => {
      await people?.name(project, id, field.value || null);
      await refresh();
    });
    const times = appearances.flatMap(({ ranges }) =>
      ranges.map(({ from, to }) => `${from.toFixed(1)}–${to.toFixed(1)}`),
    );
    const seen = document.createElement("small");
    seen.textContent = `${seconds.toFixed(1)} s: ${times.join(", ")}`;
    item.append(Object.assign(new Image(), { src: face ?? "", alt: "" }), field, seen);
    return item;
  }
}

/** The films and photos that the project's timeline lists. */
async function sourcesOf(id: string): Promise<Source[]> {
  const assets = (await readTimeline(id))?.context?.localAssets ?? [];
  const sources = assets.flatMap(({ assetId, contentSig: sig, label = "", kind }) =>
    sig && (kind === "video" || kind === "image") ? { sig, kind, label, assetId } : [],
  );
  return sources.slice(0, MOST_FILES);
}
