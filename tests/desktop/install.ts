import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { type Desktop, type DesktopWindow, usualDesktop } from "./desktop.ts";

/**
 * Puts both programs into `folder` that see, operate and film other applications, and a small desktop for
 * them into `home`. They refuse whatever the real ones aren't known to take.
 */
export function installDesktopPrograms(
  folder: string,
  home: string,
  desktop: Desktop = usualDesktop(),
) {
  for (const path of [folder, home]) mkdirSync(path, { recursive: true });
  for (const name of ["agent-desktop", "tavren-recorder"]) {
    const script = join(import.meta.dirname, `${name}.ts`);
    // Tests find what runs by its folder. The studio gives them few seconds, also on a loaded machine.
    const command = `exec nice -n -10 '${process.execPath}' '${script}' '${home}' '${folder}' "$@"`;
    writeFileSync(join(folder, name), `#!/bin/sh\n${command}\n`, { mode: 0o755 });
  }
  const file = join(home, "desktop.json");
  writeFileSync(file, JSON.stringify(desktop));
  const read = (): Desktop => JSON.parse(readFileSync(file, "utf8"));
  return {
    agentDesktop: join(folder, "agent-desktop"),
    recorder: join(folder, "tavren-recorder"),
    read,
    window: (id: string) => read().windows.find((one) => one.id === id) as DesktopWindow,
    element: (ref: string) =>
      read()
        .windows.flatMap(({ elements }) => elements)
        .find((one) => one.ref === ref),
    /** Changes the desktop, as the creator might. */
    change(how: (desktop: Desktop) => void) {
      const changed = read();
      how(changed);
      writeFileSync(file, JSON.stringify(changed));
    },
    /** The commands that agent-desktop has been given, without session and time limits. */
    commands: () => read().commands,
  };
}
