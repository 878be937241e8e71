import { createHash } from "node:crypto";
import { readFileSync, statSync } from "node:fs";
import { mkdir, readFile } from "node:fs/promises";
import { join, relative, resolve } from "node:path";
import { writeAtomic } from "./files/write-file.ts";
import { folder } from "./identity.ts";

/** What decides on a script beside its sources: the bundler's version and settings. */
const SETTINGS = ["package.json", "tsconfig.json"];

/** BUNDLED_SCRIPTS names a folder that many homes share, such as those of the tests. */
const keptIn = () => process.env.BUNDLED_SCRIPTS || join(folder("userData"), "scripts");

type Kept = {
  code: string;
  /** By their paths in the application's folder, what the files held that it was made of. */
  sources: { [path: string]: string };
};

/** What the scripts are made for. */
const FORMS = {
  page: { format: "iife", target: "es2024" },
  node: { platform: "node", format: "esm", target: "node18" },
} as const;
type Form = keyof typeof FORMS;

/** Bundles a module with all that it imports into one script, which takes `given` as its constants. */
export async function bundle(
  file: string,
  given: Record<string, unknown> = {},
  form: Form = "page",
): Promise<string> {
  const constants = Object.entries(given).map(
    ([name, value]) => `const ${name} = ${JSON.stringify(value)};\n`,
  );
  // The bundler is a large program, which would hold up the first window of every start.
  const place = join(keptIn(), `${digest(fromApplication(file))}.json`);
  return constants.join("") + ((await readKept(place)) ?? (await build(file, place, form)));
}

const fromApplication = (file: string) => relative(folder("application"), file);

/** The script as it was bundled before, if it would be the same now. */
async function readKept(place: string): Promise<string | undefined> {
  try {
    const [kept = "", sum] = (await readFile(place, "utf8")).split("\n");
    if (digest(kept) !== sum) return;
    const { code, sources }: Kept = JSON.parse(kept);
    const isSame = Object.entries(sources).every(([path, held]) => digestOf(path) === held);
    return isSame ? code : undefined;
  } catch {
    return; // it was never kept, or can't be read
  }
}

async function build(file: string, place: string, form: Form): Promise<string> {
  const { build } = await import("esbuild");
  const begunAt = Date.now();
  const { outputFiles, metafile } = await build({
    entryPoints: [file],
    absWorkingDir: folder("application"),
    bundle: true,
    write: false,
    metafile: true,
    ...FORMS[form],
    charset: "utf8",
    logLevel: "silent",
  });
  const code = outputFiles[0]?.text ?? "";
  const paths = [...SETTINGS, ...Object.keys(metafile.inputs)];
  const sources = Object.fromEntries(paths.map((path) => [path, digestOf(path)]));
  // What was changed meanwhile may not be what the script was made of.
  const isSettled = paths.every((path) => changedAt(path) < begunAt);
  if (isSettled) keep(place, { code, sources }).catch(() => {}); // the next start bundles it again
  return code;
}

async function keep(place: string, kept: Kept) {
  const text = JSON.stringify(kept);
  await mkdir(join(place, ".."), { recursive: true, mode: 0o700 });
  await writeAtomic(place, `${text}\n${digest(text)}`, { sync: false });
}

function digestOf(path: string): string {
  try {
    return digest(readFileSync(resolve(folder("application"), path)));
  } catch {
    return "";
  }
}

function changedAt(path: string): number {
  return statSync(resolve(folder("application"), path), { throwIfNoEntry: false })?.mtimeMs ?? 0;
}

const digest = (held: string | Buffer) => createHash("sha256").update(held).digest("hex");
