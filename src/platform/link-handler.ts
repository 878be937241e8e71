import { mkdir } from "node:fs/promises";
import { homedir } from "node:os";
import { basename, dirname, isAbsolute, join } from "node:path";
import { readText } from "./files/read-files.ts";
import { writeAtomic } from "./files/write-file.ts";
import { application } from "./identity.ts";
import { run } from "./run.ts";

/** Has the system hand links of a scheme to this application, however it is renewed. */
export async function registerLinks(scheme: string): Promise<void> {
  if (process.platform !== "linux") return; // there an installer says it
  // By the way that this copy was started, and not by the folder that this leads to.
  const program = join(dirname(dirname(process.argv[1] ?? "")), "start");
  const file = join(
    dataFolder(),
    "applications",
    `${application.name.toLowerCase()}-links.desktop`,
  );
  const entry = `[Desktop Entry]
Type=Application
Name=${application.name}
Exec=${quoted(program)} %u
NoDisplay=true
MimeType=x-scheme-handler/${scheme};
`;
  if ((await readText(file)) === entry) return;
  const choice = ["default", basename(file), `x-scheme-handler/${scheme}`];
  await run("xdg-mime", choice, AbortSignal.timeout(60_000));
  // The entry comes last: it says that all is done, and the next start tries again without it.
  await mkdir(dirname(file), { recursive: true });
  await writeAtomic(file, entry);
}

function dataFolder(): string {
  const named = process.env.XDG_DATA_HOME;
  return named && isAbsolute(named) ? named : join(homedir(), ".local", "share");
}

/** The entry's own rules: its text is read once as a text, and once as a command. */
function quoted(path: string): string {
  const argument = path.replaceAll(/["`$\\]/g, "\\$&").replaceAll("%", "%%");
  return `"${argument.replaceAll("\\", "\\\\")}"`;
}
