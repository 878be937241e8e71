/*
 * Adds a panel that makes a picked film cleaner, larger, slower or smoother, if the desktop side
 * offers videoQuality; otherwise nothing is built. One submit handler sends the buttons to
 * picking, stopping or improving, which share the picked film, the ticket of the running work and
 * its promise. make() turns the visible fields into a request, reports progress and lists the
 * result below the original.
 */
import type { PublicMediaEntry } from "../src/core/answers/media.ts";
import { corner, onSubmit } from "./corner.ts";
import { tellFetching } from "./fetching.ts";
import { openFilm } from "./open-film.ts";
import { openedProject } from "./projects.ts";

const { pickLocalMedia, videoQuality } = window.tavrenDesktop;
/**
 * The menu offers what videoQuality lists, and takes its words from here, so each of those modes
 * needs an entry.
 */
const MODES = {
  denoise: "Clean it",
  upscale: "Enlarge it",
  slow_motion: "Slow it down",
  frame_rate: "Give it more frames",
};
const MODELS = {
  denoise: "fastdvdnet",
  upscale: "realesrgan",
  slow_motion: "rife",
  frame_rate: "rife",
};
/** The numbers that each mode takes; an empty one leaves it to the studio. */
const FIELDS = {
  strength: { label: "Strength, 5 to 55", of: ["denoise"] },
  size: { label: "Shorter side: 1080, 1440, 2160", of: ["upscale"] },
  slowdown: { label: "Times slower", of: ["slow_motion"] },
  fps: { label: "Frames a second", of: ["slow_motion", "frame_rate"] },
};
/**
 * The hint is only a placeholder: an untouched field stays empty and counts as not given. Any step
 * is allowed, so 1.5 is valid.
 */
const number = (name: string, hint = "") =>
  `<input type="number" name="${name}" min="0" step="any" placeholder="${hint}" />`;

/** The studio knows how long a film is, even one that the page can't play. */
const TO_THE_END = Number.MAX_SAFE_INTEGER;

/** A film is made cleaner, larger, slower or smoother, and plays beside the one it was. */
if (videoQuality) {
  const { improve, cancel, modes } = videoQuality;
  const section = corner(
    "Better films",
    `<form>
       <button value="pick" formnovalidate>Pick a film</button>
       <select name="mode" aria-label="How">${modes.map((mode) => `<option value="${mode}">${MODES[mode]}</option>`).join("")}</select>
       ${Object.entries(FIELDS)
         .map(([name, { label }]) => `<label>${label} ${number(name)}</label>`)
         .join("")}
       <label>From ${number("from", "0")}</label>
       <label>to ${number("to", "end")} s</label>
       <button value="improve">Improve</button>
       <button value="stop" class="quiet" formnovalidate>Stop</button>
     </form>
     <ul></ul>`,
    "export",
  );
  section.className = "quality";
  const form = section.querySelector("form") as HTMLFormElement;
  const films = section.querySelector("ul") as HTMLUListElement;
  const mode = form.elements.namedItem("mode") as HTMLSelectElement;
  let film: PublicMediaEntry | undefined;
  /** While a film is being made better. */
  let ticket = "";
  // Tells a failure that Stop caused from a real one.
  let isStopped = false;
  // Read only while a ticket is set. make() sets the ticket before its first await, so the promise
  // is in place by the time another press can be handled.
  let making: Promise<string>;

  mode.addEventListener("change", showFields);
  // The change event doesn't fire for the mode that is selected at the start.
  showFields();

  onSubmit(section, async (_text, button, tell) => {
    if (button === "pick") return pick();
    if (button === "stop") {
      if (!ticket) return "Nothing is running.";
      // Must come before cancel(): the work may fail while that is awaited, and make() then looks
      // at this flag.
      isStopped = true;
      tell("Stopping …");
      await cancel(ticket);
      // Stop answers with the outcome of the run itself: “Stopped.” if it was cut off, or the new
      // film's line if it finished first.
      return making;
    }
    if (!film) return "Pick a film first.";
    making = make(film, tell);
    return making;
  });

  function showFields() {
    // Slow motion takes this number too, but can do without it.
    (form.elements.namedItem("fps") as HTMLInputElement).required = mode.value === "frame_rate";
    for (const [name, { of }] of Object.entries(FIELDS)) {
      const field = form.elements.namedItem(name) as HTMLInputElement;
      // Browsers don't validate disabled fields, so a bad number left in a hidden one can't block
      // the form.
      field.disabled = !of.includes(mode.value);
      (field.parentElement as HTMLElement).hidden = field.disabled;
    }
  }

  async function pick() {
    const [picked] = await pickLocalMedia({ kinds: ["video"] });
    if (!picked) return "No film was picked.";
    film = picked;
    // Results of the film before leave the list; nothing is deleted here but the list items.
    films.replaceChildren();
    play("As it was", picked);
    return `${picked.name} is here.`;
  }

  async function make({ contentSig: sig, name }: PublicMediaEntry, tell: (how: string) => void) {
    const projectId = openedProject();
    if (!projectId) return "Open a project first: the new film goes into its folder.";
    // With slow motion, 2 in slowdown and an empty fps, the settings become just { slowdown: 2 }:
    // fields that are empty or hidden for this mode drop out.
    const asked = Object.keys(FIELDS).map((name) => [name, numberIn(name)]);
    const settings = Object.fromEntries(asked.filter(([, value]) => value !== undefined));
    const request = {
      ...settings,
      sig,
      label: name,
      projectId,
      mode: mode.value as (typeof modes)[number],
      from: numberIn("from") ?? 0,
      to: numberIn("to") ?? TO_THE_END,
      ticket: crypto.randomUUID(),
    };
    ticket = request.ticket;
    isStopped = false;
    tell("Working …");
    const stopTelling = tellFetching(MODELS[mode.value as keyof typeof MODELS], "Working …", tell);
    try {
      // The fraction runs up to 1, so 0.256 is told as 26 %.
      const made = await improve(request, (fraction) =>
        tell(`Working, ${Math.round(100 * fraction)} % …`),
      );
      if (!made) return "This film can't be read. If it has moved, pick it again.";
      play(made.media.name, made.media);
      const sound = made.sound ? "with its sound" : "without sound";
      return `${made.media.name} is there: ${made.durationSec} s, ${sound}.`;
    } catch (error) {
      if (isStopped) return "Stopped.";
      throw error;
    } finally {
      // Runs after success, stop and failure alike. Without the empty ticket, a later Stop would
      // try to cancel work that is over.
      stopTelling();
      ticket = "";
    }
  }

  function numberIn(name: string): number | undefined {
    const { value, parentElement } = form.elements.namedItem(name) as HTMLInputElement;
    // It is the text that is tested, so a typed 0 counts as a number, while blanks give undefined.
    return value.trim() && !parentElement?.hidden ? Number(value) : undefined;
  }

  function play(title: string, film: PublicMediaEntry) {
    const item = document.createElement("li");
    const video = Object.assign(document.createElement("video"), { controls: true });
    item.append(video, title);
    films.append(item);
    // A film that the page can't open keeps its place in the list, with a remark.
    openFilm(video, film).catch(() => item.append(", which this page can't play"));
  }
}
