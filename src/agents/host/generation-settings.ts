import type { AgentConfirmations, AgentGenerationModels } from "../../core/payloads/agents.ts";

/** Stands for "allowed" where only the computer's secure storage can write it. */
const CONSENT = "tavren: agents may spend credits without asking";

type Consent = { spendCredits: "ask" | "allow" };

export type SpendSetting = {
  get(): Promise<Consent>;
  set(next: AgentConfirmations): Promise<Consent>;
};

/** Seals texts with the computer's secure storage. */
export type Sealer = {
  isAvailable(): Promise<boolean>;
  /** Gives Base64. */
  seal(text: string): Promise<string>;
  open(sealed: string): Promise<string>;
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
  const { read, write, sealer } = needs;
  let isAllowedNow = false;
  let changes = 0;

  async function isAllowed(): Promise<boolean> {
    const sealed = read();
    if (isAllowedNow || !sealed) return isAllowedNow;
    try {
      return (await sealer.open(sealed)) === CONSENT;
    } catch {
      return false; // another computer's, or damaged
    }
  }

  async function keep() {
    const change = changes;
    if (!(await sealer.isAvailable())) return;
    const sealed = await sealer.seal(CONSENT);
    if (change !== changes) return; // the creator has changed it again
    write(sealed);
    isAllowedNow = false;
  }

  const get = async () => ({ spendCredits: (await isAllowed()) ? "allow" : "ask" }) as const;
  return {
    get,
    async set({ spendCredits }) {
      if (spendCredits === "ask" || spendCredits === "allow") {
        changes++;
        isAllowedNow = spendCredits === "allow";
        if (isAllowedNow) await keep();
        else write();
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
export type Picks = { [Key in keyof typeof PICK_CHARS]?: string };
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

type MakerModel = { id: string; vip?: boolean; paidTierOnly?: boolean };

/** Picks a maker's models for what the creator has no model for yet, once its account is connected. */
export async function pickConnectedMakerDefaults(needs: {
  models: ReturnType<typeof modelSetting>;
  list(kind: "image" | "video"): Promise<MakerModel[]>;
  /** How a pick of this maker is written. */
  value(modelId: string): string;
  /** Missing when nobody knows. */
  hasPaidAccess?: boolean;
}): Promise<Picks | null> {
  const { models, list, value, hasPaidAccess } = needs;
  const picks: Picks = {};
  for (const kind of ["image", "video"] as const) {
    const key = `${kind}ModelId` as const;
    if (models.get()[key]) continue;
    const offered = await list(kind).catch(() => []);
    const isOpen = ({ vip, paidTierOnly }: MakerModel) => !vip && !paidTierOnly;
    const model = (hasPaidAccess === false && offered.find(isOpen)) || offered[0];
    if (model) picks[key] = value(model.id);
  }
  const now = models.get(); // the creator may have chosen meanwhile
  const missing = Object.entries(picks).filter(([key]) => !now[key as keyof Picks]);
  return missing.length > 0 ? models.set(Object.fromEntries(missing)) : null;
}
