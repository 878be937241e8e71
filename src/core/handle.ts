import * as ipc from "../platform/browser/ipc.ts";
import type { Page } from "../platform/browser/pages.ts";
import type { Answer } from "./answers/answers.ts";
import { IPC } from "./ipc-table.ts";
import { faultMessage, looksLikeBug, plainAddress, scoped } from "./log.ts";
import { inCreatorsLanguage } from "./mendable-faults.ts";
import { isUiOrigin } from "./navigation.ts";
import { type Invocation, PAYLOADS, type Payload } from "./payloads/payloads.ts";
import { reportFault } from "./reports.ts";

const log = scoped("ipc");

/** What the site says when it refuses this version. */
export type UpdateRequired = {
  error: "app_update_required";
  min: string;
  latest: string | null;
  download: string;
};

/** The calling page; what a handler opens for it is kept under its owner id. */
export type Call = { sender: Page; ownerId: number };

const OPEN_WHILE_LOCKED = new Set<string>([
  IPC.updateGet,
  IPC.updateCheck,
  IPC.updateInstall,
  IPC.appLog,
]);

const trusted = new Set<number>();
let current: UpdateRequired | undefined;

/** Lets a page call handlers for as long as it lives. Its origin is looked at on every call. */
export function trustPageContents(page: Page) {
  trusted.add(page.id);
  page.on("left", () => {
    if (page.isDestroyed) trusted.delete(page.id); // its last call may have been the last save
  });
}

export function isTrustedPageContents(page: Page): boolean {
  return trusted.has(page.id);
}

/** While the site refuses this version, only its update goes on. */
export function setAppLocked(required: UpdateRequired | undefined) {
  current = required;
}

export function appLocked(): UpdateRequired | undefined {
  return current;
}

export function assertTrusted({ page, frame }: ipc.Caller, channel: string) {
  const refuse = (why: string) => {
    log.warn(`${channel}: ${why}`);
    return new Error("IPC rejected");
  };
  if (!isTrustedPageContents(page)) throw refuse(`untrusted page contents #${page.id}`);
  if (!frame?.isMain) throw refuse("rejected subframe call");
  if (!isUiOrigin(frame.url)) throw refuse(`rejected origin ${plainAddress(frame.url)}`);
}

/** Answers a channel for the application's own pages, with a payload that its schema has passed. */
export function handle<Channel extends Invocation>(
  channel: Channel,
  fn: (call: Call, payload: Payload<Channel>) => Answer<Channel> | Promise<Answer<Channel>>,
) {
  ipc.handle(channel, async (caller, raw) => {
    assertTrusted(caller, channel);
    if (appLocked() && !OPEN_WHILE_LOCKED.has(channel)) {
      log.warn(`${channel}: refused, this version must update first`);
      throw new Error("update required");
    }
    const checked = PAYLOADS[channel].safeParse(raw);
    if (!checked.success) {
      const [issue] = checked.error.issues;
      const at = issue?.path.length ? ` at ${issue.path.join(".")}` : "";
      log.warn(`${channel}: invalid payload${at}: ${issue?.message ?? "unknown"}`);
      throw new Error(`invalid payload for ${channel}${at}`);
    }
    const call = { sender: caller.page, ownerId: caller.page.id };
    try {
      return await fn(call, checked.data as Payload<Channel>);
    } catch (error) {
      handlerFailed(channel, error);
      throw inCreatorsLanguage(error);
    }
  });
}

export function handlerFailed(channel: string, error: unknown) {
  const [firstLine] = faultMessage(error).split("\n", 1);
  log.warn(`${channel} failed: ${firstLine}`);
  if (looksLikeBug(error)) reportFault(error, "ipc", { channel });
}
