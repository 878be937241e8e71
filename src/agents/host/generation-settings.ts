import type { AgentConfirmations, AgentGenerationModels } from "../../core/payloads/agents.ts";

/** Stands for "allowed" where only the computer's secure storage can write it. */
const CONSENT = "tavren: agents may spend credits without asking";

export type SpendSetting = {
  get(): { spendCredits: "ask" | "allow" };
  set(next: AgentConfirmations): { spendCredits: "ask" | "allow" };
};

/** Seals texts with the computer's secure storage. */
export type Sealer = {
  available(): boolean;
  /** Gives Base64. */
  seal(text: string): string;
  open(sealed: string): string;
};

/**
 * Whether tools that spend the account's credits ask first. What allows it is sealed, so that no
 * agent can write it into the settings file; where nothing can be sealed it lasts for this run.
 */
export function spendSetting(needs: {
  read(): string | undefined;
  write(sealed?: string): void;
  sealer: Sealer;
}): SpendSetting {
  let isAllowedNow = false;

  function isAllowed(): boolean {
    const sealed = needs.read();
    if (isAllowedNow || !sealed) return isAllowedNow;
    try {
      return needs.sealer.open(sealed) === CONSENT;
    } catch {
      return false; // another computer's, or damaged
    }
  }

  const get = () => ({ spendCredits: isAllowed() ? ("allow" as const) : ("ask" as const) });
  return {
    get,
    set({ spendCredits }) {
      if (spendCredits === "ask") {
        isAllowedNow = false;
        needs.write();
      }
      if (spendCredits === "allow") {
        isAllowedNow = !needs.sealer.available();
        if (!isAllowedNow) needs.write(needs.sealer.seal(CONSENT));
      }
      return get();
    },
  };
}

const PICK_CHARS = {
  imageModelId: 100,
  videoModelId: 100,
  speechModelId: 100,
  speechVoiceId: 200,
  musicModelId: 100,
};
type Picks = { [Key in keyof typeof PICK_CHARS]?: string };
const PICKS = Object.entries(PICK_CHARS) as [keyof Picks, number][];

/** The models that the creator has picked for generations. */
export function modelSetting(needs: { read(): unknown; write(picks: Picks): void }) {
  const isPick = (value: unknown, maxChars: number): value is string =>
    typeof value === "string" && value !== "" && value.length <= maxChars;

  function get(): Picks {
    const stored = Object(needs.read()) as Record<string, unknown>;
    const valid = PICKS.filter(([key, maxChars]) => isPick(stored[key], maxChars));
    return Object.fromEntries(valid.map(([key]) => [key, stored[key]]));
  }

  return {
    get,
    /** Null takes a pick back. */
    set(changes: AgentGenerationModels): Picks {
      const picks = get();
      for (const [key, maxChars] of PICKS) {
        const value = changes[key];
        if (value === null) delete picks[key];
        else if (isPick(value, maxChars)) picks[key] = value;
      }
      needs.write(picks);
      return get();
    },
  };
}
