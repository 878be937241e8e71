/*
 * Holds the names of the telemetry events and decides which properties may go with them. A record
 * passes through entry by entry: the key is checked first, then the value, and an entry that fails
 * either is left out without an error. Strings that pass are shortened, and the result is a new
 * object, so the input stays as it was.
 */
import { isRecord } from "./payloads/fields.ts";

export const TELEMETRY_EVENTS = [
  "app_launched",
  "session_heartbeat",
  "session_ended",
  "app_updated",
  "onboarding_step_viewed",
  "auth_signin_completed",
  "agent_connected",
  "agent_connection_failed",
  "project_created",
  "project_opened",
  "media_imported",
  "transcript_completed",
  "agent_turn_submitted",
  "agent_turn_completed",
  "feature_used",
  "export_started",
  "export_completed",
  "export_failed",
] as const;
/**
 * Derived from the list, so a new event needs only an entry there to pass both the type and the
 * check at run time.
 */
export type TelemetryEvent = (typeof TELEMETRY_EVENTS)[number];

export function isTelemetryEventName(value: unknown): value is TelemetryEvent {
  return (TELEMETRY_EVENTS as readonly unknown[]).includes(value);
}

/**
 * A bucket includes its lower bound: 30 gives "30s_2m", 29.9 "lt_30s". NaN and both infinities
 * count as the shortest.
 */
export function durationBucket(seconds: number): string {
  if (!Number.isFinite(seconds) || seconds < 30) return "lt_30s";
  if (seconds < 120) return "30s_2m";
  if (seconds < 600) return "2m_10m";
  return seconds < 1800 ? "10m_30m" : "gt_30m";
}

const MAX_PROPS = 24;
const MAX_KEY_LEN = 48;
const MAX_STRING_LEN = 80;

const SAFE_KEY_RE = /^[\w$:-]+$/;
/**
 * These match the pattern above, so they need a list of their own. Assigning to
 * `safe["__proto__"]` would reach the prototype's setter instead of adding a property.
 */
const PROTO_KEYS = ["constructor", "prototype", "__proto__"];
/**
 * Found anywhere in the lowered key, so "fileCount" falls too, though it may hold a mere number.
 */
const FORBIDDEN_KEY_SUBSTRINGS = [
  ...["email", "phone", "name", "path", "file", "folder", "prompt", "transcript", "subtitle"],
  ...["caption_text", "content", "body", "text", "token", "secret", "cookie", "auth", "password"],
  ...["address", "url", "href", "title", "slug"],
];
const FORBIDDEN_CONCAT_KEY_RE =
  /(?:client|remote|user|source|peer)ip|ipaddress|(?:work|home|tmp|temp|project|root|output|cache|media|user)dir/;
/**
 * Compared with whole words of a key, since "ip" as a substring would also refuse "ipad".
 */
const FORBIDDEN_KEY_TOKENS = ["ip", "ipv4", "ipv6", "dir", "directory"];

/**
 * None has the `g` flag, so `test` keeps no position from one value to the next.
 */
const FORBIDDEN_VALUE_PATTERNS = [
  // Paths and addresses.
  /(?<![a-z0-9])\/(?:users|home|var|tmp|private|opt|etc|volumes)\//i,
  /file:\/\//i,
  /(?<![a-z0-9])[a-z]:[\\/]/i,
  /@[^\s@]+\.[^\s@]/,
  /https?:\/\//i,
  // Credentials: bearer, signed web token, service keys. The token is looked for backwards from its
  // dot, which keeps the time in proportion to the text.
  /(?<![a-z0-9])bearer\s+\S/i,
  /(?<=(?<![A-Za-z0-9])eyJ[\w-]{8,})\.[\w-]{8}/,
  /(?<![A-Za-z0-9])(?:(?:[sp]k|ph[cx]|gh[po])_|xox[abprs][-_])[\w-]{10}/,
];

type SafeProps = Record<string, string | number | boolean | null>;

/** Keeps what can't hold personal data, paths, addresses or credentials. */
export function sanitizeTelemetryProps(raw: unknown): SafeProps {
  const safe: SafeProps = {};
  if (!isRecord(raw)) return safe;
  let count = 0;
  for (const [key, value] of Object.entries(raw)) {
    if (count === MAX_PROPS) break;
    if (!isSafeKey(key) || !isSafeValue(value)) continue;
    // The cut comes after the check, so a path or key beyond the 80th character still drops the
    // whole value.
    safe[key] = typeof value === "string" ? value.slice(0, MAX_STRING_LEN) : value;
    count++;
  }
  return safe;
}

function isSafeKey(key: string): boolean {
  if (key.length > MAX_KEY_LEN || !SAFE_KEY_RE.test(key) || PROTO_KEYS.includes(key)) return false;
  const lower = key.toLowerCase();
  if (FORBIDDEN_KEY_SUBSTRINGS.some((part) => lower.includes(part))) return false;
  if (FORBIDDEN_CONCAT_KEY_RE.test(lower)) return false;
  // Splits at capitals as well as signs: "HTTPDir" becomes "http" and "dir", and is refused.
  const tokens = key
    .replace(/([a-z0-9])([A-Z])/g, "$1_$2")
    .replace(/([A-Z])([A-Z][a-z])/g, "$1_$2")
    .toLowerCase()
    .split(/[^a-z0-9]+/);
  return !tokens.some((token) => FORBIDDEN_KEY_TOKENS.includes(token));
}

function isSafeValue(value: unknown): value is string | number | boolean | null {
  if (typeof value === "string") return !FORBIDDEN_VALUE_PATTERNS.some((form) => form.test(value));
  // `Number.isFinite` converts nothing, so undefined, objects and arrays fail here along with NaN.
  return value === null || typeof value === "boolean" || Number.isFinite(value);
}
