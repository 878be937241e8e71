import type { ConnectorAccount } from "../../core/answers/connectors.ts";
import type { TransportKind } from "../cdp/transport.ts";

export type SignInRequest = {
  platform: string;
  accountId: string;
  transport: TransportKind;
  /** The creator signs in first in a browser that nobody drives. */
  unattachedAuth?: boolean | undefined;
  signal?: AbortSignal | undefined;
};

type Facts = { displayName?: string; handle?: string; avatarDataUrl?: string };

/** Signs accounts in, and finds out whether they still are. */
export type ConnectorAuth = {
  connectInteractive(request: SignInRequest): Promise<Facts & { displayName: string }>;
  /** Null when it can't be told now. */
  verifySession(
    account: ConnectorAccount,
    signal?: AbortSignal,
  ): Promise<Facts & { valid: boolean | null }>;
};
