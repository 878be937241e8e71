import { IN_APP } from "../../core/payloads/browser.ts";
import type { ElementLocator, PlatformAdapter } from "./adapter-document.ts";

type Candidate = ElementLocator["candidates"][number];

export const css = (selector: string, hasTextPattern?: string): Candidate => ({
  kind: "css",
  selector,
  ...(hasTextPattern && { hasTextPattern }),
});
export const role = (name: string, namePattern: string): Candidate => ({
  kind: "role",
  role: name,
  namePattern,
});
export const placeholder = (pattern: string): Candidate => ({ kind: "placeholder", pattern });
export const find = (...candidates: Candidate[]): ElementLocator => ({ candidates });

export const COVER_INPUT = find(css("input[type='file'][accept*='image']"));

export function policyWith(rateLimit: PlatformAdapter["policy"]["rateLimit"]) {
  return {
    enabled: true,
    allowedIntents: ["handoff", "draft", "publish"],
    preferredTransport: IN_APP,
    requiresVisible: false,
    minShellLevel: 12,
    rateLimit,
  } satisfies PlatformAdapter["policy"];
}

/** What no run ever touches, by its name. */
export const forbidding = (financial: string, deletion: string) => [
  { namePattern: financial, reason: "financial and paid promotion actions are forbidden" },
  { namePattern: deletion, reason: "account or content deletion actions are forbidden" },
];

/** What has to be right before anything is submitted. */
export function checksOf(
  complete: ElementLocator,
  { title, description }: { title: ElementLocator; description: ElementLocator },
): PlatformAdapter["consistencyChecks"] {
  const editor = { candidates: description.candidates.slice(0, 1) };
  return [
    { field: "videoUploaded", readMode: "elementPresent", locator: complete },
    { field: "title", readMode: "inputValue", locator: title },
    { field: "description", readMode: "textContent", locator: editor },
  ];
}
