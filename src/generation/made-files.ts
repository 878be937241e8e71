import { readdir, stat } from "node:fs/promises";
import { basename, join } from "node:path";

const MADE_FILES = {
  image: /\.(png|jpe?g|webp)$/i,
  video: /\.(mp4|mov|webm)$/i,
};
const MADE_MAX = 4;

type MadeFile = { path: string; at: number };
type Kind = keyof typeof MADE_FILES;

/** The files of a kind that came into a folder since a time, or into one right below it. */
export async function madeSince(folder: string, since: number, kind: Kind): Promise<MadeFile[]> {
  const top = await entriesOf(folder);
  const folders = top.filter((entry) => entry.isDirectory());
  const below = await Promise.all(folders.map(({ name }) => entriesOf(join(folder, name))));
  const files = await Promise.all(
    [...top, ...below.flat()]
      .filter((entry) => entry.isFile() && MADE_FILES[kind].test(entry.name))
      .map(async ({ parentPath, name }) => {
        const path = join(parentPath, name);
        return {
          path,
          at: await stat(path).then(
            ({ mtimeMs }) => mtimeMs,
            () => 0,
          ),
        };
      }),
  );
  return files.filter(({ at }) => at >= since);
}

/**
 * Which of the files in its folder an agent has made: all agents of a project work in the same one. Those
 * that were there `before` are others', and if its last words name some, only these are meant.
 */
export function madeBy(said: string, found: MadeFile[], before: MadeFile[]): string[] {
  const isOld = ({ path, at }: MadeFile) =>
    before.some((one) => one.path === path && one.at === at);
  const made = found.filter((file) => !isOld(file)).sort((a, b) => b.at - a.at);
  const named = made.filter(({ path }) => isNamedIn(said, basename(path)));
  return (named.length > 0 ? named : made).slice(0, MADE_MAX).map(({ path }) => path);
}

async function entriesOf(folder: string) {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  return entries.filter(({ name }) => !name.startsWith("."));
}

/** "cat.png" isn't meant by "wildcat.png". */
const isNamedIn = (text: string, name: string) =>
  new RegExp(`(?<![\\w.-])${name.replace(/\W/g, "\\$&")}(?!\\w)`).test(text);
