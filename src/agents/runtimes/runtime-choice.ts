import { access } from "node:fs/promises";
import { dirname, join } from "node:path";
import { baseEnv } from "./agent-env.ts";
import { probeVersion, type VersionProbe } from "./commands.ts";
import type { RuntimeSource } from "./records.ts";
import { findOnPath, resolveLoginPath } from "./search-path.ts";

/** A program's first run may be slow: some systems check it, some programs unpack themselves. */
const FIRST_RUN_TIMEOUT_MS = 60_000;

const CODEX_TRIPLES: Record<string, string> = {
  "darwin-arm64": "aarch64-apple-darwin",
  "darwin-x64": "x86_64-apple-darwin",
  "linux-x64": "x86_64-unknown-linux-musl",
  "linux-arm64": "aarch64-unknown-linux-musl",
  "win32-x64": "x86_64-pc-windows-msvc",
  "win32-arm64": "aarch64-pc-windows-msvc",
};

const PLATFORM_KEY = `${process.platform}-${process.arch}`;
const EXE = process.platform === "win32" ? ".exe" : "";

/** The copy of an agent's program that is run, and where it comes from. */
export type RuntimeChoice =
  { binary: string; source: RuntimeSource } | { binary: null; source: null };

export const NO_RUNTIME: RuntimeChoice = { binary: null, source: null };

export async function ifExists(path: string): Promise<string | null> {
  return access(path).then(
    () => path,
    () => null,
  );
}

/** The folder of a package as a script in this folder would find it. */
export async function resolvePackageDir(folder: string, name: string): Promise<string | null> {
  const found = await ifExists(join(folder, "node_modules", name));
  if (found) return found;
  const parent = dirname(folder);
  return parent === folder ? null : resolvePackageDir(parent, name);
}

/** The Codex program that came with the protocol adapter in this folder. */
export async function bundledCodexBinary(adapterFolder: string): Promise<string | null> {
  const triple = CODEX_TRIPLES[PLATFORM_KEY];
  const found = triple && (await resolvePackageDir(adapterFolder, `@openai/codex-${PLATFORM_KEY}`));
  return found ? ifExists(join(found, "vendor", triple, "bin", `codex${EXE}`)) : null;
}

/** The Claude Code program that came with the protocol adapter in this folder. */
export async function bundledClaudeBinary(adapterFolder: string): Promise<string | null> {
  const name = `@anthropic-ai/claude-agent-sdk-${PLATFORM_KEY}`;
  const found = await resolvePackageDir(adapterFolder, name);
  return found && ifExists(join(found, `claude${EXE}`));
}

/** The program that the creator named, else the one that came with the studio, else an installed one. */
export async function chooseRuntime(
  override: string | undefined,
  bundled: string | null,
  cliName: string,
): Promise<RuntimeChoice> {
  if (override) return { binary: override, source: "override" };
  if (bundled) return { binary: bundled, source: "bundled" };
  const binary = await findOnPath(cliName, await resolveLoginPath());
  return binary ? { binary, source: "path" } : NO_RUNTIME;
}

export async function probeRuntime(binary: string): Promise<VersionProbe> {
  const env = baseEnv(await resolveLoginPath());
  return probeVersion(binary, ["--version"], env, FIRST_RUN_TIMEOUT_MS);
}

/** The newest of the copies that run. */
export async function pickNewestRuntime(
  candidates: RuntimeChoice[],
  probe = probeRuntime,
): Promise<RuntimeChoice> {
  const copies = candidates.filter(
    ({ binary }, index) =>
      binary !== null && candidates.findIndex((one) => one.binary === binary) === index,
  );
  if (copies.length < 2) return copies[0] ?? NO_RUNTIME;

  const probed = await Promise.all(
    copies.map(async (copy) => ({ copy, found: await probe(copy.binary as string) })),
  );
  let newest: { copy: RuntimeChoice; version: RuntimeVersion | null } | undefined;
  for (const { copy, found } of probed) {
    const version = found.ok ? parseRuntimeVersion(found.version) : null;
    if (found.ok && (!newest || compareRuntimeVersion(version, newest.version) > 0)) {
      newest = { copy, version };
    }
  }
  return newest?.copy ?? copies[0] ?? NO_RUNTIME;
}

/** Major, minor and patch, then 1 for a release and 0 for what comes before it. */
export type RuntimeVersion = [major: number, minor: number, patch: number, release: 0 | 1];

export function parseRuntimeVersion(text: string): RuntimeVersion | null {
  const found = /\b(\d+)\.(\d+)\.(\d+)(-[A-Za-z0-9.-]+)?\b/.exec(text);
  if (!found) return null;
  return [Number(found[1]), Number(found[2]), Number(found[3]), found[4] ? 0 : 1];
}

/** Like a sort function: what has no version comes before all that have one. */
export function compareRuntimeVersion(a: RuntimeVersion | null, b: RuntimeVersion | null): number {
  if (!a || !b) return Number(a !== null) - Number(b !== null);
  const differing = a.findIndex((part, index) => part !== b[index]);
  return differing < 0 ? 0 : (a[differing] as number) - (b[differing] as number);
}
