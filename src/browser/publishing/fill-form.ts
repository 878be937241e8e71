import { setTimeout as wait } from "node:timers/promises";
import type {
  FieldConsistencyRule,
  ForbiddenClickRule,
  PlatformAdapter,
} from "../adapters/adapter-document.ts";
import type { BrowserTarget } from "../tools/browser-target.ts";
import type { Filled } from "./form-check.ts";
import type { PublishRequest } from "./publish-request.ts";

export const OPTIONAL_CLICK_MS = 5000;
const KEY_PAUSE_MS = 20;
const TAG_PAUSE_MS = 250;

/** Fills a platform's form in as a person would, and gives what now should stand there. */
export async function fillForm(
  { input }: BrowserTarget,
  { form }: PlatformAdapter,
  request: PublishRequest,
  { forbidden, signal }: { forbidden: ForbiddenClickRule[]; signal: AbortSignal },
): Promise<Filled> {
  const guarded = { forbidden, signal };
  const click = { ...guarded, timeoutMs: OPTIONAL_CLICK_MS };
  const tags = (request.tags ?? []).map((tag) => tag.trim().replace(/^#+/, "")).filter(Boolean);

  const title = form.title ? (request.title ?? "").trim().slice(0, form.title.maxLength) : "";
  if (form.title && title) await input.fill(form.title.locator, title, guarded);

  const { locator, maxLength, hashtagMode } = form.description;
  const text = request.description.trim();
  const appended = hashtagMode === "append-text" ? tags.map((tag) => `#${tag}`) : [];
  const whole = [text, ...appended].join(" ").trim().slice(0, maxLength);
  await input.fill(locator, whole, guarded);
  if (hashtagMode === "inline-type-enter") {
    for (const tag of tags) {
      await input.type(null, ` #${tag}`, { delayMs: KEY_PAUSE_MS, signal });
      await wait(TAG_PAUSE_MS, undefined, { signal });
      await input.press("Enter", { signal });
    }
  }

  const shown = form.visibility?.[request.visibility ?? "public"];
  if (shown) await input.click(shown, click);
  const { scheduledAt } = request;
  if (scheduledAt && form.scheduleToggle && form.scheduleInput) {
    await input.click(form.scheduleToggle, click);
    await input.fill(form.scheduleInput, scheduledAt, guarded);
  }
  return {
    title,
    description: text.slice(0, maxLength),
    tags,
    hasCover: request.coverAssetId !== undefined,
    hasSchedule: scheduledAt !== undefined,
  };
}

/** Who sees the film and when, as far as it was asked for and the platform's form has no field for it. */
export function missingIn(
  { form }: PlatformAdapter,
  { visibility = "public", scheduledAt }: PublishRequest,
): FieldConsistencyRule["field"][] {
  const isHidden = visibility !== "public" && !form.visibility?.[visibility];
  const isLater = scheduledAt && !(form.scheduleToggle && form.scheduleInput);
  return [
    ...(isHidden ? ["visibility" as const] : []),
    ...(isLater ? ["scheduledAt" as const] : []),
  ];
}
