import assert from "node:assert/strict";
import { existsSync, mkdirSync, readdirSync, renameSync, utimesSync, writeFileSync } from "node:fs";
import { mkdtempDisposable, rename, stat } from "node:fs/promises";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import { removeUnfinished } from "../src/platform/files/unfinished.ts";
import { contentSigForFile } from "../src/storage/media/content-signature.ts";
import { LocalMediaRegistry } from "../src/storage/media/media-registry.ts";
import { ProjectFolders } from "../src/storage/project-folders.ts";
import { createPanel } from "../src/storage/project-panel.ts";

export type Listed = { assetId: string; contentSig: string; label: string };

/** In memory where that is possible: thousands of writes need not wait for a disk. */
const PLACE = existsSync("/dev/shm") ? "/dev/shm" : tmpdir();

/** A creator's computer with one project, whose films are short texts: ready in milliseconds. */
export async function lightStudio() {
  const temp = await mkdtempDisposable(join(PLACE, "tavren-light-"));
  const at = (...path: string[]) => join(temp.path, ...path);
  /** Where the project's folder has its media: it may get another name. */
  const media = () => {
    const [name = "Trip"] = existsSync(at("Videos")) ? readdirSync(at("Videos")) : [];
    return at("Videos", name, "media");
  };
  let outside = at("outside");
  for (const made of ["outside", "bin"]) mkdirSync(at(made));
  const clock = { laterMs: 0 };
  const sigs = new Map<string, string>();
  let films = 0;
  let binned = 0;

  const start = () => {
    const registry = new LocalMediaRegistry(at("local-media.json"));
    const projects = new ProjectFolders({
      root: at("Videos"),
      dataRoot: at("projects"),
      async original(sig) {
        const path = (await registry.originalBySig(sig, false))?.path;
        return path === undefined ? null : { ...(await stat(path)), path };
      },
      async register(path) {
        const { contentSig = "", mime, size } = await registry.register(path);
        return { contentSig, mime, size };
      },
      trash: (path) => rename(path, at("bin", `${++binned}`)),
      log: () => {},
      now: () => Date.now() + clock.laterMs,
    });
    return { registry, projects, panel: createPanel(projects) };
  };
  let run = start();

  return {
    get media() {
      return media();
    },
    clock,
    get panel() {
      return run.panel;
    },
    get projects() {
      return run.projects;
    },
    /** The next run of the application. */
    async restart() {
      await run.registry.flush();
      await removeUnfinished(temp.path, Date.now() + 1000);
      run = start();
    },
    /** A film that nobody has changed for a while. Films are hardly ever of one size, and no other studio's. */
    film(path: string, text = basename(temp.path).padEnd(++films + 30, ".")) {
      writeFileSync(path, text);
      const changedSec = Date.now() / 1000 - 60 - ++films;
      utimesSync(path, changedSec, changedSec);
    },
    /** The films outside of the project. */
    outside: () => filesIn(outside),
    /** A film outside of the project, as the editor lists it. */
    async original(name: string): Promise<Listed> {
      const path = join(outside, name);
      this.film(path);
      const { contentSig = "" } = await run.registry.register(path);
      return { assetId: name, contentSig, label: name };
    },
    /** The disk with the films outside of the project is connected again, at another place. */
    moveOutside() {
      const next = at(`outside ${++films}`);
      renameSync(outside, next);
      outside = next;
    },
    /** The creator deletes a file: its inode isn't free as long as it lies in the bin. */
    bin: (file: string) => renameSync(file, at("bin", `${++binned}`)),
    files: () => filesIn(media()),
    sigOf: async (file: string) => (await run.registry.register(file)).contentSig ?? "",

    /** Clips name the content that they show, too. */
    save(localAssets: Listed[], clips: string[] = []) {
      for (const { assetId, contentSig } of localAssets) sigs.set(assetId, contentSig);
      const clipOf = (assetId: string) => ({ assetId, locator: { localSig: sigs.get(assetId) } });
      const comp = { clips: clips.map(clipOf) };
      const timeline = { title: "Trip", comp, context: { localAssets } };
      return run.projects.write("trip", "project", JSON.stringify(timeline));
    },
    async open(): Promise<{ assets: Listed[]; clips: string[] }> {
      const { comp, context } = JSON.parse(String(await run.projects.read("trip", "project")));
      return { assets: context.localAssets, clips: comp.clips.map((one: Listed) => one.assetId) };
    },
    /** Opens the project. What it lists must be what its folder shows, each film once. */
    async openWhole() {
      const opened = await this.open();
      const panel = await run.panel.panel("trip");
      assert.ok(panel && !panel.added && !panel.renamed && !panel.removed);
      const { files, replaced = [] } = panel;
      const originals = new Set(await Promise.all(this.outside().map(contentSigForFile)));
      const listed = new Map(opened.assets.map((one) => [one.assetId, one.contentSig]));
      for (const { path, assetId, sig, offline } of files.filter(({ size }) => size > 0)) {
        assert.ok(!offline || !originals.has(String(sig)), `${path} leads nowhere`);
        assert.equal(listed.get(String(assetId)), sig ?? "none", `${path} is no asset's file`);
        listed.delete(String(assetId));
      }
      // Only what is nowhere else can lack a file. The second asset of a film may do without its own.
      const there = new Set(files.map(({ sig }) => sig));
      for (const [assetId, sig] of listed) {
        assert.ok(!originals.has(sig) || there.has(sig), `${assetId} has no file`);
      }
      assert.deepEqual(await this.open(), opened);
      return { ...opened, files, replaced };
    },
    async [Symbol.asyncDispose]() {
      await run.registry.flush();
      await temp.remove();
    },
  };
}

const filesIn = (folder: string) =>
  readdirSync(folder, { withFileTypes: true, recursive: true })
    .filter((one) => !one.isDirectory() && !one.name.startsWith("."))
    .map((one) => join(one.parentPath, one.name));
