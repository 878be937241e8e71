import { isPrivateAddress } from "../platform/public-address.ts";

/** What pages of outside sites may have of the browser. */
export const BROWSER_PERMISSIONS = ["clipboard-sanitized-write", "fullscreen"];
const ALLOWED_SESSION_SCHEMES = ["https:", "http:", "wss:", "ws:", "data:", "blob:"];
export const POPUP_WINDOW = { width: 520, height: 760 };
const SEGMENT_LENGTH = 80;

/** An address for a log: what lies behind it is the creator's own affair. */
export function schemeOf(address = ""): string {
  if (!address) return "empty";
  return URL.parse(address)?.protocol.slice(0, -1) ?? "unreadable";
}

export const isBrowsable = (address: string) => ["http", "https"].includes(schemeOf(address));

export const guestMayNavigate = (address: string) =>
  address === "about:blank" || isBrowsable(address);

const isBlank = (address: string) => /^about:blank([?#]|$)/.test(address);

/** Whether a page with an account may ask for an address. Where a name leads isn't looked at. */
export function isAllowedAuthenticatedSessionUrl(address: string): boolean {
  if (isBlank(address)) return true;
  const url = URL.parse(address);
  if (!url || !ALLOWED_SESSION_SCHEMES.includes(url.protocol)) return false;
  if (url.protocol === "data:" || url.protocol === "blob:") return true;
  if (url.username || url.password) return false;
  const host = url.hostname.replace(/\.$/, "").toLowerCase();
  return !!host && !/(^|\.)localhost$/.test(host) && !isPrivateAddress(host);
}

/** A name from outside as a part of a folder's or a partition's. */
export function safeProfileSegment(raw: string): string {
  const safe = raw.replace(/[^A-Za-z0-9._-]/g, "_").replace(/^\.+/, "_");
  return safe.slice(0, SEGMENT_LENGTH) || "default";
}
