/*
 * Sorts desktop targets into those refused outright, those covered by an earlier grant and those
 * that need a question to the creator. The refusal comes first in buildConfirmDetail, so a grant
 * can't lift it. An answer to a card affects later steps only if recordApproval is called with the
 * id that buildConfirmDetail later reads as ctx.sessionId. Grants live in memory by chat,
 * application key and scope, until revokeHeadedGrants or clearSession removes them.
 */
import { type SkillTaint, UNTAINTED_SESSION } from "../../agents/host/skill-taint.ts";
import type { CardDetail, ToolContext } from "../../agents/tool-server/tool-contract.ts";
import type { ApprovalOption } from "../../core/answers/agents.ts";
import { classifyElementRisk, type ElementFacts } from "./element-risk.ts";
import { asProtected, asTavren, asTerminal } from "./known-apps.ts";
import type { ComputerTarget, GrantScope } from "./target.ts";
import { ComputerTrustError } from "./trust-error.ts";

/**
 * Both allowing options share the kind "allow_once", so recordApproval tells them apart by id.
 * Changing this id changes which answers are kept.
 */
const COMPUTER_ALLOW_SESSION: ApprovalOption = {
  id: "allow_session",
  label: "Allow in this chat",
  kind: "allow_once",
};
const COMPUTER_ALLOW_ONCE: ApprovalOption = {
  id: "allow_once",
  label: "Allow this step",
  kind: "allow_once",
};
const COMPUTER_REJECT: ApprovalOption = {
  id: "reject",
  label: "Do not allow",
  kind: "reject_once",
};

const MANAGED =
  "This browser window is managed by Tavren for authenticated connectors or cloud generation and cannot be accessed via desktop computer tools.";
const OWN = "Tavren Desktop cannot inspect or operate its own application windows.";
/**
 * Tested on the trimmed name. A dash counts only at the start or after a space and before a
 * letter: "Notes --new" matches, "Foo-Bar" doesn't. Slashes match too, so a path is no launch
 * target.
 */
const NO_APPLICATION = /[\r\n;|&`$<>/\\]|(?:^|\s)--?[a-z]/i;
const SCRIPT = /\.(?:sh|bat|cmd|ps1|vbs|js|mjs|py)$/i;

/**
 * Each need is optional. Without ownPids only the current process counts as own, and without the
 * browser needs no process counts as managed.
 */
type Needs = {
  skillTaint?: Pick<SkillTaint, "evaluate">;
  /** The processes of this application, those of its browsers too. */
  ownPids?(): ReadonlySet<number>;
  /** Those of the browsers that it drives for the creator's accounts. */
  managedBrowserPids?(): ReadonlySet<number>;
  /** Where such browsers keep what they know. */
  browserProfilesRootDir?(): string;
  /** With which command a process was started. */
  inspectProcessCommand?(pid: number): Promise<string | null>;
};

type Blocked = { blocked: false } | { blocked: true; reason: string };
type Listed = { pid: number; appName: string; bundleId?: string };

/** Decides which applications, windows and controls agents may touch, and what the creator is asked. */
export class ComputerTrustGate {
  #needs: Needs;
  /** What the creator has allowed for a whole chat, by application. */
  #grantsBySession = new Map<string, Map<string, Set<GrantScope>>>();

  constructor(needs: Needs = {}) {
    this.#needs = needs;
  }

  isTavrenSelf(target: ComputerTarget): boolean {
    // Only a missing ownPids or a nullish answer falls back to this process; an empty set stays
    // empty. A target without a process id can still be recognised by asTavren.
    const own = this.#needs.ownPids?.() ?? new Set([process.pid]);
    return (target.pid !== undefined && own.has(target.pid)) || asTavren(target) !== undefined;
  }

  /**
   * The known process ids are asked first, as that needs no look at the process. Failing that, a
   * process counts as managed when its command line contains the profiles folder. An unknown
   * command counts as not managed.
   */
  async isManagedBrowserPid(pid: number | undefined): Promise<boolean> {
    const { managedBrowserPids, browserProfilesRootDir, inspectProcessCommand } = this.#needs;
    if (pid === undefined || !Number.isInteger(pid) || pid <= 0) return false;
    if (managedBrowserPids?.().has(pid)) return true;
    const profiles = browserProfilesRootDir?.();
    if (!profiles) return false;
    return (await inspectProcessCommand?.(pid))?.includes(profiles) ?? false;
  }

  /** Whether no agent may touch this at all, and why. */
  async isTier1Blocked(
    target: ComputerTarget,
    { allowTavrenPassiveRecord = false } = {},
  ): Promise<Blocked> {
    // Must come before the check for own windows: ownPids also covers the managed browsers, and
    // allowTavrenPassiveRecord would otherwise let them be recorded.
    if (await this.isManagedBrowserPid(target.pid)) return { blocked: true, reason: MANAGED };
    if (this.isTavrenSelf(target)) {
      return allowTavrenPassiveRecord ? { blocked: false } : { blocked: true, reason: OWN };
    }
    const known = asProtected(target);
    if (known === undefined) return { blocked: false };
    const reason = `"${target.appName || known}" is a protected security, credential, or system settings application.`;
    return { blocked: true, reason };
  }

  isTerminalApp(target: ComputerTarget): boolean {
    return asTerminal(target) !== undefined;
  }

  /** Refuses to launch what isn't simply an application with windows. */
  async assertLaunchAllowed(app: string): Promise<void> {
    const name = app.trim();
    const refuse = (why: string) => new ComputerTrustError("SHELL_LAUNCH_BLOCKED", why);
    if (!name) throw refuse("Application name is required for launch.");
    if (NO_APPLICATION.test(name)) {
      throw refuse(
        `Invalid launch target "${name}": launch accepts only a GUI application name or bundle ID without command-line flags or shell operators.`,
      );
    }
    // macOS also finds an application by its folder's name.
    const target = { appName: name.replace(/\.app$/i, ""), bundleId: name };
    // Runs before the terminal check, so a protected application fails with SENSITIVE_APP_BLOCKED.
    // The scope matters only in not being "record_screen", which would let the application itself
    // through.
    await this.assertTargetAllowed(target, "headless");
    // The terminal check sees the name without ".app", the script check the whole name:
    // "Terminal.app" is compared as "Terminal", and "build.sh" is caught by its ending.
    if (this.isTerminalApp(target) || SCRIPT.test(name)) {
      throw refuse(
        `Launching terminal or script interpreter "${name}" via computer_window is blocked.`,
      );
    }
  }

  async assertTargetAllowed(target: ComputerTarget, scope: GrantScope): Promise<void> {
    const allowTavrenPassiveRecord = scope === "record_screen";
    const found = await this.isTier1Blocked(target, { allowTavrenPassiveRecord });
    if (found.blocked) throw new ComputerTrustError("SENSITIVE_APP_BLOCKED", found.reason);
  }

  /** Those windows that agents may know of. The application's own may only be filmed. */
  async filterWindows<Window extends Listed>(
    windows: Window[],
    { forRecording = false } = {},
  ): Promise<Window[]> {
    // The checks run at once and keep the order of the windows, so managed[i] belongs to
    // windows[i]. forRecording lifts only the check for own windows, not this one.
    const managed = await Promise.all(windows.map(({ pid }) => this.isManagedBrowserPid(pid)));
    return windows.filter(
      (window, i) => !managed[i] && (forRecording || !this.isTavrenSelf(window)),
    );
  }

  hasGrant(chatId: string, target: ComputerTarget, scope: GrantScope): boolean {
    const granted = this.#grantsBySession.get(chatId)?.get(normalizeAppKey(target));
    if (!granted) return false;
    // A headed grant covers headless work too, but not the other way round. Other scopes need a
    // grant of their own.
    return granted.has(scope) || (scope === "headless" && granted.has("headed"));
  }

  /** Keeps what the creator has allowed, where that was for the whole chat. */
  recordApproval(
    chatId: string,
    target: ComputerTarget,
    scope: GrantScope,
    optionId: string | undefined,
  ) {
    // A high-stakes action is never remembered, even if the answer was for the whole chat, so the
    // next one asks again.
    const isForChat = optionId === COMPUTER_ALLOW_SESSION.id && scope !== "high_stakes_action";
    if (!isForChat || !chatId) return;
    const apps = this.#grantsBySession.get(chatId) ?? new Map<string, Set<GrantScope>>();
    const key = normalizeAppKey(target);
    this.#grantsBySession.set(chatId, apps.set(key, (apps.get(key) ?? new Set()).add(scope)));
  }

  /**
   * Headless work that was covered only by a headed grant needs a new question after this. With
   * both "headed" and "headless" granted, "headless" remains.
   */
  revokeHeadedGrants(chatId: string) {
    for (const scopes of this.#grantsBySession.get(chatId)?.values() ?? []) scopes.delete("headed");
  }

  clearSession(chatId: string) {
    this.#grantsBySession.delete(chatId);
  }

  /** What the card for a step says, or that it needs none. What nobody can allow fails. */
  async buildConfirmDetail(
    ctx: ToolContext,
    target: ComputerTarget,
    scope: GrantScope,
    { element, action = "click" }: { element?: ElementFacts; action?: string } = {},
  ): Promise<CardDetail> {
    // Throws before any card is built, and before grants are looked at.
    await this.assertTargetAllowed(target, scope);
    const risk = classifyElementRisk(element, action);
    const taint =
      (await this.#needs.skillTaint?.evaluate(ctx).catch(() => null)) ?? UNTAINTED_SESSION;
    const isHighStakes = risk.kind === "high_stakes";
    // A whole display is not treated as a terminal, whatever its name.
    const isTerminal = !target.isDisplay && this.isTerminalApp(target);
    // Such steps pass over existing grants and their card offers no answer for the whole chat. A
    // terminal with an untainted session can still use a grant, though its card is marked as high
    // risk.
    const isForThisStepOnly = isHighStakes || (isTerminal && taint.tainted);
    if (!isForThisStepOnly && this.hasGrant(ctx.sessionId, target, scope)) {
      return { skipConfirm: true };
    }
    const { appName, bundleId, windowTitle } = target;
    return {
      computerUse: {
        scope: isHighStakes ? "high_stakes_action" : scope,
        targetApp: appName || bundleId || "Desktop Application",
        ...(windowTitle && { windowTitle }),
        ...(isHighStakes && { actionLabel: risk.actionLabel }),
        ...((isTerminal || taint.tainted || isHighStakes) && { highRisk: true }),
        ...(taint.primaryBadge && { externalSkill: taint.primaryBadge }),
      },
      options: [
        ...(isForThisStepOnly ? [] : [COMPUTER_ALLOW_SESSION]),
        COMPUTER_ALLOW_ONCE,
        COMPUTER_REJECT,
      ],
    };
  }
}

/** All windows of an application share what is allowed. */
function normalizeAppKey({ appName, bundleId, isDisplay }: ComputerTarget): string {
  // The prefix keeps a display apart from an application of the same name.
  if (isDisplay) return `display:${appName.trim().toLowerCase()}`;
  // The bundle id wins over the name, and case and outer spaces don't count: " Com.Example.Notes "
  // gives "com.example.notes". Targets with neither share one key, and so their grants.
  return (bundleId?.trim() || appName.trim()).toLowerCase() || "unknown-app";
}
