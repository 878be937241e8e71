import { isSignInCookie } from "../../core/sign-in-cookie.ts";
import type { SessionCookies } from "../../platform/browser/session-cookies.ts";
import type { Profile } from "./telemetry.ts";

const ASK_TIMEOUT_MS = 10_000;
/** A sign-in changes several cookies at once. */
const SETTLE_MS = 2000;
const SIGNED_OUT: Profile = { userId: null, plan: null };

type Me = { user_id?: unknown; auth_method?: unknown; plan?: unknown; member?: unknown };
type Needs = {
  siteOrigin: string;
  /** Asks the product's site. */
  fetch(url: string, init: RequestInit): Promise<Response>;
  onProfile(profile: Profile): void;
};

export function profileOf(answer: unknown): Profile {
  const { user_id: userId, auth_method: method, plan, member } = (answer ?? {}) as Me;
  if (typeof userId !== "string" || !userId || method === "anon") return SIGNED_OUT;
  if (typeof plan === "string" && plan) return { userId, plan };
  return { userId, plan: typeof member === "boolean" ? (member ? "paid" : "free") : null };
}

/** Gives what asks the site who is signed in. Only the last question's answer counts. */
export function reportAccount({ siteOrigin, fetch, onProfile }: Needs): () => Promise<void> {
  let asked = 0;

  async function ask(): Promise<Profile | null> {
    const answer = await fetch(`${siteOrigin}/api/me`, {
      headers: { accept: "application/json" },
      signal: AbortSignal.timeout(ASK_TIMEOUT_MS),
    });
    if (answer.status === 401) return SIGNED_OUT;
    return answer.ok ? profileOf(await answer.json()) : null;
  }

  return async () => {
    const number = ++asked;
    const profile = await ask().catch(() => null); // the account that was known holds
    if (profile && number === asked) onProfile(profile);
  };
}

/** Asks whenever somebody signs in or out. Gives what asks now. */
export function watchReportAccount(needs: Needs & { cookies: Pick<SessionCookies, "onChanged"> }) {
  const ask = reportAccount(needs);
  let timer: NodeJS.Timeout | undefined;
  needs.cookies.onChanged((cookie) => {
    if (!isSignInCookie(needs.siteOrigin, cookie)) return;
    clearTimeout(timer);
    timer = setTimeout(ask, SETTLE_MS).unref();
  });
  return ask;
}
