/*
 * Publishes a film by driving a platform's own web page as its adapter document describes. A run
 * settles the document, the account and the intent before it acquires a page; then it opens the
 * upload page, uploads film and cover, fills the form and compares it with what was meant. After
 * that it either hands the page to the creator or presses a button and waits for the platform's
 * receipt. Mismatches, missing buttons and intents that the policy forbids lead to a handoff,
 * while other failures are thrown, many with a code before the colon. Rate limits are the state
 * that outlasts a run.
 */
import { setTimeout as wait } from "node:timers/promises";
import type { ConnectorAccount } from "../../core/answers/connectors.ts";
import { checkOf } from "../../storage/media/read-unchanged.ts";
import { DEFAULT_HANDOFF_TIMEOUT_MS } from "../accounts/connector-sign-in.ts";
import type {
  ElementLocator,
  ForbiddenClickRule,
  PlatformAdapter,
  PublishIntent,
} from "../adapters/adapter-document.ts";
import type { BrowserProfile } from "../profiles/browser-profile.ts";
import type { DefaultProfileManager } from "../profiles/profile-manager.ts";
import type { BrowserTarget } from "../tools/browser-target.ts";
import { fillForm, OPTIONAL_CLICK_MS } from "./fill-form.ts";
import { mismatchesOf } from "./form-check.ts";
import { detectActiveChallenge, evaluateLocatorPresenceOrRead } from "./page-reading.ts";
import { waitForPlatformReceipt } from "./platform-receipt.ts";
import type {
  PublishPhase,
  PublishProgress,
  PublishRequest,
  PublishRunResult,
} from "./publish-request.ts";
import { RateLimits } from "./rate-limits.ts";

export const DEFAULT_UPLOAD_TIMEOUT_MS = 10 * 60_000;
const CHALLENGE_POLL_MS = 1000;
const UPLOAD_POLL_MS = 800;
/**
 * Sizes in bytes: 16 MiB for the kept answers together and 1 MiB for a single one.
 */
const KEPT_ANSWERS = { maxTotalBufferSize: 16 * 1024 ** 2, maxResourceBufferSize: 1024 ** 2 };
const UNTIL_CHECKED = "button is locked until pre-submit consistency check passes";

type Needs = {
  profiles: DefaultProfileManager;
  adapters: {
    getPublishAdapter(platform: string): Promise<PlatformAdapter | null>;
    refreshNow(signal?: AbortSignal): Promise<boolean>;
  };
  /** Says what the account's page is about. */
  setWorkbenchContext?: (
    profile: BrowserProfile,
    meta: { accountLabel?: string; videoAssetId?: string },
  ) => void;
  /**
   * Serves the rate limits alone; the upload's deadline reads performance.now itself.
   */
  now?: () => number;
  handoffTimeoutMs?: number;
  /**
   * Replaces both polling intervals, the one for walls and the one for uploads.
   */
  pollIntervalMs?: number;
  uploadTimeoutMs?: number;
  receiptTimeoutMs?: number;
};

/** One run, with what all its steps need. */
type Run = {
  request: PublishRequest;
  document: PlatformAdapter;
  account: ConnectorAccount;
  target: BrowserTarget;
  /**
   * What the policy leaves of the request's intent; steps must go by this one and not by the
   * request.
   */
  intent: PublishIntent;
  signal: AbortSignal;
  report(fraction: number, phase: PublishPhase, more?: Partial<PublishProgress>): void;
};

/** What a locator finds may not be pressed. With a text, only that counts: its selector is a wide one. */
export function locatorToForbiddenRules(
  locator: ElementLocator | undefined,
  reason: string,
): ForbiddenClickRule[] {
  // A locator that the document leaves out gives no rules.
  return (locator?.candidates ?? []).flatMap((candidate): ForbiddenClickRule[] => {
    if (candidate.kind === "placeholder") return [];
    if (candidate.kind === "role") {
      return [{ role: candidate.role, namePattern: candidate.namePattern, reason }];
    }
    const { selector, hasTextPattern } = candidate;
    // For the selector "button" with the text "Publish" the rule holds the text alone; with the
    // selector it would block the other buttons of the page, too.
    return [hasTextPattern ? { namePattern: hasTextPattern, reason } : { selector, reason }];
  });
}

/** Publishes films on the platforms' own pages, each as its document says. */
export class DeclarativeAdapterRunner {
  #needs: Needs;
  #limits: RateLimits;

  constructor(needs: Needs) {
    this.#needs = needs;
    // The counts live in this object, so they hold across runs as long as the same runner is used.
    this.#limits = new RateLimits(needs.now ?? (() => performance.now()));
  }

  async run(
    request: PublishRequest,
    onProgress: (progress: PublishProgress) => void,
    signal: AbortSignal,
  ): Promise<PublishRunResult> {
    const { profiles, setWorkbenchContext } = this.#needs;
    const { platform, videoAssetId } = request;
    const document = await this.#documentOf(platform, signal);
    const account = await this.resolveAccount(platform, request.accountId);
    const { accountId, displayName } = account;
    // Comes before the page is acquired, and its result isn't used: a limit can stop the run by
    // throwing alone.
    this.#limits.checkRateLimit(platform, accountId, document);
    const isAllowed = document.policy.allowedIntents.includes(request.intent);
    // An intent that isn't allowed is no error. A publish request on a platform that allows drafts
    // alone becomes a handoff, not a draft.
    const intent = isAllowed ? request.intent : "handoff";
    const report: Run["report"] = (fraction, phase, more) =>
      onProgress({ fraction, phase, ...more });
    report(0.02, "initializing");
    const profile = { tier: "connector", platform, accountId } satisfies BrowserProfile;
    const { preferredTransport, requiresVisible } = document.policy;
    // The policy's transport goes before the account's, unless it is "auto".
    const target = await profiles.acquireTarget({
      profile,
      transport: preferredTransport === "auto" ? account.transport : preferredTransport,
      allowedDomains: document.allowedDomains,
      requiresVisible,
      purposeLabel: displayName,
      signal,
    });
    setWorkbenchContext?.(profile, { accountLabel: displayName, videoAssetId });
    await target.keepAwake(true);
    return this.#publish({ request, document, account, target, intent, signal, report });
  }

  /**
   * A platform without an adapter gets one refresh and a second look. A refresh that fails counts
   * as one that brought nothing, so the caller hears of the missing adapter and not of the
   * network.
   */
  async #documentOf(platform: string, signal: AbortSignal): Promise<PlatformAdapter> {
    const { adapters } = this.#needs;
    let document = await adapters.getPublishAdapter(platform);
    if (!document) {
      await adapters.refreshNow(signal).catch(() => false);
      document = await adapters.getPublishAdapter(platform);
    }
    if (!document) {
      const missing = `${platform} does not have an installed publish adapter`;
      throw new Error(`unsupported_platform: ${missing}`);
    }
    const { enabled, disabledReasonEn } = document.policy;
    if (enabled) return document;
    const reason = disabledReasonEn || `${platform} publishing is temporarily unavailable`;
    throw new Error(`platform_disabled: ${reason}`);
  }

  /**
   * Chooses without an identifier if exactly one usable account is there, since a guess between
   * two could post to the wrong one. Disabled accounts don't count, even when they are named: of
   * two accounts with one disabled, the other is taken.
   */
  async resolveAccount(platform: string, accountId?: string): Promise<ConnectorAccount> {
    const listed = await this.#needs.profiles.accounts.listAccounts(platform);
    const usable = listed.filter(({ status }) => status !== "disabled");
    if (accountId) {
      const named = usable.find((account) => account.accountId === accountId);
      if (named) return named;
      const missing = `no connected ${platform} account with id ${accountId}`;
      const help = "call list_publish_accounts to inspect connected accounts";
      throw new Error(`account_not_found: ${missing}; ${help}`);
    }
    const [only] = usable;
    if (!only) {
      const help = `ask the creator to connect their ${platform} account in Settings -> Connected Accounts first`;
      throw new Error(`no_connected_account: no ${platform} account is connected yet; ${help}`);
    }
    if (usable.length === 1) return only;
    const help = "pass an explicit accountId from list_publish_accounts";
    const found = `${usable.length} ${platform} accounts are connected`;
    throw new Error(`ambiguous_account: ${found}; ${help}`);
  }

  async #publish(run: Run): Promise<PublishRunResult> {
    const { request, document, target, intent, signal, report } = run;
    const { forbiddenClicks, submit, consistencyChecks, receipts } = document;
    // While the cover and the form are being dealt with, both submit buttons are out of bounds, so
    // that a wide locator can't send an unfinished form. The click that submits uses a shorter
    // list further down.
    const forbidden = [
      ...forbiddenClicks,
      ...locatorToForbiddenRules(submit.publishButton, `publish ${UNTIL_CHECKED}`),
      ...locatorToForbiddenRules(submit.draftButton, `draft ${UNTIL_CHECKED}`),
    ];
    await this.#openUploadPage(run);
    await this.#uploadVideo(run);
    await uploadCover(run, forbidden);
    report(0.8, "filling_form");
    const filled = await fillForm(target, document, request, { forbidden, signal });
    report(0.9, "verifying_consistency");
    const mismatchedFields = await mismatchesOf(target, consistencyChecks, filled, signal);
    signal.throwIfAborted(); // nothing could be read then
    // What is posted can't be taken back: a private film must not go out to everybody.
    if (intent === "publish") mismatchedFields.push(...filled.leftOut);
    // A single mismatch is enough to leave the buttons alone and show the page to the creator,
    // with the fields named in the result.
    if (mismatchedFields.length > 0) {
      await target.surface.showForHandoff({
        reason: "form_mismatch",
        bannerKey: "workbench.mismatchBanner",
      });
      const outcome = "handed_off_due_to_mismatch";
      return this.#ended(run, { outcome, effectiveIntent: "handoff", mismatchedFields });
    }
    const isDraft = intent === "draft";
    if (intent !== "handoff") report(0.94, "submitting");
    const button = isDraft ? submit.draftButton : submit.publishButton;
    // A platform without the wanted button ends in a handoff as well.
    if (intent === "handoff" || !button) {
      await target.surface.showForHandoff({
        reason: "manual_review_handoff",
        bannerKey: "workbench.reviewBanner",
      });
      if (intent === "handoff") this.#count(run);
      // Here the intent is still the one asked for, so #ended wouldn't notice the change by
      // itself.
      const more = isDraft ? ({ downgradedByPolicy: true } as const) : {};
      return this.#ended(run, { outcome: "handed_off", effectiveIntent: "handoff", ...more });
    }
    const reason = "publish button is forbidden during draft intent";
    // The publish button stays forbidden while a draft is saved, in case the draft button's
    // locator fits it as well.
    const rules = isDraft ? locatorToForbiddenRules(submit.publishButton, reason) : [];
    // Sites leave the page as soon as they have their answer, and it would go along.
    await target.cdp.send("Network.configureDurableMessages", KEPT_ANSWERS).catch(() => {});
    // An answer may come while the button is still being pressed.
    const matchers = receipts.filter((receipt) => receipt.intent === intent);
    // Ends the wait for a receipt when the click fails, without aborting the caller's signal.
    const over = new AbortController();
    const waiting = AbortSignal.any([signal, over.signal]);
    const { receiptTimeoutMs } = this.#needs;
    const answered = waitForPlatformReceipt(target, matchers, waiting, receiptTimeoutMs);
    // The wait may fail while the click is still pending or has thrown, when nobody awaits it;
    // without this the rejection would be unhandled. The await further down still gets the error.
    answered.catch(() => {});
    try {
      await target.input.click(button, { forbidden: [...forbiddenClicks, ...rules], signal });
      const { draftId, postId, shareUrl } = (await answered) ?? {};
      // Reached after the click and the wait have both gone through, so a failed attempt isn't
      // counted.
      this.#count(run);
      return isDraft
        ? this.#ended(run, {
            outcome: "draft_saved",
            effectiveIntent: "draft",
            ...(draftId && { draftId }),
          })
        : this.#ended(run, {
            outcome: "published",
            effectiveIntent: "publish",
            ...(postId && { postId }),
            ...(shareUrl && { shareUrl }),
          });
    } finally {
      over.abort();
    }
  }

  #count({ request, account }: Run) {
    this.#limits.recordRateLimitUse(request.platform, account.accountId);
  }

  #ended(
    { request, account, intent, report }: Run,
    how: Omit<PublishRunResult, "platform" | "accountId" | "accountName">,
  ): PublishRunResult {
    report(1, "completed");
    const { accountId, displayName: accountName } = account;
    // Compares with the request: publish that became handoff by policy is marked as downgraded,
    // while a handoff that was asked for isn't.
    const isDowngraded = intent !== request.intent;
    const about = { platform: request.platform, accountId, accountName };
    return { ...about, ...(isDowngraded && { downgradedByPolicy: true }), ...how };
  }

  /**
   * Signing in or passing a check can leave the browser elsewhere on the site, so the address is
   * looked at afterwards and the upload page opened again if needed.
   */
  async #openUploadPage(run: Run) {
    const { document, target, signal, report } = run;
    const { uploadEntryUrl } = document.urls;
    const open = () =>
      target.cdp.navigate(uploadEntryUrl, { waitUntil: "domcontentloaded", signal });
    report(0.05, "authenticating");
    await open();
    await this.handleChallengeIfPresent(run, 0.06);
    const address = await target.cdp.currentUrl().catch(() => "");
    // Compares the beginning alone, so a query that the site has added doesn't cause a reload. An
    // address that can't be read doesn't either.
    if (address && !address.startsWith(uploadEntryUrl)) await open();
  }

  /** Leaves a wall to the creator, and waits until it has gone. */
  async handleChallengeIfPresent(run: Run, fraction: number) {
    // Does nothing when no wall is found, which lets the upload loop call it in each round. The
    // same detection decides whether there is a wall and whether it has gone.
    const { document, account, target, intent, signal, report } = run;
    const { handoffTimeoutMs = DEFAULT_HANDOFF_TIMEOUT_MS, pollIntervalMs } = this.#needs;
    const detect = () => detectActiveChallenge(target, document.challengeDetectors, signal);
    const reason = await detect();
    if (!reason) return;
    const isSignIn = reason === "login_required";
    const bannerKey = isSignIn ? "workbench.signInBanner" : "workbench.verifyBanner";
    await target.surface.showForHandoff({ reason, bannerKey });
    const { platform } = document;
    const awaitingCreatorAction = { reason, platform, accountName: account.displayName };
    report(fraction, "awaiting_verification", { awaitingCreatorAction });
    const resolution = await target.surface.waitForCreatorResolution({
      pollPredicate: async () => (await detect()) === null,
      pollIntervalMs: pollIntervalMs ?? CHALLENGE_POLL_MS,
      timeoutMs: handoffTimeoutMs,
      signal,
    });
    if (resolution === "creator_cancelled") {
      throw new Error("cancelled: the creator cancelled the verification window");
    }
    if (resolution === "timed_out") {
      throw new Error("verification_timed_out: verification was not completed in time");
    }
    // The page goes back out of sight unless the creator will need it at the end or the policy
    // wants it visible.
    const staysVisible = intent === "handoff" || document.policy.requiresVisible;
    if (!staysVisible) await target.surface.hideToBackground();
  }

  async #uploadVideo(run: Run) {
    const { request, document, target, signal, report } = run;
    const { pollIntervalMs = UPLOAD_POLL_MS } = this.#needs;
    const { uploadTimeoutMs = DEFAULT_UPLOAD_TIMEOUT_MS } = this.#needs;
    const { upload } = document;
    report(0.1, "uploading_video");
    const film = { assetId: request.videoAssetId };
    // Replaced once the uploader names the files it has taken; until then there is nothing to
    // compare.
    let checkFilm = async () => {};
    const given = async (paths: string[]) => {
      checkFilm = await checkOf(paths.map((path) => ({ path })));
    };
    const how = { signal, given };
    await target.uploads.setFiles(upload.videoInput, [film], request.authContext, how);
    const read = (locator: ElementLocator, mode: "textContent" | "elementPresent") =>
      evaluateLocatorPresenceOrRead(target, locator, mode, signal);
    // Fixed before the loop, so time that the creator spends at a wall counts against the upload,
    // too.
    const until = performance.now() + uploadTimeoutMs;
    while (performance.now() < until) {
      // The pause at the loop's end swallows its own abort, and the next round turns it into this
      // message.
      if (signal.aborted) throw new Error("cancelled: publish cancelled during video upload");
      if (!target.cdp.isConnected) throw new Error("target_closed: the page has gone");
      await this.handleChallengeIfPresent(run, 0.35);
      // Errors are looked for before completion, so a page that shows both counts as failed.
      const failure =
        upload.uploadErrorLocator && (await read(upload.uploadErrorLocator, "textContent"));
      if (failure?.found) {
        // Quotes at most 120 characters of the page's message, and says "rejected" when it is
        // empty.
        const said = failure.value.slice(0, 120) || "rejected";
        throw new Error(`video_upload_failed: platform reported an upload error (${said})`);
      }
      if ((await read(upload.uploadCompleteLocator, "elementPresent")).found) {
        // Of a film that was written over meanwhile, the platform has half of each.
        return checkFilm().catch(({ message }) => {
          throw new Error(`video_upload_failed: ${message}`);
        });
      }
      if (upload.uploadingProgressLocator) {
        const { value } = await read(upload.uploadingProgressLocator, "textContent");
        const percent = /(\d{1,3})\s*%/.exec(value)?.[1];
        // Maps the page's percentage onto the run's share from 0.1 up: 50 % gives 0.4. The cap at
        // 99 ends it at 0.694, below the 0.74 at which the cover begins.
        if (percent) report(0.1 + (0.6 * Math.min(Number(percent), 99)) / 100, "uploading_video");
      }
      await wait(pollIntervalMs, undefined, { signal }).catch(() => {});
    }
    const late = "video upload did not finish within the allowed time";
    throw new Error(`video_upload_timeout: ${late}`);
  }
}

/**
 * Skipped when the request has no cover or the document no input for one. The order counts: the
 * trigger may have to reveal the input, and the confirmation follows the file.
 */
async function uploadCover(run: Run, forbidden: ForbiddenClickRule[]) {
  const { request, document, target, signal, report } = run;
  const { coverInput, coverTrigger, coverConfirmButton } = document.upload;
  if (!request.coverAssetId || !coverInput) return;
  const how = { forbidden, signal, timeoutMs: OPTIONAL_CLICK_MS };
  // Not every form of the platform has these.
  const press = async (locator?: ElementLocator) => {
    // A button that can't be pressed in the short time allowed is passed over.
    if (locator) await target.input.click(locator, how).catch(() => {});
  };
  report(0.74, "uploading_cover");
  await press(coverTrigger);
  const cover = { assetId: request.coverAssetId };
  // Unlike the two clicks, a failure here isn't caught and ends the run.
  await target.uploads.setFiles(coverInput, [cover], request.authContext, { signal });
  await press(coverConfirmButton);
}
