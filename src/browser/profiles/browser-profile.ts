/** Whom a driven page belongs to, and so which cookies and storage it has. */
export type BrowserProfile =
  | { tier: "ephemeral-public"; projectId: string }
  | { tier: "workspace-browser"; projectId: string }
  | { tier: "connector"; platform: string; accountId: string }
  | { tier: "provider"; providerId: string; accountId: string };
