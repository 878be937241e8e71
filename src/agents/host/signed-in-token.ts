import { isSignInCookie } from "../../core/sign-in-cookie.ts";
import type { SessionCookies } from "../../platform/browser/session-cookies.ts";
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
  let changes = 0;
  cookies.onChanged((cookie) => {
    if (!isSignInCookie(siteOrigin, cookie)) return;
    changes++;
    source.drop();
  });

  return {
    ...source,
    async get() {
      const before = changes;
      const token = await source.get();
      // The site also renews a sign-in that goes on: that is nobody signing out.
      return token || changes === before ? token : source.get();
    },
  };
}
