import { setTimeout as wait } from "node:timers/promises";
import { messageOf } from "../../platform/because.ts";
import { sliceUtf16Safe } from "../../platform/files/file-names.ts";
import type { ForbiddenClickRule, PlatformAdapter } from "../adapters/adapter-document.ts";
import type { BrowserTarget } from "../tools/browser-target.ts";
import type { Filled } from "./form-check.ts";
import type { PublishRequest } from "./publish-request.ts";

export const OPTIONAL_CLICK_MS = 5000;
const KEY_PAUSE_MS = 20;
const TAG_PAUSE_MS = 250;
/** A box around all choices has the text of each, and a click in its middle takes any of them. */
const HOLDS_ALL = "other choices lie in it too";

/** Fills a platform's form in as a person would, and gives what now should stand there. */
export async function fillForm(
  { input }: BrowserTarget,
  { form }: PlatformAdapter,
  request: PublishRequest,
  { forbidden, signal }: { forbidden: ForbiddenClickRule[]; signal: AbortSignal },
): Promise<Filled> {
  const guarded = { forbidden, signal };
  const click = { ...guarded, timeoutMs: OPTIONAL_CLICK_MS };
  // A site's tag ends at the first blank: of "New Year" it would only take "New".
  const tags = (request.tags ?? [])
    .map((tag) => tag.replace(/\s+/g, "").replace(/^[#＃]+/, ""))
    .filter(Boolean);

  const title = form.title
    ? sliceUtf16Safe((request.title ?? "").normalize().trim(), form.title.maxLength)
    : "";
  if (form.title && title) await input.fill(form.title.locator, title, guarded);

  const { locator, maxLength, hashtagMode } = form.description;
  const text = request.description.trim();
  const appended = hashtagMode === "append-text" ? tags.map((tag) => `#${tag}`) : [];
  const whole = sliceUtf16Safe([text, ...appended].join(" ").trim(), maxLength);
  await input.fill(locator, whole, guarded);
  if (hashtagMode === "inline-type-enter") {
    for (const tag of tags) {
      await input.type(null, ` #${tag}`, { delayMs: KEY_PAUSE_MS, signal });
      await wait(TAG_PAUSE_MS, undefined, { signal });
      await input.press("Enter", { signal });
    }
  }

  const leftOut: Filled["leftOut"] = [];
  const { visibility = "public", scheduledAt } = request;
  if (!(await choose(input, form.visibility, visibility, click))) leftOut.push("visibility");
  if (scheduledAt && form.scheduleToggle && form.scheduleInput) {
    await input.click(form.scheduleToggle, click);
    await input.fill(form.scheduleInput, scheduledAt, guarded);
  } else if (scheduledAt) leftOut.push("scheduledAt");
  return {
    title,
    description: sliceUtf16Safe(text, maxLength),
    tags,
    hasCover: request.coverAssetId !== undefined,
    hasSchedule: scheduledAt !== undefined,
    leftOut,
  };
}

/** Says who sees the film, and gives false where that can't be told from the page's other choices. */
async function choose(
  input: BrowserTarget["input"],
  choices: PlatformAdapter["form"]["visibility"],
  wanted: NonNullable<PublishRequest["visibility"]>,
  click: { forbidden: ForbiddenClickRule[]; timeoutMs: number; signal: AbortSignal },
): Promise<boolean> {
  const choice = choices?.[wanted];
  if (wanted === "public" && choice) await input.click(choice, click);
  if (wanted === "public" || !choice) return wanted === "public";
  const others = Object.values(choices).filter((other) => other !== choice);
  const texts = others
    .flatMap((other) => other?.candidates ?? [])
    .flatMap((candidate) => {
      const namePattern = candidate.kind === "css" && candidate.hasTextPattern;
      return namePattern ? [{ namePattern, reason: HOLDS_ALL }] : [];
    });
  try {
    await input.click(choice, { ...click, forbidden: [...click.forbidden, ...texts] });
    return true;
  } catch (error) {
    if (messageOf(error).includes(HOLDS_ALL)) return false;
    throw error;
  }
}
