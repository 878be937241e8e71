/*
 * Opens an account's page in its own profile, lets the creator sign in there, and later tells
 * whether that session still holds. Both paths load the platform's document, acquire a target from
 * the profile manager and weigh the same evidence: a login challenge speaks against a session, a
 * named cookie with a value or a certain element on the page speaks for it. Signing in repeats
 * that look until it succeeds, time runs out or the creator cancels, while checking looks once and
 * leaves a visible page alone.
 */
import { sliceUtf16Safe } from "../../platform/files/file-names.ts";
import type { ElementLocator, PlatformAdapter } from "../adapters/adapter-document.ts";
import type { BrowserProfile } from "../profiles/browser-profile.ts";
import type { DefaultProfileManager } from "../profiles/profile-manager.ts";
import {
  detectActiveChallenge,
  evaluateLocatorPresenceOrRead,
} from "../publishing/page-reading.ts";
import type { BrowserTarget } from "../tools/browser-target.ts";
import type { ConnectorAuth } from "./connector-auth.ts";

/** How long a creator has for what only they can do. */
export const DEFAULT_HANDOFF_TIMEOUT_MS = 10 * 60_000;
const LOOK_EVERY_MS = 1200;
const COOKIES_MS = 5000;
const NAME_LENGTH = 60;

type Needs = {
  adapters: { getPublishAdapter(platform: string): Promise<PlatformAdapter | null> };
  /** It is made after this. */
  getProfiles(): DefaultProfileManager;
  pollIntervalMs?: number;
  handoffTimeoutMs?: number;
};

/** Signs accounts in as their platforms' documents say. */
export function createDeclarativeConnectorAuthAdapter(needs: Needs): ConnectorAuth {
  const { adapters, pollIntervalMs = LOOK_EVERY_MS } = needs;
  const { handoffTimeoutMs = DEFAULT_HANDOFF_TIMEOUT_MS } = needs;
  const waitUntil = "domcontentloaded";

  return {
    async connectInteractive({ platform, accountId, transport, unattachedAuth, signal }) {
      const document = await adapters.getPublishAdapter(platform);
      if (!document) throw new Error(`unsupported_platform: ${platform}`);
      const { allowedDomains, urls, authCheck } = document;
      const profiles = needs.getProfiles();
      const profile = { tier: "connector", platform, accountId } satisfies BrowserProfile;
      // Both conditions are needed: with another transport `unattachedAuth` has no effect, and the
      // sign-in happens in the driven window.
      const isByHand = transport === "chrome-cdp" && unattachedAuth === true;
      if (isByHand) {
        const { loginUrl } = urls;
        const { outcome } = await profiles.runUnattachedChromeAuth({ profile, loginUrl, signal });
        // Any other outcome goes on to the check below, so a finished sign-in by hand is still
        // tested on the page before the account counts as connected.
        if (outcome === "cancelled" || outcome === "timed_out") {
          throw new Error(`sign_in_${outcome}: account sign-in did not complete`);
        }
      }
      const reason = "login_required";
      // After a sign-in by hand the target may stay hidden, since the creator has had a window
      // already. Otherwise it must be visible from the start and carries the reason for the
      // handoff.
      const target = await profiles.acquireTarget({
        profile,
        transport,
        allowedDomains,
        requiresVisible: !isByHand,
        ...(!isByHand && { initialHandoffReason: reason }),
        signal,
      });
      const { cdp, surface } = target;
      // By hand, the home page shows whether the session took hold. Otherwise the creator needs
      // the login page.
      await cdp.navigate(isByHand ? urls.accountHomeUrl : urls.loginUrl, { waitUntil, signal });
      // Closes the target first and returns the error rather than throwing it, so that `throw
      // await giveUp(...)` visibly ends the branch at the call.
      const giveUp = async (how: string) => {
        await target.close();
        return new Error(`sign_in_${how}: account sign-in was not completed`);
      };
      // A profile that still holds a session skips the handoff altogether.
      if (!(await isSignedIn(target, document, signal))) {
        // The creator has closed the window while the page was still loading.
        if (surface.isRefused?.()) throw await giveUp("creator_cancelled");
        await surface.showForHandoff({ reason, bannerKey: "workbench.signInBanner" });
        // A launched browser has no other way to cancel than to close it.
        const gone = new AbortController();
        const stopListening = cdp.onDetached(() => gone.abort());
        // A detach that came before the listener was added would go unheard, and the wait would
        // then last until its timeout.
        if (!cdp.isConnected) gone.abort();
        const resolution = await surface.waitForCreatorResolution({
          pollPredicate: () => isSignedIn(target, document, signal),
          pollIntervalMs,
          timeoutMs: handoffTimeoutMs,
          signal: signal ? AbortSignal.any([signal, gone.signal]) : gone.signal,
        });
        stopListening();
        if (resolution === "creator_cancelled" || resolution === "timed_out") {
          throw await giveUp(resolution);
        }
      }
      await surface.hideToBackground();
      // The session is proven by now, so a home page that fails to load costs at most the names
      // and not the sign-in.
      await cdp.navigate(urls.accountHomeUrl, { waitUntil, signal }).catch(() => {});
      const displayName = await readName(target, authCheck.profileNameLocator, signal);
      const handle = await readName(target, authCheck.profileHandleLocator, signal);
      // `displayName` is required, so the platform's id stands in for an empty one. An empty
      // handle is left out.
      return { displayName: displayName || platform, ...(handle && { handle }) };
    },

    async verifySession({ platform, accountId, transport }, signal) {
      const document = await adapters.getPublishAdapter(platform);
      if (!document?.policy.enabled) return { valid: false };
      const { allowedDomains, urls, authCheck, challengeDetectors } = document;
      const profiles = needs.getProfiles();
      const target = await profiles.acquireTarget({
        profile: { tier: "connector", platform, accountId },
        transport,
        allowedDomains,
        requiresVisible: false,
        signal,
      });
      // Cookies can be asked for without leaving the page. On a visible page the answer is
      // therefore true or null: a missing cookie gives `false || null`, which is null, because the
      // page itself was not looked at.
      const hasCookies = () => hasAuthCookies(target, document);
      // What the creator writes there would be lost with the page.
      if (await target.surface.isVisible()) return { valid: (await hasCookies()) || null };
      await target.cdp.navigate(urls.accountHomeUrl, { waitUntil, signal });
      const challenge = await detectActiveChallenge(target, challengeDetectors, signal);
      // Other challenges, such as a captcha, do not prove that the account is signed out, so the
      // evidence below decides.
      if (challenge === "login_required") return { valid: false };
      const isShown = () => isPresent(target, authCheck.loggedInLocator, signal);
      // The page is searched for the element only when no cookie has settled it.
      if (!(await hasCookies()) && !(await isShown())) return { valid: false };
      const displayName = await readName(target, authCheck.profileNameLocator, signal);
      return { valid: true, ...(displayName && { displayName }) };
    },
  };
}

async function isSignedIn(
  target: BrowserTarget,
  document: PlatformAdapter,
  signal: AbortSignal | undefined,
): Promise<boolean> {
  const address = await target.cdp.currentUrl().catch(() => "");
  // An address that can't be read becomes "" and counts as not signed in yet, so a poll simply
  // looks again.
  if (!address || address === "about:blank") return false;
  const challenge = await detectActiveChallenge(target, document.challengeDetectors, signal);
  if (challenge === "login_required") return false;
  return (
    (await hasAuthCookies(target, document)) ||
    isPresent(target, document.authCheck.loggedInLocator, signal)
  );
}

/**
 * One listed cookie with a value is enough, of those that apply to the account's home page. A
 * failed or slow request gives an empty list and so false, which leaves the decision to the
 * element on the page.
 */
async function hasAuthCookies(
  { cdp }: BrowserTarget,
  { urls, authCheck }: PlatformAdapter,
): Promise<boolean> {
  const { loggedInCookieNames = [] } = authCheck;
  if (!loggedInCookieNames.length) return false;
  const asked = { urls: [urls.accountHomeUrl] };
  const { cookies } = await cdp
    .send("Network.getCookies", asked, { timeoutMs: COOKIES_MS })
    .catch(() => ({ cookies: [] }));
  return cookies.some(({ name, value }) => value && loggedInCookieNames.includes(name));
}

async function isPresent(
  target: BrowserTarget,
  locator: ElementLocator | undefined,
  signal: AbortSignal | undefined,
): Promise<boolean> {
  if (!locator) return false;
  return (await evaluateLocatorPresenceOrRead(target, locator, "elementPresent", signal)).found;
}

/**
 * Gives "" when the document has no locator for the name, so callers can test the result for
 * truth. Longer texts are cut to `NAME_LENGTH`.
 */
async function readName(
  target: BrowserTarget,
  locator: ElementLocator | undefined,
  signal: AbortSignal | undefined,
): Promise<string> {
  if (!locator) return "";
  const { value } = await evaluateLocatorPresenceOrRead(target, locator, "textContent", signal);
  return sliceUtf16Safe(value.trim(), NAME_LENGTH);
}
