import { isSignInCookie } from "../../core/sign-in-cookie.ts";
import type { SessionCookies } from "../../platform/session-cookies.ts";
import { agentTokenSource } from "../runtimes/agent-token.ts";

const AGENT_TOKEN_WAIT_MS = 8000;

/** The token that the site issues for agents of the signed-in account, asked anew when that changes. */
export function signedInAgentToken(needs: {
  siteOrigin: string;
  fetch(url: string, init: RequestInit): Promise<Response>;
  cookies: Pick<SessionCookies, "onChanged">;
}) {
  const { siteOrigin, fetch, cookies } = needs;
  const source = agentTokenSource({
    request: () =>
      fetch(`${siteOrigin}/api/desktop/agent-token`, {
        method: "POST",
        signal: AbortSignal.timeout(AGENT_TOKEN_WAIT_MS),
      }),
  });
  cookies.onChanged((cookie) => isSignInCookie(siteOrigin, cookie) && source.drop());
  return source;
}
