import { z } from "zod";
import type { UpdateRequired } from "../core/handle.ts";
import { isExternalOpenable } from "../core/system-browser.ts";

export const UPDATE_REQUIRED_STATUS = 426;
export const UPDATE_REQUIRED_ERROR = "app_update_required";

const VERSION = /^\d{1,6}(\.\d{1,6}){1,3}(-[A-Za-z0-9.-]{1,40})?$/;
/** The settings keep no longer ones. */
const MAX_VERSION_LENGTH = 64;
const MAX_URL_LENGTH = 2048;
const MAX_SHELL_LEVEL = 1_000_000;

export function isAppVersion(value: unknown): value is string {
  return typeof value === "string" && value.length <= MAX_VERSION_LENGTH && VERSION.test(value);
}

export function isWebUrl(value: unknown): value is string {
  return typeof value === "string" && value.length <= MAX_URL_LENGTH && isExternalOpenable(value);
}

const Version = z.string().refine(isAppVersion);
const Download = z.string().refine(isWebUrl).catch("");
const Count = z.int().min(1);

const UpdateRequiredAnswer = z.object({
  error: z.literal(UPDATE_REQUIRED_ERROR),
  min: Version,
  latest: Version.nullable().catch(null),
  download: Download,
});

/** A newer editor that the site offers: an archive, and the maker's signature of it. */
const UiPackRef = z.object({
  /** Later builds have higher ones. */
  number: Count,
  commit: z.string().regex(/^[0-9a-f]{40}$/),
  /** What the pages expect of the application. */
  shellLevel: Count.max(MAX_SHELL_LEVEL),
  size: Count,
  unpackedSize: Count,
  files: Count,
  sha256: z.string().regex(/^[0-9a-f]{64}$/),
  signature: z.string().regex(/^[A-Za-z0-9+/]{86}==$/),
  url: z.string().refine(isWebUrl),
  /** Whether to switch as soon as nothing would be lost, and not only at the next start. */
  required: z.boolean().catch(false),
});
export type UiPackRef = z.infer<typeof UiPackRef>;

const DesktopPolicy = z.object({
  latest: Version.nullable().default(null),
  download: Download,
  // The rest of the policy counts without its pack: it may end an update lock.
  pack: UiPackRef.nullable().catch(null),
});
export type DesktopPolicy = z.infer<typeof DesktopPolicy>;

/** The site's word that this version must be updated, if an answer holds it. */
export function readUpdateRequired(status: number, body: unknown): UpdateRequired | null {
  if (status !== UPDATE_REQUIRED_STATUS) return null;
  return UpdateRequiredAnswer.safeParse(body).data ?? null;
}

export function readDesktopPolicy(body: unknown): DesktopPolicy | null {
  return DesktopPolicy.safeParse(body).data ?? null;
}

export function readUiPackRef(value: unknown): UiPackRef | null {
  return UiPackRef.safeParse(value).data ?? null;
}

/** Above 0 when the first version is the newer one. A pre-release comes before its release. */
export function compareVersions(one: string, other: string): number {
  const [[numbers, pre], [otherNumbers, otherPre]] = [partsOf(one), partsOf(other)];
  for (let at = 0; at < Math.max(numbers.length, otherNumbers.length); at++) {
    const difference = (numbers[at] ?? 0) - (otherNumbers[at] ?? 0);
    if (difference) return difference;
  }
  if (!pre || !otherPre) return Number(!pre) - Number(!otherPre);
  return pre.localeCompare(otherPre, "en", { numeric: true });
}

function partsOf(version: string): [numbers: number[], preRelease: string] {
  const [numbers = "", ...rest] = version.split("-");
  return [numbers.split(".").map(Number), rest.join("-")];
}
