/** What the creator is told of a skill from outside, in the order in which it is listed. */
export const NOTICE_ORDER = [
  "upstream_caution",
  "credential_access",
  "runs_commands",
  "global_config_mention",
  "stripped_unsafe_syntax",
  "scripts_skipped",
  "social_draft",
  "unverified_source",
] as const;
export type SkillNotice = (typeof NOTICE_ORDER)[number];

export const RISK_RANK = { low: 0, medium: 1, high: 2, blocked: 3 } as const;

/** One thing that was found in a package. */
export type SkillWarning = {
  ruleId: string;
  severity: "medium" | "high" | "blocked";
  notice: SkillNotice | null;
  file?: string;
  /** From 1. */
  line?: number;
  excerpt?: string;
  summary: string;
};

/** Why a package is refused as a whole. */
export type SkillBlock = {
  reasonCode:
    | "upstream_malware"
    | "archive_unsafe"
    | "binary_payload"
    | "invalid_skill"
    | "shell_preprocess_rce"
    | "malicious_script";
  details: string;
};

/** Each notice once, in the order of the card. */
export function deduplicateNotices(notices: (SkillNotice | null)[]): SkillNotice[] {
  return NOTICE_ORDER.filter((notice) => notices.includes(notice));
}
