/*
 * Times two things about the account's program, each next to a plain baseline, and returns medians
 * and ratios as text. The first half writes random bytes where the installer expects the program,
 * lists their digest in a release and asks the installer whether it is installed. The second half
 * puts a runnable program at the same path, installs the shim with a config that points to it and
 * asks both for help. The halves can't change places, since the listed digest belongs to the
 * random bytes.
 */
import { randomBytes } from "node:crypto";
import { mkdir, mkdtempDisposable, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { dreaminaShimFolder, installDreaminaShim } from "../src/generation/dreamina/agent-link.ts";
import { createDreaminaInstaller } from "../src/generation/dreamina/installer.ts";
import { dreaminaPlatform } from "../src/generation/dreamina/releases.ts";
import { DREAMINA_SHIM_CONFIG } from "../src/generation/dreamina/shim.ts";
import { digestOf } from "../src/platform/files/digest.ts";
import { run } from "../src/platform/run.ts";
import { DreaminaStandIn } from "../tests/dreamina/stand-in.ts";
import { mediansMs } from "../tests/medians.ts";

const PROGRAM_BYTES = 50_000_000;
const ROUNDS = 15;

/**
 * Looking whether the account's program of 50 MB is installed against `sha256sum`, and asking it for help
 * through the agents' command against starting Node.js and then the program.
 */
export default async function accountProgram(): Promise<string[]> {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-bench-"));
  const platform = dreaminaPlatform(process.platform, process.arch) ?? "";
  // One signal of ten minutes covers all the programs started here together, not each run by
  // itself.
  const signal = AbortSignal.timeout(600_000);
  const started = (program: string, ...args: string[]) => run(program, args, signal);

  const release = { base: "https://service.example", version: "1", programs: {}, skill: "" };
  const needs = { root: temp.path, download: async () => {}, log: () => {} };
  // This installer serves just to learn the path. No digest can be listed yet, as the file to be
  // hashed has to be written there first.
  const { path } = createDreaminaInstaller({ ...needs, releases: { cn: null, global: release } });
  const program = path("global");
  await mkdir(dirname(program), { recursive: true });
  await writeFile(program, randomBytes(PROGRAM_BYTES));
  const programs = { [platform]: await digestOf(program) };
  const releases = { cn: null, global: { ...release, programs } };
  // `look` reads this variable when it is called, so a repeated look asks the installer that was
  // made last, with whatever that one remembers.
  let installer = createDreaminaInstaller({ ...needs, releases });
  const look = async () => {
    if (!(await installer.installed("global"))) throw new Error("it is not installed");
  };
  const [firstMs = 0, againMs = 0, sumMs = 0] = await mediansMs(
    ROUNDS,
    async () => {
      installer = createDreaminaInstaller({ ...needs, releases });
      await look();
    },
    look,
    () => started("sha256sum", program),
  );

  new DreaminaStandIn(temp.path).install(program);
  const command = join(dreaminaShimFolder(temp.path), "dreamina-canvas");
  await installDreaminaShim(temp.path, process.execPath);
  const config = { binary: program, stateDir: temp.path, gate: { url: "", token: "" } };
  await writeFile(join(temp.path, "tools", DREAMINA_SHIM_CONFIG), JSON.stringify(config));
  const [shimMs = 0, plainMs = 0] = await mediansMs(
    ROUNDS,
    () => started(command, "--help"),
    async () => {
      // The baseline pays for one bare start of Node.js, whose script is just `0`, and then for
      // one start of the program.
      await started(process.execPath, "--eval", "0");
      await started(program, "--help");
    },
  );
  return [
    `looking at a program of 50 MB: ${firstMs.toFixed(1)} ms, again: ${againMs.toFixed(2)} ms`,
    `sha256sum: ${sumMs.toFixed(1)} ms`,
    `ratio: ${(firstMs / sumMs).toFixed(2)}, again: ${(againMs / sumMs).toFixed(3)}`,
    `help through the agents' command: ${shimMs.toFixed(0)} ms`,
    `Node.js and then the program: ${plainMs.toFixed(0)} ms`,
    `ratio: ${(shimMs / plainMs).toFixed(2)}`,
  ];
}
