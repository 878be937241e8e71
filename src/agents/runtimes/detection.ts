/*
 * Turns what an agent's program answers into the listing that is shown for it. detectWith combines
 * a version probe with a sign-in check that its caller passes in, and the two checks here each
 * read one program's status command.
 */
import { askCli } from "./commands.ts";
import type { AgentId, AgentListing } from "./records.ts";
import { probeRuntime, type RuntimeChoice } from "./runtime-choice.ts";

const STATUS_TIMEOUT_MS = 30_000;

/** Whether the creator is signed in to an agent; nothing when that can't be told. */
export type SignedIn = boolean | undefined;

export async function codexSignedIn(
  binary: string,
  env: Record<string, string>,
): Promise<SignedIn> {
  const { code } = await askCli(binary, ["login", "status"], env, STATUS_TIMEOUT_MS);
  // The code is null when the program couldn't start, was ended by a signal or ran out of time,
  // which tells nothing about the sign-in.
  return code === null ? undefined : code === 0;
}

export async function claudeSignedIn(
  binary: string,
  env: Record<string, string>,
): Promise<SignedIn> {
  const { stdout } = await askCli(binary, ["auth", "status"], env, STATUS_TIMEOUT_MS);
  try {
    // Here the printed JSON decides and not the exit code. Output that can't be parsed, or has no
    // boolean there, leaves the answer open.
    const loggedIn = JSON.parse(stdout)?.loggedIn;
    return typeof loggedIn === "boolean" ? loggedIn : undefined;
  } catch {
    return undefined;
  }
}

/** Tells whether an agent is installed, runs and is signed in. */
export async function detectWith(
  id: AgentId,
  name: string,
  { binary, source }: RuntimeChoice,
  isSignedIn: (binary: string) => Promise<SignedIn>,
): Promise<AgentListing> {
  const listing = { id, name, installed: false, embeddable: true };
  if (!binary) {
    const reason = `${name} runtime is not bundled and no ${name} CLI is on PATH`;
    return { ...listing, reason };
  }
  // Both run at once. A sign-in check that fails leaves only signedIn out, while a failed version
  // probe makes the agent count as not installed.
  const [version, signedIn] = await Promise.all([
    probeRuntime(binary),
    isSignedIn(binary).catch(() => undefined),
  ]);
  if (!version.ok) {
    return { ...listing, reason: `${name} runtime (${source}) is not runnable: ${version.error}` };
  }
  return {
    ...listing,
    installed: true,
    version: `${version.version} (${source})`,
    ...(signedIn !== undefined && { signedIn }),
  };
}
