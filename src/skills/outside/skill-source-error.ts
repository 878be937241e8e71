export type SkillSourceCode =
  | "invalid_input"
  | "local_path_forbidden"
  | "ssrf_blocked"
  | "fetch_failed"
  | "not_found"
  | "archive_unsafe"
  | "digest_mismatch";

/** Why a skill can't be had from where it should come. Its message is for the creator and the agent. */
export class SkillSourceError extends Error {
  override readonly name = "SkillSourceError";
  readonly code: SkillSourceCode;

  constructor(code: SkillSourceCode, message: string) {
    super(message);
    this.code = code;
  }
}

/** A page may not be read, since its address isn't a public one. No other way to it is tried then. */
export class PageExtractSsrfError extends Error {
  override readonly name = "PageExtractSsrfError";
  readonly code = "ssrf_blocked";
}
