/**
 * Stands in for the media engine. Its films are JSON files that say how they behave; real ones are
 * short and silent. It forgives nothing: a wrong id or a second release is told on standard error.
 */
import { readFile } from "node:fs/promises";
import { connect as connectTo, type Socket } from "node:net";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import type { MediaModule } from "../../src/models/media-engine/native-modules.ts";

export type MadeFilm = {
  /** What its pictures are told from. */
  name: string;
  /**
   * In seconds, given both as the length of the file and as that of its track.
   */
  durationSec: number;
  hasSound?: boolean;
  /** How long each of its frames takes, one after the other. */
  waitsMs?: number[];
  /** Its frames never get to the presenter. */
  isLost?: boolean;
  /** The engine ends when it is asked for a frame from here on. */
  endsEngineAt?: number;
};
/** What the presenter hears of this process. */
export type Told =
  | { frame: { frameId: number; width: number; height: number; picture: string } }
  | { open: number; held: number };

const SAMPLE_RATE = 100;

const { TEST_MEDIA_FAULT } = process.env;
// Thrown while the module loads, so that loading it fails with this text.
if (TEST_MEDIA_FAULT) throw new Error(TEST_MEDIA_FAULT);

/**
 * Films and sounds take their ids from one counter, so an id is in one of the two maps at most,
 * and closing a sound as a film is a fault.
 */
const films = new Map<number, MadeFilm>();
const sounds = new Map<number, MadeFilm>();
/**
 * Frames leave this set only through `release`; closing their film doesn't give them back.
 */
const frames = new Set<number>();
let presenter: Socket | undefined;
let lastId = 0;
let lastFrame = 0;

function tell(told: Told) {
  // One JSON text per line, as the presenter splits what it reads at line ends.
  presenter?.write(`${JSON.stringify(told)}\n`);
}
const tellState = () => tell({ open: films.size + sounds.size, held: frames.size });

/**
 * Returns the error instead of throwing it, so that callers write `throw fault(...)` and the
 * compiler knows that the code ends there.
 */
function fault(text: string): Error {
  console.error(`fault: ${text}`);
  return new Error(text);
}

function known(sources: Map<number, MadeFilm>, id: number): MadeFilm {
  const film = sources.get(id);
  if (!film) throw fault(`nothing is open as ${id}`);
  return film;
}

async function read(path: string): Promise<MadeFilm> {
  if (!presenter) throw fault("asked before it was connected");
  const text = await readFile(path, "utf8");
  // A file that doesn't start with "{" is a silent film of one second, named after the file. The
  // JSON is parsed anew for each call, so two openings of one film don't share `waitsMs`.
  return text.startsWith("{") ? JSON.parse(text) : { name: basename(path), durationSec: 1 };
}

function closeIn(sources: Map<number, MadeFilm>, id: number) {
  // Throws for an id that was closed before, which is how a second close is noticed.
  known(sources, id);
  sources.delete(id);
  tellState();
}

const engine: MediaModule = {
  async connect(serviceName) {
    if (presenter) throw fault("connected twice");
    // Without `unref` the socket would keep the process alive.
    presenter = connectTo(join(tmpdir(), serviceName)).unref();
    // Rejects if nobody listens under this name yet. The error listener stays on afterwards: a
    // later socket error then meets a settled promise and doesn't end the process.
    await new Promise((resolve, reject) => presenter?.on("connect", resolve).on("error", reject));
  },
  async open(path) {
    const film = await read(path);
    films.set(++lastId, film);
    tellState();
    return {
      id: lastId,
      fileDuration: film.durationSec,
      startTime: 0,
      origin: 0,
      duration: film.durationSec,
    };
  },
  async frameAt(id, time, near) {
    const film = known(films, id);
    // SIGKILL can't be caught, so the process ends without an answer or a last message. Without
    // `endsEngineAt` no finite time reaches the limit.
    if (time >= (film.endsEngineAt ?? Infinity)) process.kill(process.pid, "SIGKILL");
    // Each frame uses up one wait: with `[200]` the first takes 200 ms and later ones don't wait.
    await wait(film.waitsMs?.shift() ?? 0);
    // Numbered after the wait, so of two overlapping requests the one that is ready first gets the
    // lower id.
    const frameId = ++lastFrame;
    const size = { width: 64, height: 36 };
    frames.add(frameId);
    tellState();
    const picture = `${film.name} ${time}${near ? " near" : ""}`;
    // A lost frame is still held here and must be released, though the presenter never hears of
    // it.
    if (!film.isLost) tell({ frame: { frameId, width: 64, height: 48, picture } });
    return { frameId, pixelFormat: "nv12", colorSpace: "bt709", ...size, time, duration: 0.04 };
  },
  close: (id) => closeIn(films, id),
  async probe(path) {
    const { durationSec } = await read(path);
    return { hasVideo: true, width: 64, height: 36, rotation: 90, fileDuration: durationSec };
  },
  async openSound(path) {
    const film = await read(path);
    // Returns before an id is taken, so there is nothing to close.
    if (!film.hasSound) return null;
    sounds.set(++lastId, film);
    tellState();
    const times = { startTime: 0, origin: 0, duration: film.durationSec };
    return { id: lastId, sampleRate: SAMPLE_RATE, channels: 1, ...times };
  },
  async readSound(id, time, seconds) {
    const { durationSec } = known(sounds, id);
    // Cut at the end of the film: 1 second from 0.5 in a film of 1 second gives 50. This `frames`
    // is a count and hides the set of held frames.
    const frames = Math.round(Math.min(seconds, durationSec - time) * SAMPLE_RATE);
    if (frames <= 0) return null;
    // Each sample's value is its own time, here 0.5, 0.51 and so on up to 0.99, so a reader can
    // tell which part it got.
    const data = Float32Array.from({ length: frames }, (_, at) => time + at / SAMPLE_RATE);
    return { time, frames, data };
  },
  closeSound: (id) => closeIn(sounds, id),
  release(frameId) {
    if (!frames.delete(frameId)) throw fault(`frame ${frameId} isn't held`);
    tellState();
  },
  held: () => frames.size,
};

/**
 * The methods can be taken off the object because none of them uses `this`.
 */
export const { connect, open, frameAt, close, probe, openSound, readSound, closeSound } = engine;
export const { release, held } = engine;
