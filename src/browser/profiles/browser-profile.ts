/** Whom a driven page belongs to, and so which cookies and storage it has. */
export type BrowserProfile =
  | { tier: "ephemeral-public"; projectId: string }
  | { tier: "workspace-browser"; projectId: string }
  | { tier: "connector"; platform: string; accountId: string }
  | { tier: "provider"; providerId: string; accountId: string };

/** One with an account, which a browser of its own may keep. */
export type SignedInProfile = Extract<BrowserProfile, { accountId: string }>;
