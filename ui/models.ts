/*
 * Lists the model packages with a button for what can be done to each, and cuts people out of a
 * picture with one of them. The store's answers and its change events both end in show, which
 * draws the whole list anew, so no row keeps state of its own. What somebody asks for by a button
 * or a file runs through attempt, which puts the result or the error in the one output.
 */
import type { ModelPackageState, PrefetchState } from "../src/core/answers/models.ts";
import { corner } from "./corner.ts";

const { modelStore, personMatte } = window.tavrenDesktop;
const MAX_EDGE_PX = 1920;
const WHY = {
  unavailable: "it can't be had",
  disk: "the disk is full or refuses",
  offline: "no connection",
  damaged: "it came damaged",
  cancelled: "stopped",
};

const section = corner(
  "Models",
  `<form>
     <label><input type="checkbox" name="prefetch" /> Fetch what a first session needs</label>
   </form>
   <details><summary></summary><ul></ul></details>
   <form>
     <label>People only <input type="file" name="picture" accept="image/*" /></label>
   </form>
   <canvas hidden></canvas>
   <output></output>`,
  "skills",
);
section.className = "models";
const part = <Kind extends HTMLElement>(selector: string) =>
  section.querySelector(selector) as Kind;
const said = part("output");
const prefetch = part<HTMLInputElement>("[name=prefetch]");

/** Runs what somebody asked for, and says how that went. */
async function attempt(run: () => Promise<string>) {
  try {
    said.textContent = await run();
  } catch (error) {
    said.textContent = `That failed: ${(error as Error).message}`;
  }
}

function show(rows: ModelPackageState[]) {
  const ready = rows.filter(({ state }) => state === "installed" || state === "shipped").length;
  part("summary").textContent = `${ready} of ${rows.length} packages are here`;
  part("ul").replaceChildren(...rows.map(lineOf));
}

/**
 * The row's id goes into data-id, by which a line can be found after the list was drawn anew. The
 * button keeps the action that fitted the row's state when it was drawn.
 */
function lineOf(row: ModelPackageState): HTMLElement {
  const line = document.createElement("li");
  line.dataset.id = row.id;
  const name = document.createElement("span");
  name.textContent = `${row.id}: ${stateOf(row)}`;
  const [label, run] = actionOf(row);
  const button = Object.assign(document.createElement("button"), { textContent: label });
  button.addEventListener("click", () =>
    attempt(async () => {
      await run();
      return "";
    }),
  );
  // A shipped package has an empty label, and so gets no button.
  line.append(name, ...(label ? [button] : []));
  return line;
}

function stateOf({ state, bytes, received = 0, failure }: ModelPackageState): string {
  const size = `${(bytes / 1e6).toFixed(1)} MB`;
  // With 45,000,000 of 60,000,000 bytes received this says "75 % of 60.0 MB". Rounding down keeps
  // 100 % for when every byte is there.
  if (state === "downloading") return `${Math.floor((received / bytes) * 100)} % of ${size}`;
  return failure ? `${size}, not here: ${WHY[failure]}` : `${size}, ${state}`;
}

function actionOf({ id, state }: ModelPackageState): [label: string, run: () => unknown] {
  if (state === "shipped") return ["", () => {}];
  if (state === "installed") return ["Delete", () => modelStore?.remove(id)];
  if (state === "downloading") return ["Stop", () => modelStore?.cancel(id).then(show)];
  return ["Download", () => download(id)];
}

async function download(id: string) {
  const rows = (await modelStore?.download([id])) ?? [];
  show(rows);
  // A package that is still missing after the request, or in no row at all, wasn't taken on. The
  // error goes through the button's action to attempt, which shows it.
  const isOnItsWay = rows.some((row) => row.id === id && row.state !== "missing");
  if (!isOnItsWay) throw new Error(`this copy of the app can't fetch ${id}`);
}

function showPrefetch({ enabled, current, paused }: PrefetchState) {
  prefetch.checked = enabled;
  // The title names what is being fetched, or else why fetching is paused, or is empty.
  prefetch.title = current ? `Fetching ${current}` : (paused ?? "");
}

async function cutOut(file: File): Promise<string> {
  if (!personMatte) return "No model for people can be had in this copy of the app.";
  const whole = await createImageBitmap(file);
  // A picture of 4000 × 3000 is scaled by 0.48 to 1920 × 1440. A smaller one keeps its size, as
  // the scale is at most 1.
  const scale = Math.min(1, MAX_EDGE_PX / Math.max(whole.width, whole.height));
  // A very narrow side could round to 0, which no canvas can be read at: 10000 × 2 is scaled by
  // 0.192, and its height of 0.384 becomes 1.
  const width = Math.max(1, Math.round(whole.width * scale));
  const height = Math.max(1, Math.round(whole.height * scale));
  const canvas = part<HTMLCanvasElement>("canvas");
  Object.assign(canvas, { width, height });
  const context = canvas.getContext("2d", { willReadFrequently: true });
  if (!context) return "This page can't draw.";
  context.drawImage(whole, 0, 0, width, height);
  const picture = context.getImageData(0, 0, width, height);
  const rgba = new Uint8Array(picture.data.buffer);
  const startedAt = performance.now();
  const matte = (await personMatte(rgba, width, height)) as Uint8Array | null;
  if (!matte) return "The model is on its way. Try again when it is here.";
  matte.forEach((opacity, at) => {
    // There is one opacity for each pixel, but four bytes of colour: the opacity at 2 goes to byte
    // 11. Red, green and blue stay as they were.
    picture.data[at * 4 + 3] = opacity;
  });
  context.putImageData(picture, 0, 0);
  canvas.hidden = false;
  return `Found in ${Math.round(performance.now() - startedAt)} ms.`;
}

if (modelStore) {
  // The listeners come before the first questions, so that a change in between isn't missed.
  modelStore.onChange(show);
  modelStore.onPrefetch(showPrefetch);
  modelStore.list().then(show);
  modelStore.prefetch().then(showPrefetch);
  prefetch.addEventListener("change", async () => {
    // The box is set to what the store answers, which needn't be what was clicked.
    showPrefetch(await modelStore.setPrefetch(prefetch.checked));
  });
}
part("[name=picture]").addEventListener("change", ({ target }) => {
  const [file] = (target as HTMLInputElement).files ?? [];
  // If no file was picked, the last picture and message stay.
  if (file) attempt(() => cutOut(file));
});
