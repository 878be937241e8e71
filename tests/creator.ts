import { execFileSync } from "node:child_process";
import { createHash } from "node:crypto";
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { readFile } from "node:fs/promises";
import { extname, join } from "node:path";
import { probeWith } from "../src/storage/media/media-facts.ts";
import { createStorage } from "../src/storage/storage.ts";
import { home } from "./own-home.ts";
import { until } from "./processes.ts";

export type Asset = { assetId: string; contentSig: string; label: string };

let studios = 0;

/** A creator's computer with one project. */
export function studio({ videos = "", stateDisk = "" } = {}) {
  const own = join(home, `studio ${++studios}`);
  const root = videos || join(own, "Videos");
  mkdirSync(root, { recursive: true });
  mkdirSync(join(own, "Tavren"), { recursive: true });
  if (stateDisk) symlinkSync(stateDisk, join(own, "Tavren", "projects"));
  writeFileSync(join(own, "user-dirs.dirs"), `XDG_VIDEOS_DIR="${root}"\n`);
  process.env.XDG_CONFIG_HOME = own;
  process.env.XDG_DATA_HOME = join(own, "data");
  const storage = createStorage({ probe });
  const { projects, registry, media } = storage;
  const folder = join(root, "Tavren", "Trip");
  const state = join(own, "Tavren", "projects", "trip");

  return {
    ...storage,
    own,
    root,
    folder,
    state,
    /** Makes a film outside the project, which the editor then lists. */
    async film(color: string): Promise<Asset> {
      const path = join(own, `${color}.mp4`);
      makeFilm(path, color);
      const { contentSig = "" } = await registry.register(path);
      return { assetId: color, contentSig, label: `${color}.mp4` };
    },
    /** Puts a generated film into the media keep. */
    async keep(sig: string, bytes = 1000): Promise<Asset> {
      const part = await media.reserve(sig);
      writeFileSync(part, Buffer.alloc(bytes, sig));
      await media.place(part, { sig, name: "film.mp4", type: "video/mp4", lastModified: 0 });
      return { assetId: sig, contentSig: sig, label: sig };
    },
    async save(localAssets: unknown[], comp: object = {}) {
      const timeline = { title: "Trip", comp, context: { localAssets } };
      await projects.write("trip", "project", JSON.stringify(timeline));
    },
    /** What the editor lists when it opens the project. */
    async open(): Promise<Asset[]> {
      return JSON.parse(String(await projects.read("trip", "project"))).context.localAssets;
    },
    /** Runs a shell command among the project's media. */
    shell(command: string) {
      execFileSync("bash", ["-ec", command], { cwd: join(folder, "media") });
    },
    files: (group = "media") => readdirSync(join(folder, group)).sort(),
    /** Waits for an asset's note, after which nobody looks at its file any more. */
    noted: (path: string) => until(() => existsSync(join(state, "assets", `${path}.json`))),
    manifest: () => JSON.parse(readFileSync(join(state, "project.json"), "utf8")),
    note: (path: string) => JSON.parse(readFileSync(join(state, "assets", `${path}.json`), "utf8")),
  };
}

const ffprobe = probeWith(() => "ffprobe");
const told = new Map<string, ReturnType<typeof ffprobe>>();

/** ffprobe says the same of the same bytes, and isn't asked again. */
async function probe(file: string) {
  const bytes = await readFile(file).catch(() => null);
  if (!bytes) return ffprobe(file);
  const content = createHash("sha256").update(bytes).update(extname(file)).digest("hex");
  const facts = told.get(content) ?? ffprobe(file);
  told.set(content, facts);
  return facts;
}

const films = new Map<string, Buffer>();

/** A film that nobody has changed for a while. Those of one color and length are the same to the byte. */
export function makeFilm(path: string, color: string, seconds = 1) {
  const film = `${color} ${seconds}`;
  const made = films.get(film);
  if (made) writeFileSync(path, made);
  else {
    const source = ["-f", "lavfi", "-i", `color=${color}:size=64x36:duration=${seconds}:rate=5`];
    execFileSync("ffmpeg", ["-v", "error", "-y", ...source, "-c:v", "mpeg4", path]);
    films.set(film, readFileSync(path));
  }
  const then = Date.now() / 1000 - 60;
  utimesSync(path, then, then);
}
