/*
 * Decides whether the desktop can be operated on this platform, and turns what stands in the way
 * into coded errors that tell the creator what to do. On macOS a missing permission first brings
 * up the system's question and later its settings pane, with marks in a JSON file carrying this
 * over restarts. Windows needs no grant but refuses elevated windows, and other platforms are
 * refused outright. What touches the system's permissions comes in through `Needs`, and both kinds
 * of permission share one set of marks per manager.
 */
import { readFile } from "node:fs/promises";
import { dirname } from "node:path";
import { z } from "zod";
import { makeFolders } from "../platform/files/new-files.ts";
import { writeAtomic } from "../platform/files/write-file.ts";
import { CodedError } from "./fault.ts";

const PERMISSION_STATES = ["granted", "denied", "not_granted", "unsupported", "unknown"] as const;
export type PermissionState = (typeof PERMISSION_STATES)[number];
export type Permissions = { accessibility: PermissionState; screenRecording: PermissionState };
type PermissionStatus = Permissions & { platform: string };

const PANES = "x-apple.systempreferences:com.apple.preference.security?Privacy_";
const MAC_SETTINGS_URLS = {
  accessibility: `${PANES}Accessibility`,
  screenRecording: `${PANES}ScreenCapture`,
};
/**
 * Found anywhere in a failure's text and in either case. It has no `g` flag, so `test` keeps no
 * position from one call to the next.
 */
const ELEVATED_FAILURE = /0x80070005|E_ACCESSDENIED|UIPI|elevated/i;

/** What the creator has to grant, by its names in the system, in errors and in the kept marks. */
const KINDS = {
  accessibility: {
    name: "Accessibility",
    code: "PERMISSION_DENIED_ACCESSIBILITY",
    mark: "accessibilityPrompted",
    prompt: "promptAccessibilityOnce",
  },
  screenRecording: {
    name: "Screen Recording",
    code: "PERMISSION_DENIED_SCREEN_RECORDING",
    mark: "screenRecordingPrompted",
    prompt: "promptScreenRecordingOnce",
  },
} as const;
type Kind = keyof typeof KINDS;

type Needs = {
  platform?: string;
  stateFilePath: string;
  queryPermissions(): Promise<Permissions>;
  /** Each shows the system's own question, and tells whether it was granted. */
  promptAccessibilityOnce?(): Promise<boolean>;
  promptScreenRecordingOnce?(): Promise<boolean>;
  /** Opens a pane of the system's settings. */
  openExternalUrl?(url: string): Promise<void>;
};

/**
 * The `catch` sits on each mark and not on the whole object, so a spoilt mark counts as unset
 * without losing the other one.
 */
const isMarked = z.literal(true).optional().catch(undefined);
const Marks = z.object({ accessibilityPrompted: isMarked, screenRecordingPrompted: isMarked });

/** The computer can't be used, and only the creator can change that. */
class ComputerPermissionError extends CodedError {
  override name = "ComputerPermissionError";
  readonly openedSystemSettings: boolean;
  readonly retryable = false;

  constructor(code: string, text: string, { openedSystemSettings = false } = {}) {
    super(code, text);
    this.openedSystemSettings = openedSystemSettings;
  }
}

/**
 * Matches exactly, so "Granted" or a number becomes "unknown". That is not "granted", and so
 * `#ensure` would treat it as missing.
 */
export function mapPermState(state: unknown): PermissionState {
  return PERMISSION_STATES.find((one) => one === state) ?? "unknown";
}

/** Whether the system lets the studio see and operate other applications. */
export class ComputerPermissionsManager {
  #needs: Needs;
  #platform: string;
  /**
   * Keeps the promise and not its result, so that calls at the same time share one object and
   * neither writes over the other's mark. `#loadState` answers `{}` instead of rejecting, so no
   * failure gets stuck here.
   */
  #marks?: Promise<z.infer<typeof Marks>>;

  constructor(needs: Needs) {
    this.#needs = needs;
    this.#platform = needs.platform ?? process.platform;
  }

  get #isSupported(): boolean {
    return this.#platform === "darwin" || this.#platform === "win32";
  }

  async status(): Promise<PermissionStatus> {
    const platform = this.#platform;
    // Windows is queried here too, although the `ensure` methods return there without looking at
    // permissions.
    if (this.#isSupported) return { platform, ...(await this.#needs.queryPermissions()) };
    return { platform, accessibility: "unsupported", screenRecording: "unsupported" };
  }

  ensureAccessibility(): Promise<void> {
    return this.#ensure("accessibility");
  }

  ensureScreenRecording(): Promise<void> {
    return this.#ensure("screenRecording");
  }

  async #ensure(kind: Kind) {
    this.assertSupportedPlatform();
    if (this.#platform === "win32") return; // it has no such permissions
    // Asked afresh each time, as the creator may grant or withdraw the permission while the
    // manager lives.
    const isGranted = async () => (await this.#needs.queryPermissions())[kind] === "granted";
    if (await isGranted()) return;

    const { name, code, mark, prompt } = KINDS[kind];
    // Both functions are taken off the object and called bare, so an implementation that relies on
    // `this` would break.
    const { [prompt]: ask, openExternalUrl } = this.#needs;
    this.#marks ??= this.#loadState();
    const marks = await this.#marks;
    // Where no prompt was supplied, the settings are opened at once and no mark is set.
    const mayAsk = !marks[mark] && ask !== undefined;
    if (mayAsk) {
      // Set without an `await` since the check, so two calls at once can't both ask. It is also
      // written before the question appears, so quitting while that is open still counts as having
      // been asked.
      marks[mark] = true;
      await this.#keep(marks);
      // A prompt that fails counts as a refusal, but the system is queried once more before giving
      // up.
      if ((await ask().catch(() => false)) || (await isGranted())) return;
    } else {
      await openExternalUrl?.(MAC_SETTINGS_URLS[kind]).catch(() => {});
    }
    const pane = `System Settings → Privacy & Security → ${name}`;
    const openedSystemSettings = !mayAsk && openExternalUrl !== undefined;
    const next = openedSystemSettings
      ? `${pane} has been opened; ask the creator to enable Tavren there and then try again.`
      : `Ask the creator to enable Tavren in ${pane}, then try again.`;
    const missing = `Tavren does not have macOS ${name} permission yet.`;
    throw new ComputerPermissionError(code, `${missing} ${next}`, { openedSystemSettings });
  }

  /**
   * A file that is absent, isn't JSON or holds something other than an object gives no marks, as
   * on a first run.
   */
  async #loadState() {
    try {
      return Marks.parse(JSON.parse(await readFile(this.#needs.stateFilePath, "utf8")));
    } catch {
      return {};
    }
  }

  /** Without it, the system's question only comes once more. */
  async #keep(marks: object) {
    const { stateFilePath } = this.#needs;
    const write = async () => {
      await makeFolders(dirname(stateFilePath));
      await writeAtomic(stateFilePath, `${JSON.stringify(marks, null, 2)}\n`);
    };
    // If writing fails, the mark in memory still keeps this manager from asking twice.
    await write().catch(() => {});
  }

  assertSupportedPlatform() {
    if (this.#isSupported) return;
    throw new ComputerPermissionError(
      "UNSUPPORTED_PLATFORM",
      `Desktop computer use is supported on macOS and Windows (current: ${this.#platform}).`,
    );
  }

  /** Windows lets nobody operate what runs as Administrator. */
  assertNotElevatedWindow(appName: string, isElevated: boolean) {
    if (this.#platform !== "win32" || !isElevated) return;
    throw new ComputerPermissionError(
      "ELEVATED_WINDOW_BLOCKED",
      `"${appName}" is running as Administrator and cannot be operated by a normal desktop session. Ask the creator to reopen "${appName}" without Administrator elevation, then try again.`,
    );
  }

  /** The same refusal, where it only showed as a failure of the system. */
  translateNativeError(failure: string, appName: string): ComputerPermissionError | undefined {
    // Gives `undefined` for other platforms and other failures. The error is returned and not
    // thrown, which leaves that to the caller.
    if (this.#platform !== "win32" || !ELEVATED_FAILURE.test(failure)) return;
    const label = appName || "The target application";
    return new ComputerPermissionError(
      "ELEVATED_WINDOW_BLOCKED",
      `"${label}" is running with elevated Administrator privileges and blocked input delivery. Ask the creator to reopen "${label}" normally without Administrator elevation.`,
    );
  }
}
