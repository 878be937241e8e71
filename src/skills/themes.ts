/*
 * Lists the themes among the packages of a source, and sets one out in a workspace for an agent to
 * read. `place` writes the theme's text first, then the files of its methods, then whatever else
 * the package has, and returns the paths together with the methods and colours found in the front
 * matter. The source may fail at any step: a missing SKILL.md is the one gap that stops the work,
 * while other files that can't be read are skipped.
 */
import { join, posix } from "node:path";
import type { PlacedTheme, ThemeMethod } from "../agents/host/skill-services.ts";
import { writeFresh } from "../agents/runtimes/write-fresh.ts";
import { packageTheme, themePackage } from "../core/skill-names.ts";
import { splitFrontmatter } from "./front-matter.ts";
import { plainPath } from "./plain-path.ts";
import { METHOD_KEYS, themeColourRoles, themeMethods } from "./theme-text.ts";

const THEMES_DIR = ".tavren/themes";

/** The packages among which themes are. */
export type ThemeSource = {
  /** Brings them up to date when they are old, and `sync` does in any case. */
  ensure(): Promise<unknown>;
  sync(): Promise<unknown>;
  names(): Promise<string[]>;
  read(path: string): Promise<Buffer | null>;
  files(name: string): Promise<string[]>;
};

export class ThemeMissing extends Error {
  override name = "ThemeMissing";
  theme: string;

  constructor(theme: string) {
    super(`the theme ${theme} this video is made in could not be read from Tavren`);
    this.theme = theme;
  }
}

/** The looks in which a video can be made. */
export class Themes {
  #source: ThemeSource;

  constructor(source: ThemeSource) {
    this.#source = source;
  }

  async list({ fresh = false }: { fresh?: boolean } = {}): Promise<string[]> {
    // These are called without their object, so a source's methods must not depend on `this`.
    const { ensure, sync, names } = this.#source;
    await (fresh ? sync() : ensure()).catch(() => {}); // there are those that are stored
    const packages = await names().catch(() => []);
    return packages
      .map(packageTheme)
      .filter((theme) => theme !== null)
      .sort();
  }

  /** Sets out a theme in a workspace, with the colours that the creator picked for it. */
  async place(workspace: string, name: string, picked?: string[] | null): Promise<PlacedTheme> {
    const own = themePackage(name);
    // Comes before any write, so a theme that can't be found leaves the workspace untouched.
    const raw = String(await this.#text(name));
    const folder = await plainPath(workspace, THEMES_DIR);
    const file = join(folder, `${name}.md`);
    const text = splitFrontmatter(raw).body;
    await writeFresh(file, `${text}\n`);

    const said = themeMethods(raw);
    const methods: ThemeMethod[] = [];
    // The order of `METHOD_KEYS` decides the order of the result, whatever order the theme has.
    // Keys outside it are ignored here.
    for (const key of METHOD_KEYS) {
      const word = said.get(key);
      if (word === undefined) continue;
      if (!word.startsWith("./")) {
        methods.push({ key, skill: word });
        continue;
      }
      const method = await this.#read(`${own}/${word.slice(2)}`);
      // A method whose file can't be read is dropped, so an agent is never sent to a file that was
      // not written.
      if (!method) continue;
      const path = join(folder, `${name}.${key}.md`);
      await writeFresh(path, `${splitFrontmatter(String(method)).body}\n`);
      methods.push({ key, file: path });
    }

    const roles = themeColourRoles(raw);
    // An empty choice counts as none, and the copy keeps later changes to the caller's array out
    // of the result.
    const colours = { roles, picked: picked?.length ? [...picked] : null };
    // Passes every method the theme names, even those ignored above, so that their files are not
    // set out as extras.
    const files = await this.#placeFiles(workspace, name, [...said.values()]);
    return {
      name,
      file,
      text,
      methods,
      ...(files.length > 0 && { folder: { dir: join(folder, name), files } }),
      ...((roles.length > 0 || colours.picked) && { colours }),
    };
  }

  async #text(name: string): Promise<Buffer> {
    const path = `${themePackage(name)}/SKILL.md`;
    const stored = await this.#read(path);
    if (stored) return stored;
    // A failed sync is let pass, because the second read decides whether the theme is missing.
    await this.#source.sync().catch(() => {});
    const fetched = await this.#read(path);
    if (!fetched) throw new ThemeMissing(name);
    return fetched;
  }

  #read(path: string): Promise<Buffer | null> {
    // A read that fails and a file that isn't there look the same to callers: both are null.
    return this.#source.read(path).catch(() => null);
  }

  /** Sets out what else is in a theme's package, and gives its paths in there. */
  async #placeFiles(workspace: string, name: string, methods: string[]): Promise<string[]> {
    const own = themePackage(name);
    const ownMethods = methods.filter((word) => word.startsWith("./")).map((word) => word.slice(2));
    const leftOut = ["", "SKILL.md", "VERSION", ...ownMethods];
    const isHidden = (path: string) => path.split("/").some((part) => part.startsWith("."));
    // Paths lose the package name and the slash after it: creative-style-noir/fonts/a.txt becomes
    // fonts/a.txt. A path with nothing after that prefix becomes empty, which `leftOut` holds too.
    const paths = (await this.#source.files(own).catch(() => []))
      .map((path) => path.slice(own.length + 1))
      .filter((path) => !leftOut.includes(path) && !isHidden(path))
      .sort();
    const placed: string[] = [];
    for (const path of paths) {
      const bytes = await this.#read(`${own}/${path}`);
      // An empty file is still a buffer and passes this check, so it is set out like the others.
      if (!bytes) continue;
      // Asked anew for each file, since a subfolder on its way may be a link. For a file at the
      // top, `dirname` gives a dot, which the join drops.
      const folder = await plainPath(workspace, posix.join(THEMES_DIR, name, posix.dirname(path)));
      await writeFresh(join(folder, posix.basename(path)), bytes);
      placed.push(path);
    }
    return placed;
  }
}
