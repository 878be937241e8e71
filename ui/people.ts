/*
 * Lists the people seen in the open project's films and photos, and lets the creator look for
 * them, name them or forget them. Listing, scanning and forgetting work on the sources read from
 * the project's timeline. The project may change while an answer is on its way, so an answer is
 * drawn only if its project is still the open one.
 */
import type { PanelPerson, PeoplePanel } from "../src/core/answers/analysis.ts";
import { corner, isMeant, onSubmit } from "./corner.ts";
import { whyNot } from "./fetching.ts";
import { readTimeline } from "./timeline.ts";

const { cancelScan, people } = window.tavrenDesktop;
/**
 * The scan and its cancelling have to use the same ticket, or Stop wouldn't reach the scan.
 */
const TICKET = "ui-people";
const MODELS = ["mediapipe", "faceid"];
const LOOK_EVERY_MS = 500;
/** The studio looks through no more at a time. */
const MOST_FILES = 200;

/**
 * Taken from the second parameter of people.list, so that it follows that signature.
 */
type Source = Parameters<NonNullable<typeof people>["list"]>[1][number];

/** Who is seen in the open project's films and photos. */
if (people) {
  const section = corner(
    "People",
    `<form><button value="scan">Look for people</button>
       <button value="stop" class="quiet">Stop</button>
       <button value="forget" class="quiet">Forget them</button></form><ul></ul>`,
    "picture",
  );
  section.className = "people";
  section.hidden = true;
  const list = section.querySelector("ul") as HTMLUListElement;
  let project = "";
  let isStopped = false;

  document.addEventListener("project", (event) => {
    project = (event as CustomEvent<string>).detail;
    section.hidden = !project;
    // Emptied at once, so that nobody from the project before is seen while the new list is read.
    list.replaceChildren();
    if (project) void refresh();
  });

  onSubmit(section, async (_text, button, tell) => {
    // Handled before the timeline is read, so that stopping doesn't wait for it. The mark is set
    // before the cancelling, because the scan may end before cancelScan answers.
    if (button === "stop") {
      isStopped = true;
      await cancelScan(TICKET);
      return "Stopped.";
    }
    const id = project;
    const sources = await sourcesOf(id);
    if (button === "forget") {
      if (!(await isMeant("Forget these people and their names?", "Forget"))) return "";
      await people.forget(id, sources);
      await refresh();
      return "Nobody is known any more.";
    }
    // A stop from an earlier look would otherwise pass off a later failure as "Stopped."
    isStopped = false;
    let isLooking = true;
    // A list call can still be under way when the interval is cleared. The isLooking check keeps
    // its late answer from writing progress over the result. A progress of 0.42 is told as 42 %.
    const watch = setInterval(async () => {
      const { scanning } = (await people.list(id, sources)) ?? {};
      if (scanning && isLooking) tell(`Looking, ${Math.round(100 * scanning.progress)} % …`);
    }, LOOK_EVERY_MS);
    try {
      const found = await people.scan(id, sources, TICKET);
      if (!found)
        return isStopped ? "Stopped." : whyNot(MODELS, "This computer can't do that now.");
      if (id === project) show(found);
      return `${found.people.length} people. ${found.scanned} of ${found.total} files could be looked at.`;
    } finally {
      isLooking = false;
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
      // An emptied field sends null and not an empty name.
      await people?.name(project, id, field.value || null);
      await refresh();
    });
    // The ranges of all appearances come in one row: from 0 to 3 reads "0.0–3.0".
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
  // A project without a readable timeline gives an empty list. Assets that have no signature or
  // are neither video nor image drop out before the cut, so they take no place among the 200.
  const assets = (await readTimeline(id))?.context?.localAssets ?? [];
  const sources = assets.flatMap(({ assetId, contentSig: sig, label = "", kind }) =>
    sig && (kind === "video" || kind === "image") ? { sig, kind, label, assetId } : [],
  );
  return sources.slice(0, MOST_FILES);
}
