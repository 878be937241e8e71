import { join } from "node:path";
import type { ToolContext } from "../agents/tool-server/tool-contract.ts";
import { stretchOfFilm } from "../models/runtime/films/film-entry.ts";
import { pageColours } from "../models/runtime/films/page-colours.ts";
import { SharedRuns } from "../models/shared-runs.ts";
import { inColours } from "../render/exports/encode-args.ts";
import { readUnchanged } from "../storage/media/read-unchanged.ts";
import { run } from "../storage/media/run-program.ts";
import type { GenerationNeeds } from "./generation-needs.ts";
import { localVideoSeconds } from "./mp4-length.ts";

const IDLE_MS = 10 * 60_000;

/** What is cut of a film. */
export type Piece = {
  path: string;
  /** In seconds; missing for all of it. */
  span?: [from: number, to: number];
  /** Another one after the file has changed. */
  version: string;
};
export type CutFile = { path: string; sec: number | null };

type Cut = {
  file: CutFile;
  /** The calls that may still send it. */
  users: Set<ToolContext>;
  /** How many are reading it now. */
  reading: number;
  idle?: NodeJS.Timeout;
  remove(): Promise<void>;
};

/**
 * Pieces of films, on their way to who changes them. Calls that want the same one share it. It goes with
 * the last of them, or when nobody has used it for long: a call may end without a word.
 */
export class SourceCuts {
  #needs: Pick<GenerationNeeds, "ffmpeg" | "ffprobe" | "scratch">;
  #making = new SharedRuns();
  #cuts = new Map<string, Cut>();
  #idleMs: number;

  constructor(
    needs: Pick<GenerationNeeds, "ffmpeg" | "ffprobe" | "scratch">,
    { idleMs = IDLE_MS } = {},
  ) {
    this.#needs = needs;
    this.#idleMs = idleMs;
  }

  /** Lends the cut to `work`, and keeps it for the call's next steps. */
  async lend<T>(
    call: ToolContext,
    piece: Piece,
    signal: AbortSignal,
    work: (file: CutFile) => Promise<T>,
  ): Promise<T> {
    signal.throwIfAborted(); // nobody would tell when it needs the cut no longer
    const key = JSON.stringify(piece);
    const cut =
      this.#cuts.get(key) ??
      (await this.#making.run(key, (stop) => this.#make(key, piece, stop), signal));
    cut.users.add(call);
    signal.addEventListener("abort", () => this.release(call), { once: true });
    cut.reading++;
    clearTimeout(cut.idle);
    try {
      return await work(cut.file);
    } finally {
      cut.reading--;
      await this.#rest(key, cut);
    }
  }

  /** The call needs its cuts no longer. */
  async release(call: ToolContext) {
    for (const [key, cut] of this.#cuts) {
      if (cut.users.delete(call)) await this.#rest(key, cut);
    }
  }

  async #rest(key: string, cut: Cut) {
    if (cut.reading > 0) return;
    clearTimeout(cut.idle);
    if (cut.users.size === 0) return this.#end(key, cut);
    cut.idle = setTimeout(() => this.#end(key, cut), this.#idleMs).unref();
  }

  async #end(key: string, cut: Cut) {
    if (this.#cuts.get(key) === cut) this.#cuts.delete(key);
    clearTimeout(cut.idle);
    await cut.remove();
  }

  async #make(key: string, piece: Piece, stop: AbortSignal): Promise<Cut> {
    await using steps = new AsyncDisposableStack();
    const folder = steps.use(await this.#needs.scratch("video-sources", "cut"));
    const path = join(folder.path, "source.mp4");
    const programs = { ffmpeg: this.#needs.ffmpeg(), ffprobe: this.#needs.ffprobe() };
    await readUnchanged([{ path: piece.path }], async () =>
      run(programs.ffmpeg, await sourceCutArgs(programs, piece, path, stop), { signal: stop }),
    );
    const file = { path, sec: await localVideoSeconds(path) };
    stop.throwIfAborted();
    const owned = steps.move();
    const cut = {
      file,
      users: new Set<ToolContext>(),
      reading: 0,
      remove: () => owned.disposeAsync(),
    };
    this.#cuts.set(key, cut);
    return cut;
  }

  async end() {
    await this.#making.stopAll();
    await Promise.all(Array.from(this.#cuts, ([key, cut]) => this.#end(key, cut)));
  }
}

async function sourceCutArgs(
  { ffmpeg, ffprobe }: { ffmpeg: string; ffprobe: string },
  { path, span }: Piece,
  out: string,
  signal: AbortSignal,
): Promise<string[]> {
  const cut = span && (await stretchOfFilm(ffmpeg, path, span, signal));
  const colours = await pageColours(ffprobe, path, signal, { keepsSize: true });
  const even = "crop=floor(iw/2)*2:floor(ih/2)*2"; // the encoder takes only even sides
  const look = [...(cut ? [cut.picture] : []), ...colours, even].join();
  // Who changes a film hardly knows what HDR is, and would give it back pale.
  const picture = colours.length > 0 ? inColours("yuv420p", `${look},`) : ["-vf", look];
  return [
    ...["-y", "-v", "error", ...(cut?.seek ?? []), "-i", path],
    ...["-map", "0:v:0", ...picture],
    ...["-map", "0:a:0?", ...(cut ? ["-af", cut.sound] : [])],
    ...["-c:v", "libx264", "-preset", "veryfast", "-crf", "18", "-pix_fmt", "yuv420p"],
    ...["-c:a", "aac", "-b:a", "192k", "-movflags", "+faststart", out],
  ];
}
