import { stat } from "node:fs/promises";
import { basename, dirname, join, relative } from "node:path";
import { entriesIn } from "../../platform/files/read-files.ts";
import { reach } from "./reach-file.ts";

/** How long it is remembered where the files of a folder may be. */
const RECENT_MS = 10_000;
/** After so many looks for a folder's files in vain, only the places are tried where others were found. */
const MOST_IN_VAIN = 1000;
const MOST_HEARD_OF = 20;
/** So far above a film's folder lies what a camera's card was copied to, as "Friday/PRIVATE/M4ROOT/CLIP". */
const CARD_LEVELS = 3;
/** So many folders are looked through for films that got other names as their folder got one. */
const MOST_LOOKED_THROUGH = 3;

type Move = { from: string; to: string; changedMs: number; isSure?: boolean };
/**
 * The folders that may be a missing one under another name, those first in which files were found. Those
 * `changed` last may have new names inside, too.
 */
type Search = { moves: Move[]; changed: Move[]; inVain: number };

/**
 * Finds files again whose folder, or one above it, has another name now. So it is with all on a disk that is
 * connected again and gets another place.
 */
export class MovedFiles {
  #searches = new Map<string, Promise<Search>>();
  #since = Number.NEGATIVE_INFINITY;
  /** Moves that single files have shown, the latest first. */
  #heardOf: { from: string; to: string }[] = [];

  /** A file that has gone from one place is at another: what lay around it may have gone there, too. */
  hear(formerPath: string, path: string) {
    let [from, to] = [dirname(formerPath), dirname(path)];
    while (basename(from) && basename(from) === basename(to))
      [from, to] = [dirname(from), dirname(to)];
    const others = this.#heardOf.filter((move) => move.from !== from || move.to !== to);
    this.#heardOf = [{ from, to }, ...others].slice(0, MOST_HEARD_OF);
  }

  /**
   * Where a file lies now; `isIt` tells the very file from others of its name, and `findNear` finds it where it
   * got another name or was sorted into a folder besides.
   */
  async find(
    path: string,
    isIt: (path: string) => Promise<boolean>,
    findNear: (path: string, mostFolders?: number) => Promise<string | null> = async () => null,
  ): Promise<string | null> {
    if (performance.now() - this.#since > RECENT_MS) {
      this.#searches.clear();
      this.#since = performance.now();
    }
    for (const { from, to } of this.#heardOf) {
      const isThere = await reach(to).then(
        () => true,
        () => false,
      );
      if (!isThere) continue;
      // What came from several cards is often put into one folder.
      const inside = relative(from, path);
      const isInside = !inside.startsWith("..");
      for (const place of isInside ? [inside, basename(path)] : [basename(path)]) {
        const file = join(to, place);
        if (await isIt(file).catch(() => false)) return file;
      }
      const near = isInside ? await findNear(join(to, inside)) : null;
      if (near) return near;
    }
    const search = await this.#searchFor(dirname(path));
    for (const move of [...search.moves]) {
      if (!move.isSure && search.inVain >= MOST_IN_VAIN) break;
      const file = move.to + path.slice(move.from.length);
      if (await isIt(file).catch(() => false)) {
        if (!move.isSure) search.moves = [move, ...search.moves.filter((one) => one !== move)];
        move.isSure = true;
        this.hear(path, file);
        return file;
      }
      search.inVain++;
    }
    for (const { from, to } of search.changed) {
      // Beside a shoot that was put away may lie a whole library, on a slow disk.
      const file = await findNear(to + path.slice(from.length), 1);
      if (file) this.hear(path, file);
      if (file) return file;
    }
    return null;
  }

  #searchFor(folder: string): Promise<Search> {
    const search = this.#searches.get(folder) ?? this.#begin(folder);
    this.#searches.set(folder, search);
    return search;
  }

  async #begin(folder: string): Promise<Search> {
    const above = dirname(folder);
    // What lay in a folder that has gone went with it: all of it is looked for together.
    if (above !== folder && !(await isFolder(above))) return this.#searchFor(above);
    // Where a disk or a card's copy was, an empty folder, another disk or the next card may be now.
    const levels: Move[][] = [];
    for (let at = folder; levels.length <= CARD_LEVELS; at = dirname(at)) {
      levels.push(await movesOf(at));
      if (dirname(at) === at) break;
    }
    const [beside = [], besideAbove = [], ...upper] = levels;
    // A project whose folder was put away has an empty one again.
    const inside = [await placesInside(beside), beside, await placesInside(besideAbove)];
    const moves = [...inside, besideAbove, ...upper].flat();
    const latest = beside.toSorted((a, b) => b.changedMs - a.changedMs);
    const changed = (await isFolder(folder)) ? [] : latest.slice(0, MOST_LOOKED_THROUGH);
    return { moves, changed, inVain: 0 };
  }
}

/** From a folder to each one beside it. */
async function movesOf(folder: string): Promise<Move[]> {
  const above = dirname(folder);
  if (above === folder) return thatAnswer(otherLetters(folder));
  if (dirname(above) === above) return []; // beside the top folders lie the system's own
  const items = await entriesIn(above).catch(() => []);
  const places = items
    .filter((item) => item.isDirectory() && !/^[.$]/.test(item.name))
    .filter(({ name }) => name !== basename(folder))
    .map(({ name }) => ({ from: folder, to: join(above, name) }));
  return thatAnswer(places.slice(0, MOST_IN_VAIN));
}

/** A disk of Windows may have another letter each time that it is connected. */
function otherLetters(disk: string) {
  const letters = process.platform === "win32" ? "DEFGHIJKLMNOPQRSTUVWXYZ" : "";
  const places = Array.from(letters, (letter) => ({ from: disk, to: `${letter}:\\` }));
  return places.filter(({ to }) => to !== disk);
}

/** To the folders of its name that lie inside those beside it, where creators put things in order. */
async function placesInside(beside: Move[]): Promise<Move[]> {
  return thatAnswer(beside.map(({ from, to }) => ({ from, to: join(to, basename(from)) })));
}

/** Those whose places are there. One may be a disk that doesn't answer. */
async function thatAnswer(moves: Omit<Move, "changedMs">[]): Promise<Move[]> {
  const found = await Promise.allSettled(moves.map(({ to }) => reach(to)));
  return moves.flatMap((move, i) => {
    const one = found[i];
    return one?.status === "fulfilled" ? { ...move, changedMs: one.value.ctimeMs } : [];
  });
}

async function isFolder(path: string): Promise<boolean> {
  return (await stat(path).catch(() => null))?.isDirectory() ?? false;
}
