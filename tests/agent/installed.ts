import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { home } from "../own-home.ts";
import { programsFor } from "../processes.ts";
import type { StandIn } from "./agent.ts";

const AGENT = fileURLToPath(new URL("./agent.ts", import.meta.url));

/** The stand-in as a program that the studio takes for an installed agent. */
export function installAgent(presents: StandIn) {
  const program = join(home, "agent");
  // The agent doesn't read its last argument; that puts the home folder into the command line, for
  // `agentsRunning`.
  const script = `#!/bin/sh
[ "$1" = --version ] && echo 1.2.3 && exit
exec "${process.execPath}" "${AGENT}" "${home}"
`;
  writeFileSync(program, script, { mode: 0o755 });
  return { TAVREN_WORKBUDDY_PATH: program, STAND_IN: JSON.stringify(presents) };
}

export const agentsRunning = () => programsFor(home).filter((command) => command.includes(AGENT));
