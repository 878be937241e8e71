import type { IN_APP } from "../payloads/browser.ts";

/** An account of the creator's on a publishing platform. */
export type ConnectorAccount = {
  accountId: string;
  platform: string;
  displayName: string;
  handle?: string;
  avatarDataUrl?: string;
  /** How its pages are driven: in the studio, or in a browser that it starts. */
  transport: typeof IN_APP | "chrome-cdp";
  /** Disabled ones are kept and not used. */
  status: "connected" | "expired" | "disabled";
  createdAt: number;
  lastVerifiedAt: number;
};

export type ConnectorAnswers = {
  "desktop:connectors:list": ConnectorAccount[];
  "desktop:connectors:connect": ConnectorAccount;
  "desktop:connectors:verify": ConnectorAccount;
  "desktop:connectors:disconnect": void;
  "desktop:connectors:open-workbench": void;
  "desktop:workbench:handoff-action": void;
  "desktop:browser:navigated": void;
  "desktop:browser:tabs": void;
};
