import type { IPC } from "../ipc-table.ts";
import type { DreaminaConnect, DreaminaModels } from "../payloads/dreamina.ts";

/** What pages hear of the creator's own generation account. */

/** Jimeng is the Chinese edition ("cn"), Dreamina the one for everywhere else. */
export type DreaminaRegion = DreaminaConnect["region"];
/** What a model makes, and what it takes as a reference. */
export type DreaminaKind = DreaminaModels["kind"];

export type DreaminaAccount = {
  name?: string;
  /** Whether the creator is a member; missing when nobody knows. */
  vip?: boolean;
  vipLevel?: string;
  credits?: string;
};

export type DreaminaState = {
  status: "off" | "installing" | "signing-in" | "signed-out" | "connected";
  region?: DreaminaRegion;
  /** While connected, as far as it could be read. */
  account?: DreaminaAccount;
  /** Why connecting ended here. */
  failed?: "install" | "sign-in";
};

type Range = { min: number; max: number };

export type DreaminaReferenceLimits = Range & {
  /** A kind that is missing takes no references. */
  kinds: { [Kind in DreaminaKind]?: Range };
  /** At least one reference must be of one of these. */
  anyOf?: DreaminaKind[];
};

export type DreaminaModel = {
  id: string;
  name: string;
  /** For members only. */
  vip?: true;
  modes: string[];
  ratios: string[];
  resolutions: string[];
  /** In seconds. */
  durations?: Range & { step?: number };
  /** How many results one request makes. */
  counts?: Range;
  /** The longest prompt, or text to speak, in characters. */
  textMax?: number;
  /** By mode. */
  references?: Record<string, DreaminaReferenceLimits>;
  /** What a sound model makes. */
  audio?: "speech" | "music";
  /** A speech model that speaks in chosen voices. */
  voices?: true;
};

export type DreaminaVoice = { id: string; name: string };

export type DreaminaAnswers = {
  [IPC.dreaminaState]: DreaminaState;
  [IPC.dreaminaConnect]: DreaminaState;
  [IPC.dreaminaCancel]: void;
  [IPC.dreaminaDisconnect]: DreaminaState;
  [IPC.dreaminaModels]: DreaminaModel[];
  [IPC.dreaminaVoices]: DreaminaVoice[];
};
