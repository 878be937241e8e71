import { z } from "zod";

const AGENT_TOKEN_FRESH_MS = 60_000;
const AGENT_TOKEN_SKEW_MS = 5000;

const AgentToken = z.object({ token: z.string(), expiresAt: z.number() });
/** What lets the product's own agent work for the signed-in account, until a time in seconds. */
export type AgentToken = z.infer<typeof AgentToken>;

/** Keeps the agent token that the product's site issues. Whoever asks meanwhile shares one request. */
export function agentTokenSource(needs: {
  request: () => Promise<Response>;
  now?: () => number;
  freshMs?: number;
  skewMs?: number;
}) {
  const { now = Date.now, freshMs = AGENT_TOKEN_FRESH_MS, skewMs = AGENT_TOKEN_SKEW_MS } = needs;
  let held: { value: AgentToken; fetchedAt: number } | null = null;
  let asking: Promise<AgentToken | null> | null = null;
  let generation = 0;

  const lasts = ({ expiresAt }: AgentToken) => expiresAt * 1000 - now() > skewMs;

  async function ask(): Promise<AgentToken | null> {
    const own = generation;
    // Once dropped, what comes is another account's: no answer, and no failure of this one.
    const isDropped = () => own !== generation;
    try {
      const value = await readToken(await needs.request());
      if (isDropped()) return null;
      held = value && lasts(value) ? { value, fetchedAt: now() } : null;
      return value;
    } catch (error) {
      if (isDropped()) return null;
      throw error;
    }
  }

  return {
    async get(): Promise<AgentToken | null> {
      if (held && now() - held.fetchedAt < freshMs && lasts(held.value)) return held.value;
      if (!asking) {
        const own = ask();
        const leave = () => {
          if (asking === own) asking = null;
        };
        asking = own;
        own.then(leave, leave);
      }
      return asking;
    },

    drop() {
      generation++;
      held = null;
      asking = null;
    },
  };
}

async function readToken(answer: Response): Promise<AgentToken | null> {
  if (answer.status === 401) return null;
  if (!answer.ok) throw new Error(`no agent token from the site: HTTP ${answer.status}`);
  const token = AgentToken.safeParse(await answer.json().catch(() => null));
  if (!token.success) throw new Error("no agent token from the site: not a token");
  return token.data;
}

/** Who a token is for: five parts, of which the site alone can check the rest. */
export function readAgentToken(
  token: string,
): { userId: string; sessionId: string; expiresAt: number } | null {
  const parts = token.split(".");
  const userId = decode(parts[1]);
  const sessionId = decode(parts[3]);
  const expiresAt = /^\d+$/.test(parts[2] ?? "") ? Number(parts[2]) : null;
  if (parts.length !== 5 || !userId || !sessionId || expiresAt === null) return null;
  return { userId, sessionId, expiresAt };
}

function decode(part = ""): string | null {
  if (!/^[\w-]+$/.test(part)) return null;
  try {
    return new TextDecoder("utf-8", { fatal: true }).decode(Buffer.from(part, "base64url"));
  } catch {
    return null;
  }
}
