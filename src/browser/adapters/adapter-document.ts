/*
 * Describes, as zod schemas, the data that tells the studio how to deal with one publishing
 * platform. Small schemas for finding elements, spotting challenges, checking fields and
 * recognising receipts are put together into one document at the end. The types are inferred from
 * the schemas, so what is checked at run time and what the compiler expects change together.
 */
import { z } from "zod";
import { IN_APP, PublishPlatformId } from "../../core/payloads/browser.ts";

/**
 * Both limits are included, and the length counts UTF-16 units.
 */
const within = (least: number, most: number) => z.string().min(least).max(most);
/** A regular expression, which finds out only when it is used whether it is one. */
const pattern = within(1, 512);
/**
 * Serves for names, shorter patterns, JSON paths and reasons alike, so a new limit here touches
 * them all.
 */
const name = within(1, 256);

/** What a run does with a film in the end: leave it to the creator, save it as a draft, or post it. */
export const PUBLISH_INTENTS = ["handoff", "draft", "publish"] as const;
export type PublishIntent = (typeof PUBLISH_INTENTS)[number];

/**
 * `kind` chooses which shape applies: a role needs a name pattern too, while a css selector may
 * stand without a text pattern.
 */
export const LocatorCandidateSchema = z.discriminatedUnion("kind", [
  z.object({ kind: z.literal("role"), role: within(1, 64), namePattern: name }),
  z.object({ kind: z.literal("css"), selector: pattern, hasTextPattern: name.optional() }),
  z.object({ kind: z.literal("placeholder"), pattern: name }),
]);

/**
 * A locator without candidates is refused, and so is one with 17. Such a fault refuses the
 * document around it and with that the whole bundle.
 */
export const ElementLocatorSchema = z.object({
  candidates: z.array(LocatorCandidateSchema).min(1).max(16),
  frameUrlPattern: pattern.optional(),
});
export type ElementLocator = z.infer<typeof ElementLocatorSchema>;

/**
 * The parts that describe the element may be left out, but a rule must say its reason.
 */
export const ForbiddenClickRuleSchema = z.object({
  selector: pattern.optional(),
  role: within(1, 64).optional(),
  namePattern: name.optional(),
  reason: name,
});
export type ForbiddenClickRule = z.infer<typeof ForbiddenClickRuleSchema>;

/**
 * With `enabled` false, checking a session answers that it isn't valid without opening a page. The
 * `minShellLevel` here belongs to one document, and the envelope of a bundle has its own, which is
 * the one compared when the bundle is verified. An interval of 0 is allowed, but `maxPerHour` must
 * be at least 1.
 */
export const PlatformRemotePolicySchema = z.object({
  enabled: z.boolean(),
  disabledReasonZh: z.string().max(400).optional(),
  disabledReasonEn: z.string().max(400).optional(),
  allowedIntents: z.array(z.enum(PUBLISH_INTENTS)).min(1),
  preferredTransport: z.enum([IN_APP, "chrome-cdp", "auto"]),
  requiresVisible: z.boolean(),
  minShellLevel: z.int().min(1),
  rateLimit: z.object({
    minIntervalSec: z.int().min(0).max(86_400),
    maxPerHour: z.int().min(1).max(1000),
  }),
});

/**
 * The kind matters to callers: for the sign-in code, `login_required` alone means that the account
 * is signed out.
 */
export const ChallengeDetectorSchema = z.object({
  kind: z.enum(["login_required", "captcha_or_verification", "two_factor_auth"]),
  urlPattern: pattern.optional(),
  locator: ElementLocatorSchema.optional(),
});
export type ChallengeDetector = z.infer<typeof ChallengeDetectorSchema>;

/**
 * Ties one field of the upload form to an element and to the way its state is read. The sign-in
 * code uses the modes "textContent" and "elementPresent" as well, so renaming a mode reaches
 * beyond these rules.
 */
export const FieldConsistencyRuleSchema = z.object({
  field: z.enum([
    "videoUploaded",
    "title",
    "description",
    "tags",
    "cover",
    "visibility",
    "scheduledAt",
  ]),
  readMode: z.enum(["inputValue", "textContent", "ariaChecked", "elementPresent"]),
  locator: ElementLocatorSchema,
  expectedPattern: pattern.optional(),
});
export type FieldConsistencyRule = z.infer<typeof FieldConsistencyRuleSchema>;

/**
 * Describes the answer of a site that confirms a draft or a post. A handoff has no receipt, since
 * the creator finishes it. `equals` keeps its type, so the number 0 and the text "0" are different
 * values.
 */
export const ReceiptMatcherSchema = z.object({
  intent: z.enum(["draft", "publish"]),
  urlPattern: pattern,
  method: z.enum(["POST", "PUT"]),
  successJsonPath: z.object({
    path: name,
    equals: z.union([z.string(), z.number(), z.boolean()]),
  }),
  postIdJsonPath: name.optional(),
  draftIdJsonPath: name.optional(),
  shareUrlTemplate: pattern.optional(),
  errorMessageJsonPath: name.optional(),
});
export type ReceiptMatcher = z.infer<typeof ReceiptMatcherSchema>;

const locator = ElementLocatorSchema;
/**
 * Readers must cope with a missing locator: the sign-in code takes it as an empty name or as an
 * element that isn't there.
 */
const maybe = ElementLocatorSchema.optional();
/**
 * The title uses this as it is, and the description extends it with the way hashtags are entered.
 */
const field = z.object({ locator, maxLength: z.int().positive() });

/** All that the studio knows of a publishing platform. It comes as data, and no code has any of it. */
export const DeclarativePlatformAdapterSchema = z.object({
  platform: PublishPlatformId,
  adapterVersion: z.int().min(1),
  allowedDomains: z.array(within(1, 128)).min(1),
  policy: PlatformRemotePolicySchema,
  urls: z.object({ loginUrl: z.url(), uploadEntryUrl: z.url(), accountHomeUrl: z.url() }),
  authCheck: z.object({
    loggedInCookieNames: z.array(within(1, 128)).optional(),
    loggedInLocator: maybe,
    profileNameLocator: maybe,
    profileHandleLocator: maybe,
  }),
  challengeDetectors: z.array(ChallengeDetectorSchema),
  forbiddenClicks: z.array(ForbiddenClickRuleSchema),
  upload: z.object({
    videoInput: locator,
    maxSizeBytes: z.int().positive(),
    acceptedExtensions: z.array(within(2, 12)).min(1),
    uploadingProgressLocator: maybe,
    uploadCompleteLocator: locator,
    uploadErrorLocator: maybe,
    coverTrigger: maybe,
    coverInput: maybe,
    coverConfirmButton: maybe,
  }),
  form: z.object({
    title: field.optional(),
    description: field.extend({ hashtagMode: z.enum(["inline-type-enter", "append-text"]) }),
    visibility: z.object({ public: maybe, private: maybe, friends: maybe }).optional(),
    scheduleToggle: maybe,
    scheduleInput: maybe,
  }),
  consistencyChecks: z.array(FieldConsistencyRuleSchema),
  submit: z.object({ draftButton: maybe, publishButton: locator }),
  receipts: z.array(ReceiptMatcherSchema),
});
export type PlatformAdapter = z.infer<typeof DeclarativePlatformAdapterSchema>;
