import { setAppLocked, type UpdateRequired } from "../core/handle.ts";
import { faultMessage, scoped } from "../core/log.ts";
import { SITE_ORIGIN } from "../core/origins.ts";
import { type Settings, settings } from "../core/settings.ts";
import { application } from "../platform/identity.ts";
import {
  compareVersions,
  type DesktopPolicy,
  readDesktopPolicy,
  readUpdateRequired,
  UPDATE_REQUIRED_STATUS,
} from "./site-policy.ts";

/** What the application offers its pages. It rises with every new need of theirs. */
export const DESKTOP_SHELL_LEVEL = 12;

export const DESKTOP_POLICY_PATH = "/api/desktop/policy";
const POLICY_EVERY_MS = 60 * 60_000;
const POLICY_TIMEOUT_MS = 30_000;
const MAX_RULE_BYTES = 64 * 1024;

/** Every request to the site says by these who asks. */
export const APP_HEADERS = {
  version: "x-tavren-app-version",
  platform: "x-tavren-app-platform",
  shellLevel: "x-tavren-shell-level",
};

export type Fetch = (url: string, init?: RequestInit) => Promise<Response>;
type StoredLock = NonNullable<Settings["updateRequired"]>;

type Needs = {
  version: string;
  platform: string;
  siteOrigin: string;
  fetch: Fetch;
  stored(): StoredLock | undefined;
  store(lock: StoredLock | undefined): void;
  log?(line: string): void;
  policyTimeoutMs?: number;
};

type PolicyAnswer =
  { kind: "ok"; policy: DesktopPolicy } | { kind: "update" } | { kind: "unreachable" };

/**
 * The site may refuse a version of the application, which then has to be updated before it goes on.
 * Only the site's policy says so and takes it back; between the two, nothing else is asked of it.
 */
export class AppRule {
  /** Who asks, for a request that does not come through `fetch`. */
  readonly headers: Record<string, string>;
  #needs: Needs;
  #required: UpdateRequired | null = null;
  #checking: Promise<PolicyAnswer> | undefined;
  #lockListeners = new Set<(required: UpdateRequired | null) => void>();
  #policyListeners = new Set<(policy: DesktopPolicy) => void>();

  constructor(needs: Needs) {
    this.#needs = needs;
    this.headers = {
      [APP_HEADERS.version]: needs.version,
      [APP_HEADERS.platform]: needs.platform,
      [APP_HEADERS.shellLevel]: String(DESKTOP_SHELL_LEVEL),
    };
    const stored = needs.stored();
    if (stored?.refusedVersion === needs.version) {
      const { refusedVersion: _, ...required } = stored;
      this.#required = required;
    } else if (stored) {
      needs.store(undefined);
    }
  }

  mustUpdate(): UpdateRequired | null {
    return this.#required;
  }

  /** Returns a function that ends the listening, as `onPolicy` does. */
  onLock(listener: (required: UpdateRequired | null) => void): () => void {
    this.#lockListeners.add(listener);
    return () => void this.#lockListeners.delete(listener);
  }

  onPolicy(listener: (policy: DesktopPolicy) => void): () => void {
    this.#policyListeners.add(listener);
    return () => void this.#policyListeners.delete(listener);
  }

  /** A request to the site. While it refuses this version, the answer says so without asking it. */
  fetch: Fetch = async (url, init) => {
    if (this.#required) return updateRequiredResponse(this.#required);
    const answer = await this.#needs.fetch(url, this.#withHeaders(init));
    await this.note(answer);
    return answer;
  };

  /** Looks at an answer of the site: a refusal is taken for one when the policy confirms it. */
  async note(answer: Response): Promise<UpdateRequired | null> {
    if (!(await this.refusal(answer))) return null;
    this.#checking ??= this.checkPolicy().finally(() => {
      this.#checking = undefined;
    });
    await this.#checking;
    return this.#required;
  }

  async refusal(answer: Response): Promise<UpdateRequired | null> {
    const { status, url } = answer;
    const { policyTimeoutMs = POLICY_TIMEOUT_MS } = this.#needs;
    if (status !== UPDATE_REQUIRED_STATUS) return null;
    const required = readUpdateRequired(status, await readJson(answer.clone(), policyTimeoutMs));
    if (!required) {
      const asked = URL.parse(url)?.pathname ?? "a request";
      this.#log(`${asked} answered 426 without the site's update rule; not taken as one`);
    }
    return required;
  }

  async checkPolicy(): Promise<PolicyAnswer> {
    const { siteOrigin, policyTimeoutMs = POLICY_TIMEOUT_MS, fetch } = this.#needs;
    const headers = { accept: "application/json" };
    const signal = AbortSignal.timeout(policyTimeoutMs);
    const unreachable = (why: string): PolicyAnswer => {
      this.#log(`the update rule ${why}`);
      return { kind: "unreachable" };
    };

    let answer: Response;
    try {
      answer = await fetch(
        siteOrigin + DESKTOP_POLICY_PATH,
        this.#withHeaders({ headers, signal }),
      );
    } catch (error) {
      return unreachable(`could not be read: ${faultMessage(error)}`);
    }
    const required = await this.refusal(answer);
    if (required) {
      this.#lock(required);
      return { kind: "update" };
    }
    if (!answer.ok) return unreachable(`answered ${answer.status}`);
    const policy = readDesktopPolicy(await readJson(answer, policyTimeoutMs));
    if (!policy) return unreachable("answered something it cannot read");
    if (this.#required) this.#unlock();
    for (const listener of [...this.#policyListeners]) listener(policy);
    return { kind: "ok", policy };
  }

  #withHeaders(init: RequestInit = {}): RequestInit {
    const headers = new Headers(init.headers);
    for (const [name, value] of Object.entries(this.headers)) headers.set(name, value);
    return { ...init, headers };
  }

  #lock(required: UpdateRequired) {
    const { version, store } = this.#needs;
    const wasLocked = this.#required !== null;
    this.#required = required;
    store({ ...required, refusedVersion: version });
    if (wasLocked) return;
    this.#log(
      `this version (${version}) must update to keep working: the site needs ${required.min}`,
    );
    this.#tellLock();
  }

  #unlock() {
    this.#required = null;
    this.#needs.store(undefined);
    this.#log(`the site takes this version (${this.#needs.version}) again`);
    this.#tellLock();
  }

  #tellLock() {
    for (const listener of [...this.#lockListeners]) listener(this.#required);
  }

  #log(line: string) {
    this.#needs.log?.(line);
  }
}

/** The site's refusal, as the application repeats it. */
export function updateRequiredResponse({ error, min, latest, download }: UpdateRequired): Response {
  return Response.json(
    { error, min, latest, download },
    { status: UPDATE_REQUIRED_STATUS, headers: { "cache-control": "no-store" } },
  );
}

/** What an answer says, if it says it briefly and in time. */
async function readJson({ body }: Response, timeoutMs: number): Promise<unknown> {
  const reader = body?.getReader();
  const stop = () => reader?.cancel().catch(() => {});
  const late = setTimeout(stop, timeoutMs);
  const pieces: Uint8Array[] = [];
  let sizeBytes = 0;
  try {
    while (sizeBytes <= MAX_RULE_BYTES) {
      const { value } = (await reader?.read()) ?? {};
      if (!value) return JSON.parse(Buffer.concat(pieces).toString());
      pieces.push(value);
      sizeBytes += value.length;
    }
    stop();
  } catch {
    // it broke off, or is no JSON
  } finally {
    clearTimeout(late);
  }
  return undefined;
}

/** The rule of this process, which outlives it in the settings. Pages are held to it too. */
export function createAppRule(fetch: Fetch): AppRule {
  const rule = new AppRule({
    version: application.version,
    platform: process.platform,
    siteOrigin: SITE_ORIGIN,
    fetch,
    stored: () => settings().get().updateRequired,
    store: (updateRequired) => settings().update({ updateRequired }),
    log: scoped("update-rule").info,
  });
  const hold = (required: UpdateRequired | null) => setAppLocked(required ?? undefined);
  hold(rule.mustUpdate());
  rule.onLock(hold);
  return rule;
}

/** Asks for the site's policy once the page is there and then every hour, and does what it says. */
export function startAppRule(
  rule: AppRule,
  needs: {
    painted: Promise<void>;
    updater: { check(): unknown };
    /** Shows the start page: the editor, or the update page in its place. */
    reopenMainWindow(): void;
    onPolicy(policy: DesktopPolicy): void;
  },
) {
  const { updater, reopenMainWindow, onPolicy } = needs;
  rule.onLock((required) => {
    reopenMainWindow();
    if (required) updater.check();
  });
  rule.onPolicy((policy) => {
    const isBehind = policy.latest && compareVersions(policy.latest, application.version) > 0;
    if (isBehind) updater.check();
    onPolicy(policy);
  });
  if (rule.mustUpdate()) updater.check();
  needs.painted.then(() => rule.checkPolicy());
  setInterval(() => rule.checkPolicy(), POLICY_EVERY_MS).unref();
}
