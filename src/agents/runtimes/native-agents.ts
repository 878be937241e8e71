/*
 * Builds the specs by which WorkBuddy, Gemini and Antigravity are found, started and listed, and
 * two of them installed. Each spec has a function that chooses the program: a path from the
 * agent's environment variable goes first, then come the copies found on the machine. Starting and
 * detecting both call it anew, and no choice is kept here in between. What all three share comes
 * from nativeAgent, and agySpec adds what Gemini and Antigravity have in common.
 */
import { homedir } from "node:os";
import { join } from "node:path";
import { SAY_FAULT } from "../../platform/powershell.ts";
import { type AgentPaths, baseEnv, pathFor } from "./agent-env.ts";
import { detectWith } from "./detection.ts";
import type { AgentListing, AgentSpec, LoginCommand, RuntimeSource } from "./records.ts";
import {
  ifExists,
  NO_RUNTIME,
  pickNewestRuntime,
  probeRuntime,
  type RuntimeChoice,
} from "./runtime-choice.ts";
import { findOnPath, resolveLoginPath } from "./search-path.ts";
import { TAVREN_MCP_NAME } from "./tool-permission.ts";

// Agents whose own programs speak the protocol. Each of them works in one session per process.

type Overrides = { platform?: string; home?: string; searchPath?: string };
type InstallScripts = { unix: string; windows: string };

/** The vendors' own, as their documentation names them. */
const WORKBUDDY_SCRIPTS: InstallScripts = {
  unix: "https://copilot.tencent.com/cli/install.sh",
  windows: "https://copilot.tencent.com/cli/install.ps1",
};
const ANTIGRAVITY_SCRIPTS: InstallScripts = {
  unix: "https://antigravity.google/cli/install.sh",
  windows: "https://antigravity.google/cli/install.ps1",
};

/** The newest copy of a program, on the search path or where its installer puts it. */
async function installedRuntime(
  program: string,
  { platform = process.platform, home = homedir(), searchPath }: Overrides,
): Promise<RuntimeChoice> {
  const { LOCALAPPDATA } = process.env;
  const ownFolder = join(home, ".local", "bin");
  // For "codebuddy" on Windows these are codebuddy\bin\codebuddy.exe under LOCALAPPDATA, left out
  // when that isn't set, and .local\bin\codebuddy.exe under the home folder. Elsewhere it is only
  // .local/bin/codebuddy.
  const places =
    platform === "win32"
      ? [
          ...(LOCALAPPDATA ? [join(LOCALAPPDATA, program, "bin", `${program}.exe`)] : []),
          join(ownFolder, `${program}.exe`),
        ]
      : [join(ownFolder, program)];
  // The login path is resolved only when no search path was handed in. A copy can turn up twice,
  // if its folder is on the search path as well.
  const found = await Promise.all([
    findOnPath(program, searchPath ?? (await resolveLoginPath())),
    ...places.map(ifExists),
  ]);
  // Copies from the fixed folders are labelled "path" too, and that label shows up in the reason
  // when a copy can't run.
  return pickNewestRuntime(asChoices(found, "path"));
}

/**
 * Places without a copy are dropped: [null, "/a/agy"] gives one choice, and nothing found gives an
 * empty list.
 */
function asChoices(found: (string | null)[], source: RuntimeSource): RuntimeChoice[] {
  return found.flatMap((binary) => (binary ? [{ binary, source }] : []));
}

/** Runs the vendor's install script, as a creator would from a terminal. */
function installCommand(
  scripts: InstallScripts,
  env: Record<string, string>,
  platform: string = process.platform,
): LoginCommand {
  if (platform !== "win32") {
    // Without pipefail the status would be that of bash alone, which ends with 0 on empty input,
    // so a failed download would pass for an installation. The -f makes curl fail on an HTTP error
    // instead of handing the error page to bash.
    const args = ["-o", "pipefail", "-c", `curl -fsSL ${scripts.unix} | bash`];
    return { command: "/bin/bash", args, env };
  }
  const { SystemRoot } = process.env;
  // Without SystemRoot the bare name is left, to be found through the search path.
  const folder = SystemRoot ? `${SystemRoot}\\System32\\WindowsPowerShell\\v1.0\\` : "";
  const script = `${SAY_FAULT}\nirm ${scripts.windows} | iex`;
  // The creator's profile isn't loaded and nothing can stop to ask a question, as nobody is there
  // to answer it.
  const args = ["-NoLogo", "-NoProfile", "-NonInteractive", "-Command", script];
  return { command: `${folder}powershell.exe`, args, env };
}

/** What these agents have in common. */
function nativeAgent(
  paths: AgentPaths,
  missing: string,
  choose: () => Promise<RuntimeChoice>,
): Pick<AgentSpec, "script" | "mcpName" | "isolateSessions" | "command" | "env"> {
  // The script may stay empty because a launcher that gets a command doesn't run it.
  return {
    script: "",
    mcpName: TAVREN_MCP_NAME,
    isolateSessions: true,
    async command() {
      // Chosen at each start, so the path may differ from the one that detection saw.
      const { binary } = await choose();
      if (!binary) throw new Error(missing);
      return binary;
    },
    // A function rather than a value: the search path is worked out again whenever the environment
    // is asked for.
    env: async () => baseEnv(await pathFor(paths)),
  };
}

export function workbuddySpec(paths: AgentPaths, overrides: Overrides = {}): AgentSpec {
  const missing = "The WorkBuddy CLI is not installed";
  const choose = async (): Promise<RuntimeChoice> => {
    // Read at each call, and an empty value counts as unset. A path given here wins without a look
    // at whether it exists; detection finds that out when it probes it.
    const override = process.env.TAVREN_WORKBUDDY_PATH;
    if (override) return { binary: override, source: "override" };
    return installedRuntime("codebuddy", overrides);
  };
  // Kept under a name of its own because the installation below needs the same environment.
  const native = nativeAgent(paths, missing, choose);

  return {
    ...native,
    id: "workbuddy",
    name: "WorkBuddy",
    args: ["--acp"],
    instructionFile: "CODEBUDDY.md",
    plan: { mode: { plan: "plan", edit: "bypassPermissions" } },

    // A copy that fails its probe is listed as not installed, yet installable, just like a missing
    // one. Only the reason differs: it names where the copy came from and what went wrong.
    async detect(): Promise<AgentListing> {
      const listing = { id: "workbuddy", name: "WorkBuddy", embeddable: true } as const;
      const { binary, source } = await choose();
      if (!binary) return { ...listing, installed: false, installable: true, reason: missing };
      const version = await probeRuntime(binary);
      if (version.ok) return { ...listing, installed: true };
      const reason = `WorkBuddy runtime (${source}) is not runnable: ${version.error}`;
      return { ...listing, installed: false, installable: true, reason };
    },

    // Without an override the platform is undefined here, so installCommand falls back to that of
    // the process.
    install: async () => installCommand(WORKBUDDY_SCRIPTS, await native.env(), overrides.platform),

    // Keeps the two account methods, "internal" before "external" whatever order they came in:
    // external, other, internal becomes internal, external. If neither is offered the list stays
    // as it was, so that some way to sign in is left.
    filterAuthMethods(methods) {
      const accounts = ["internal", "external"].flatMap((id) =>
        methods.filter((method) => method.id === id),
      );
      return accounts.length > 0 ? accounts : methods;
    },
  };
}

/** Gemini and Antigravity come with the same program. */
function agySpec(
  paths: AgentPaths,
  about: { id: "gemini" | "antigravity"; name: string; missing: string; installable?: true },
  choose: () => Promise<RuntimeChoice>,
): AgentSpec {
  const { id, name, missing, installable } = about;
  return {
    ...nativeAgent(paths, missing, choose),
    id,
    name,
    args: ["acp"],
    signInOnStart: true,
    plan: { mode: { plan: "plan", edit: "default" } },

    async detect() {
      const choice = await choose();
      if (choice.binary) return detectWith(id, name, choice, async () => undefined);
      const listing = { id, name, installed: false, embeddable: true, reason: missing };
      // The key is left out altogether for an agent that can't be installed from here.
      return installable ? { ...listing, installable } : listing;
    },
  };
}

export function geminiSpec(paths: AgentPaths): AgentSpec {
  // The const assertion keeps the id a literal, which agySpec's parameter demands.
  const about = { id: "gemini", name: "Gemini", missing: "Gemini is not installed" } as const;
  return agySpec(paths, about, async () => {
    const override = process.env.TAVREN_GEMINI_PATH;
    if (override) return { binary: override, source: "override" };
    // Elsewhere only the environment variable can name a program, so without it Gemini counts as
    // not installed.
    if (process.platform !== "darwin") return NO_RUNTIME;
    // The app may be installed for everyone or for one user; if both copies are there, the newest
    // is picked.
    const copies = ["/Applications", join(homedir(), "Applications")].map((folder) =>
      ifExists(join(folder, "Gemini.app", "Contents", "Helpers", "agy")),
    );
    return pickNewestRuntime(asChoices(await Promise.all(copies), "vendor-app"));
  });
}

export function antigravitySpec(paths: AgentPaths, overrides: Overrides = {}): AgentSpec {
  const about = {
    id: "antigravity",
    name: "Antigravity",
    missing: "The Antigravity CLI is not installed",
    installable: true,
  } as const;
  // Named before it is returned, as the installation takes its environment from it.
  const spec = agySpec(paths, about, async () => {
    const override = process.env.TAVREN_ANTIGRAVITY_PATH;
    if (override) return { binary: override, source: "override" };
    return installedRuntime("agy", overrides);
  });
  const install = async () =>
    installCommand(ANTIGRAVITY_SCRIPTS, await spec.env(), overrides.platform);
  return { ...spec, install };
}
