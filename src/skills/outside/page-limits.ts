import { sliceUtf16Safe } from "../../platform/files/file-names.ts";
import type { ExtractedLink } from "./page-links.ts";

export const SKILL_PAGE_TEXT_LIMIT = 48_000;
export const MAX_TITLE = 200;

/** A page of the web as far as a skill could be made of it. */
export type SkillPage = {
  /** Where the text really came from. */
  url: string;
  title: string;
  text: string;
  textTruncated: boolean;
  extractedLinks: ExtractedLink[];
  /** It only asks its reader to sign in. */
  loginWall: boolean;
  tier: "tier1-json" | "tier1-html" | "tier2-offscreen";
};

/** A page's words, no more of them than anybody gets. */
export const withinLimits = (title: string, text: string) => ({
  title: sliceUtf16Safe(title, MAX_TITLE),
  text: sliceUtf16Safe(text, SKILL_PAGE_TEXT_LIMIT),
  textTruncated: text.length > SKILL_PAGE_TEXT_LIMIT,
});
