/*
 * Exports the project or a counting film from a form, or, in a window opened with a token, only
 * draws parts for such an export. An export asks for a place, sends the sound, then the pictures,
 * and finally has the file finished. Pictures are drawn by several windows, or here, where they
 * are either encoded or sent as frames. One export runs at a time: `running` holds its id and
 * `stop` ends the work on this side.
 */
import { type ExportFormat, isAudioFormat } from "../src/render/exports/formats.ts";
import { corner, onSubmit } from "./corner.ts";
import { SAMPLE_RATE, tone } from "./counting-film.ts";
import { drawPart } from "./export-part.ts";
import { canEncode, drawerOf, sendEncoded, sendFrames } from "./film-picture.ts";
import { cutDrawer } from "./load.ts";
import { type Clip, endOf, readTimeline } from "./timeline.ts";

const { codeStage, nativeExport } = window.tavrenDesktop;
const FPS = 30;
/**
 * More ranges than windows let a window that is done early take another.
 */
const RANGES_PER_WINDOW = 2;
const CANCELLED = "Cancelled.";
const SOUND_CHUNK_BYTES = 2 ** 20;

type Film = {
  format: ExportFormat;
  width: number;
  height: number;
  frames: number;
  drawnBy: string;
  projectId: string;
  /** Without any it is a film that counts. */
  clips?: Clip[];
  signal: AbortSignal;
};

/**
 * A window with this token gets no export corner.
 */
const token = new URLSearchParams(location.search).get("exportPart");
if (token) void drawPart(token);
else showCorner();

function showCorner() {
  const section = corner(
    "Export",
    `<form>
       <select name="format" aria-label="Format">
         <option value="h264">H.264</option><option value="hevc">HEVC</option>
         <option value="prores">ProRes</option><option value="wav">WAV, only sound</option>
         <option value="m4a">M4A, only sound</option><option value="mp3">MP3, only sound</option>
       </select>
       <select name="size" aria-label="Size">
         <option>1280x720</option><option>1920x1080</option><option>320x180</option>
       </select>
       <button value="project">Export the project</button>
       <button value="cancel" class="quiet">Cancel</button>
       <select name="drawnBy" aria-label="Who draws">
         <option value="page">Drawn here, sent as frames</option>
         <option value="encoder">Drawn and encoded here</option>
         <option value="windows">Drawn by hidden windows</option>
       </select>
       <label>Seconds <input type="number" name="seconds" value="10" min="1" max="120" /></label>
       <button value="export" class="quiet">Export a counting film</button>
     </form>
     <progress value="0" max="1" hidden></progress>`,
    "export",
  );
  section.className = "export";
  const form = section.querySelector("form") as HTMLFormElement;
  const bar = section.querySelector("progress") as HTMLProgressElement;
  // The id of the export under way, or empty. It turns a second export away and tells "Cancel"
  // what to abort.
  let running = "";
  let stop = new AbortController();

  onSubmit(section, async (_text, button) => {
    if (button === "cancel") {
      if (!running) return "Nothing is being exported.";
      // Both sides have to stop: the signal ends the drawing in this page, the call ends the
      // export behind it.
      stop.abort();
      await nativeExport.abort(running);
      return CANCELLED;
    }
    if (running) return "One film after the other: this one is still being exported.";
    const { project = "" } = document.body.dataset;
    if (button === "project" && !project) return "Open a project first.";
    const timeline = button === "project" ? await readTimeline(project) : null;
    const clips = timeline?.comp.clips ?? [];
    if (button === "project" && !clips.length) return "Put media on the timeline first.";
    const chosen = Object.fromEntries(new FormData(form)) as Record<string, string>;
    const [width = 0, height = 0] = chosen.size?.split("x").map(Number) ?? [];
    // A project lasts until its latest clip ends; a counting film of 10 seconds has 300 frames.
    const frames = clips.length ? Math.max(...clips.map(endOf)) : Number(chosen.seconds) * FPS;
    const format = chosen.format as ExportFormat;
    const spec = { format, width, height, fps: FPS };
    const durationSec = frames / FPS;
    const workers = await nativeExport.workers({ width, height, fps: FPS, durationSec });
    const opened = await nativeExport.open({ suggestedName: timeline?.title || "Film", ...spec });
    if (opened.canceled) return "No file was chosen.";
    running = opened.exportId;
    // An aborted controller stays aborted, so each export needs a new one.
    stop = new AbortController();
    bar.hidden = false;
    // The page that changed last during the export. It stays empty for a timeline without
    // "codeStage" clips, because nothing is watched then.
    let changed = "";
    const showsPages = clips.some(({ kind }) => kind === "codeStage");
    // Hidden windows open a page for every range that they draw.
    const stopWatching = showsPages && codeStage.watch(project, ({ path }) => (changed = path));
    try {
      const film = {
        ...spec,
        frames,
        drawnBy: chosen.drawnBy ?? "",
        signal: stop.signal,
        projectId: project || "counting",
        ...(clips.length && { clips }),
      };
      await exportFilm(film, opened, workers, (drawn) => {
        bar.value = drawn / frames;
      });
      const { path, size } = await nativeExport.finish(running);
      const told = `${path} is there: ${(size / 1e6).toFixed(1)} MB`;
      return changed
        ? `${told}. But “${changed}” changed meanwhile, and the film may show some of both: export it again.`
        : told;
    } catch (error) {
      // Cancelling surfaces as an error from whatever step was waiting, and is told as a
      // cancellation, not as a failure.
      if (stop.signal.aborted) return CANCELLED;
      throw error;
    } finally {
      if (stopWatching) stopWatching();
      // Reached on every way out, also after a finished film, and before `running` is emptied,
      // since it needs the id.
      await nativeExport.abort(running);
      running = "";
      bar.hidden = true;
      bar.value = 0;
    }
  });
}

type Opened = Extract<Awaited<ReturnType<typeof nativeExport.open>>, { canceled: false }>;

async function exportFilm(
  film: Film,
  { exportId, encode }: Opened,
  workers: number,
  progress: (drawn: number) => void,
) {
  const { format, width, height, frames, drawnBy, projectId, clips, signal } = film;
  // The sound goes first for every format, so the formats without pictures are complete at the
  // return below.
  if (clips) await (await cutDrawer()).mix(exportId, clips);
  else await sendTone(exportId, frames / FPS);
  if (isAudioFormat(format)) return;

  if (drawnBy === "windows") {
    const windows = Math.max(2, workers);
    // Three windows get six ranges. A film with fewer frames than that gets one range per frame,
    // so that none is empty.
    const count = Math.min(windows * RANGES_PER_WINDOW, frames);
    // Neighbouring ranges share an edge, so rounding leaves no gap and no overlap: 100 frames in
    // six parts have the edges 0, 17, 33, 50, 67, 83 and 100.
    const edge = (part: number) => Math.round((part * frames) / count);
    const request = {
      projectId,
      document: { width, height, clips },
      render: { res: height, fps: FPS, format },
      parts: Array.from({ length: count }, (_, i) => ({
        startFrame: edge(i),
        endFrame: edge(i + 1),
      })),
      workers: windows,
    };
    // If the windows can't be started, the film is drawn here after all, and sent as frames, since
    // `drawnBy` is not "encoder".
    if (await nativeExport.partsStart(exportId, request, progress)) {
      await nativeExport.partsDone(exportId);
      return;
    }
  }
  const whole = { startFrame: 0, endFrame: frames };
  const picture = { draw: await drawerOf(projectId, clips), signal };
  // Encoding here needs three things: the creator's choice, settings from the opened export, and a
  // browser that can use them. Without any one of them frames are sent.
  if (drawnBy === "encoder" && encode && (await canEncode(encode))) {
    await sendEncoded(exportId, whole, picture, encode, progress);
  } else {
    await sendFrames(exportId, whole, picture, { width, height }, progress);
  }
}

async function sendTone(exportId: string, seconds: number) {
  const sound = tone(seconds);
  // Each chunk is awaited before the next, which keeps the sound in order. `subarray` stops at the
  // end of the sound, so the last chunk may be shorter.
  for (let at = 0; at < sound.length; at += SOUND_CHUNK_BYTES) {
    const chunk = sound.subarray(at, at + SOUND_CHUNK_BYTES);
    await nativeExport.audio(exportId, chunk, SAMPLE_RATE, 1);
  }
}
