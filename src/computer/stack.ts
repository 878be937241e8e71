/*
 * Wires the runner, the recorder helper, the trust gate and the takeover monitor into a list of
 * tools and three lifecycle hooks. The monitor and the recorder refer to each other: a takeover
 * can finalize a film, and the recorder is given the monitor. Tools and hooks work on the same
 * instances, so what a tool stores for a chat is what the hooks later clear. State is kept by chat
 * id and survives a completed turn; closing the session clears it.
 */
import { join } from "node:path";
import type { SkillTaint } from "../agents/host/skill-taint.ts";
import { asRecord } from "../agents/runtimes/loosely.ts";
import type { LocalTool } from "../agents/tool-server/tool-contract.ts";
import type { Locale } from "../core/locales.ts";
import type { KitNeeds } from "../kits/kit.ts";
import type { Logger } from "../platform/log.ts";
import { AgentDesktopRunner } from "./agent-desktop.ts";
import { downscalePng } from "./downscale-png.ts";
import { ComputerSessionState } from "./element-refs.ts";
import { GeometryGuard } from "./geometry-guard.ts";
import { ComputerPermissionsManager, mapPermState, type Permissions } from "./permissions.ts";
import type { LandingNeeds } from "./recording/land-recording.ts";
import { recorderTools } from "./recording/record-screen.ts";
import { RecorderHelper } from "./recording/recorder-helper.ts";
import { RecorderService } from "./recording/recorder-service.ts";
import { recordingSources } from "./recording/recording-sources.ts";
import { TakeoverMonitor, type TakeoverNeeds } from "./takeover/takeover-monitor.ts";
import { computerTools } from "./tools/computer-tools.ts";
import { runningCommands } from "./trust/running-commands.ts";
import { ComputerTrustGate } from "./trust/trust-gate.ts";

/**
 * Milliseconds for a plain permissions query; the call with --request gets the longer PROMPT_MS.
 */
const ASK_MS = 5000;
const PROMPT_MS = 12_000;

/**
 * The functions here must work without their receiver: the two binary lookups are handed on as
 * bare references, and the monitor takes getCursorPoint and the shortcut functions off its object
 * before calling them.
 */
type Needs = Pick<KitNeeds, "jobs" | "scratch"> &
  LandingNeeds &
  Pick<TakeoverNeeds, "getCursorPoint" | "registerShortcut" | "unregisterShortcut" | "openPill"> & {
    userDataDir: string;
    tempDir: string;
    /** Where the two programs lie that do the work; null where they aren't installed. */
    agentDesktopBin(): string | null;
    recorderBin(): string | null;
    /** Another system than this one, for programs that stand in. */
    platform?: string;
    /** Opens a pane of the system's settings. */
    openExternalUrl(url: string): Promise<void>;
    getLocale(): Locale;
    skillTaint: Pick<SkillTaint, "evaluate">;
    ownPids(): ReadonlySet<number>;
    managedBrowserPids?(): ReadonlySet<number>;
    browserProfilesRootDir(): string;
    log: Logger;
  };

export type ComputerUseStack = {
  /** In the order in which agents see them. */
  tools: LocalTool[];
  onTurnSettled(chatId: string, reason: "completed" | "cancelled" | "failed"): Promise<void>;
  onSessionClosed(chatId: string): Promise<void>;
  shutdown(): Promise<void>;
};

/** Puts together what lets agents see, operate and film other applications. */
export function createComputerUseStack(needs: Needs): ComputerUseStack {
  const { log, platform = process.platform } = needs;
  // Shared by the runner, as its home, and by the file that holds the permissions state.
  const homeDir = join(needs.userDataDir, "agents", "agent-desktop");
  const runner = new AgentDesktopRunner({ binaryPath: needs.agentDesktopBin, homeDir, log });
  const helper = new RecorderHelper({ binaryPath: needs.recorderBin, log });
  const permissions = new ComputerPermissionsManager({
    platform,
    stateFilePath: join(homeDir, "permissions-state.json"),
    openExternalUrl: needs.openExternalUrl,
    ...permissionSources(runner, helper),
  });
  const geometryGuard = new GeometryGuard();
  // The two optional entries are left out altogether when they don't apply, so the gate sees a
  // missing key and not one set to undefined.
  const trustGate = new ComputerTrustGate({
    skillTaint: needs.skillTaint,
    ownPids: needs.ownPids,
    ...(needs.managedBrowserPids && { managedBrowserPids: needs.managedBrowserPids }),
    browserProfilesRootDir: needs.browserProfilesRootDir,
    ...(platform === "darwin" && { inspectProcessCommand: runningCommands() }),
  });
  const takeover = new TakeoverMonitor({
    ...needs,
    // Runs on each trip, whatever its reason, so a lease that ends by "chat_stop" also aborts the
    // runner's session and revokes the chat's headed grants. An ordinary release doesn't come
    // here.
    onTakeover(chatId) {
      runner.abortSession(chatId);
      trustGate.revokeHeadedGrants(chatId);
    },
    // `recorder` is declared further down. That works because the monitor's constructor only
    // stores its callbacks; calling this one before the recorder exists would throw a
    // ReferenceError.
    onStopRecording: (chatId, reason) => void recorder.finalizeSession(chatId, reason),
  });
  const sources = recordingSources({ helper, permissions, trustGate });
  const recorder = new RecorderService({
    ...needs,
    helper,
    sources,
    permissions,
    takeover,
    scratchDir: join(needs.tempDir, "tavren-recorder"),
  });
  // Has to be the instance that the tools get, since onSessionClosed clears a chat's entries in
  // it.
  const sessionState = new ComputerSessionState();
  const shared = { runner, permissions, geometryGuard, trustGate, takeover, downscalePng };
  const scratch = () => needs.scratch("computer", "shot");
  const tools = computerTools(
    { ...shared, recorderHelper: helper, recorderService: recorder, scratch },
    sessionState,
  );

  return {
    tools: [...tools, ...recorderTools({ recorder, sources, trustGate })],

    // A completed turn ends just the chat's film and leaves grants and element state for the next
    // turn. The reason is passed on with a prefix, as in "turn_cancelled".
    async onTurnSettled(chatId, reason) {
      if (reason !== "completed") {
        // Called directly because clearSession reaches the runner only by tripping a lease; work
        // under way without one would otherwise go on.
        runner.abortSession(chatId);
        takeover.clearSession(chatId);
      }
      await recorder.finalizeSession(chatId, `turn_${reason}`);
    },

    // The takeover comes first: a lease still held is tripped, which aborts the runner's session
    // and revokes grants before either is closed or cleared. The film is finalized next, while the
    // runner's session is still open.
    async onSessionClosed(chatId) {
      takeover.clearSession(chatId);
      await recorder.finalizeSession(chatId, "session_closed");
      await runner.closeSession(chatId);
      trustGate.clearSession(chatId);
      geometryGuard.clearSession(chatId);
      sessionState.clearSession(chatId);
    },

    // Tripping a held lease needs the runner, so the monitor stops first and the runner last.
    async shutdown() {
      takeover.shutdown();
      await recorder.shutdown();
      await runner.shutdown();
    },
  };
}

/** Both programs know what the creator has permitted. The recorder is asked first. */
function permissionSources(runner: AgentDesktopRunner, helper: RecorderHelper) {
  // Gives null when the program is missing or the call fails, so callers have one case to handle
  // and no error to catch.
  const ask = async (words: string[], timeoutMs: number): Promise<Permissions | null> => {
    if (!runner.isAvailable()) return null;
    const answer = await runner.exec(words, { skipSession: true, timeoutMs }).catch(() => null);
    const data = answer && asRecord(answer.data);
    return (
      data && {
        accessibility: mapPermState(asRecord(data.accessibility).state),
        screenRecording: mapPermState(asRecord(data.screen_recording).state),
      }
    );
  };
  return {
    // An answer from the helper is taken whole, never merged with the runner's. If the helper is
    // missing or its ping fails, the runner is asked, and if that yields nothing, both states are
    // "unknown".
    async queryPermissions(): Promise<Permissions> {
      const known = helper.isAvailable() ? await helper.ping().catch(() => null) : null;
      if (known) {
        const { accessibility, screenRecording } = known.permissions;
        return {
          accessibility: mapPermState(accessibility),
          screenRecording: mapPermState(screenRecording),
        };
      }
      const unknown = { accessibility: "unknown", screenRecording: "unknown" } as const;
      return (await ask(["permissions"], ASK_MS)) ?? unknown;
    },
    // True only for an explicit "granted"; no answer, a failure or another state counts as false.
    promptAccessibilityOnce: async () =>
      (await ask(["permissions", "--request"], PROMPT_MS))?.accessibility === "granted",
    // Goes through the recorder helper alone, with no fallback to the runner: a missing helper or
    // a failed request gives false.
    promptScreenRecordingOnce: async () =>
      helper.isAvailable() && helper.requestPermission().catch(() => false),
  };
}
