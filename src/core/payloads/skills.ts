/*
 * Validates requests about themes and skills, including the inspection and installation of
 * external ones. A general skill id may take one of several forms, tested by the helpers from
 * skill-names.ts, while requests about external skills accept only the external form.
 */
import { z } from "zod";
import {
  EXTERNAL_SKILL_ID_RE,
  isAccountSkillId,
  isExternalSkillId,
  isOwnSkillId,
  isThemePackage,
} from "../skill-names.ts";
import { agentProjectId, plainPath, text, word } from "./fields.ts";

/**
 * One to nine lower-case groups joined by single hyphens: "a-b2" passes, "a--b" and "-a" do not.
 */
const PACKAGE_NAME = /^[a-z0-9]+(?:-[a-z0-9]+){0,8}$/;

/** A theme's package is no skill. */
const skillId = text(1, 64).refine(
  (id) =>
    (PACKAGE_NAME.test(id) && !isThemePackage(id)) ||
    isOwnSkillId(id) ||
    isExternalSkillId(id) ||
    isAccountSkillId(id),
  "has the wrong form",
);
const externalSkillId = text(20, 20, EXTERNAL_SKILL_ID_RE);

/**
 * The whole payload may be null or undefined, so read fresh with that in mind.
 */
export const ThemesList = z.strictObject({ fresh: z.boolean().optional() }).nullish();

export const SkillRef = z.object({ id: skillId });

export const ExternalSkillIdRef = z.strictObject({ id: externalSkillId });

/**
 * Blank strings count as missing. Trimming serves this test alone and does not change the parsed
 * value; giving both fields is allowed.
 */
export const ExternalSkillInspect = z
  .strictObject({
    source: text(1, 100_000).optional(),
    skill: text(1, 128).optional(),
    ref: text(1, 200).optional(),
    localArchivePath: plainPath.optional(),
  })
  .refine(
    ({ source, localArchivePath }) => source?.trim() || localArchivePath?.trim(),
    "a source or archive path is required",
  );
export type ExternalSkillInspect = z.infer<typeof ExternalSkillInspect>;

export const ExternalSkillInstall = z.strictObject({
  token: word(8, 128),
  scope: z.enum(["project", "app"]),
  scriptPolicy: z.enum(["instructions-only", "with-scripts"]),
  projectId: agentProjectId.optional(),
});
export type ExternalSkillInstall = z.infer<typeof ExternalSkillInstall>;

export const ExternalSkillSetInvocation = z.strictObject({
  id: externalSkillId,
  policy: z.enum(["explicit", "auto"]),
});
