import { BROWSER_PARTITION } from "../../core/schemes.ts";
import { safeProfileSegment as safe } from "../guest-policy.ts";
import type { BrowserProfile, SignedInProfile } from "./browser-profile.ts";

/** Whose cookies and storage the pages of a profile share. */
export function partitionForProfile(profile: BrowserProfile): string {
  switch (profile.tier) {
    case "ephemeral-public":
      return `tavren-browser-ephemeral:${safe(profile.projectId)}`;
    case "workspace-browser":
      return BROWSER_PARTITION;
    case "connector":
      return `persist:connector:${safe(profile.platform)}:${safe(profile.accountId)}`;
    case "provider":
      return `persist:provider:${safe(profile.providerId)}:${safe(profile.accountId)}`;
  }
}

/** Under which a profile's one page is kept. Only projects have several, by their tabs. */
export function profileKeyOf(profile: BrowserProfile, tabId?: string): string {
  switch (profile.tier) {
    case "ephemeral-public":
      return `ephemeral:${profile.projectId}:${tabId || "default"}`;
    case "workspace-browser":
      return `workspace:${profile.projectId}:${tabId || "active"}`;
    case "connector":
      return `connector:${profile.platform}:${profile.accountId}`;
    case "provider":
      return `provider:${profile.providerId}:${profile.accountId}`;
  }
}

/** Where a launched browser keeps a profile, below the folder of all. */
export function profileFolders(profile: SignedInProfile): string[] {
  const of = profile.tier === "connector" ? profile.platform : profile.providerId;
  return [profile.tier, safe(of), safe(profile.accountId)];
}
