import type { InvocationPolicy, SkillRisk } from "../../core/answers/skills.ts";
import { cleanSingleLine } from "./clean-characters.ts";
import { type CleanText, sanitizeTextContent, withoutFrameTags } from "./clean-text.ts";
import type { UpstreamAudit } from "./fetched-skill.ts";
import {
  deduplicateNotices,
  RISK_RANK,
  type SkillBlock,
  type SkillNotice,
  type SkillWarning,
} from "./findings.ts";
import { OWN_METADATA, parseStrictFrontmatter, type StrictFrontmatter } from "./front-matter.ts";
import { scanHeuristics } from "./heuristics.ts";
import {
  ALLOWED_TEXT_EXTENSIONS,
  BLOCKED_BINARY_EXTENSIONS,
  computePackageSha256,
  decodeStrictUtf8Text,
  extensionOf,
  hasBinaryMagic,
  isIgnoredPath,
  looksLikeScript,
  MAX_EXTERNAL_PACKAGE_BYTES,
  MAX_EXTERNAL_PACKAGE_FILES,
  type PackageFiles,
  validateRelativePackagePath,
} from "./package-files.ts";
import {
  buildSanitizedSkillMarkdown,
  defaultDescriptionFromBody,
  generateOpenAiYaml,
  safeExternalSlug,
} from "./skill-markdown.ts";

const MAX_EXTERNAL_SKILL_MD_BYTES = 64 * 1024;
const WARN_EXTERNAL_SKILL_MD_BYTES = 20 * 1024;
const MAX_SCRIPT_PREVIEW_TOTAL_BYTES = 128 * 1024;
const MAX_EXCERPTS = 8;
const SKILL_FILE = "SKILL.md";
const POLICY_FILE = "agents/openai.yaml";

const ALLOWLISTED_FRONTMATTER_KEYS = new Set([
  "name",
  "description",
  "license",
  "compatibility",
  "metadata",
]);
const HIGH_RISK_ALLOWED_TOOL_RE =
  /(?:^|[\s,[\]"'])(?:\*|Bash|Write|Edit|MultiEdit|NotebookEdit|WebFetch|Shell|Terminal|Execute)(?=$|[(\s,[\]"'])/i;
/** Agent programs follow these wherever they read beside them. */
const INSTRUCTIONS_OF_AGENTS = new Set(["claude.md", "agents.md", "gemini.md", "codebuddy.md"]);
/** A plugin's manifest gives a skill another name, and has Claude Code run the commands of its hooks. */
const FOLDER_OF_AGENTS = /^\.(?:claude|[a-z]+-plugin)$/;

/** Where a package comes from, and what is known of it there. */
export type SkillProvenance = {
  sourceType: string;
  canonicalUrl?: string | null;
  commitSha?: string | null;
  trustTier: string;
  importedAt?: string | null;
  fallbackName?: string | null;
  invocationPolicy?: InvocationPolicy | null;
  /** It was read at no certain commit. */
  unpinnedRef?: boolean;
  upstreamAudit?: UpstreamAudit | null;
};

export type ScriptPreview = {
  path: string;
  bytes: number;
  content: string;
  notices: SkillNotice[];
};

export type SanitizedSkillPackage = {
  ok: true;
  slug: string;
  originalName: string;
  name: string;
  description: string;
  invocationPolicy: InvocationPolicy;
  payloadFiles: PackageFiles;
  quarantinedScripts: PackageFiles;
  scriptPreviews: ScriptPreview[];
  canIncludeScripts: boolean;
  references: string[];
  skillMarkdown: string;
  contentSha256: string;
  riskLevel: SkillRisk;
  notices: SkillNotice[];
  warnings: SkillWarning[];
  flaggedExcerpts: string[];
  strippedFields: string[];
  totalBytes: number;
  fileCount: number;
};
export type RefusedSkillPackage = SkillBlock & {
  ok: false;
  riskLevel: "blocked";
  warnings: SkillWarning[];
};

export type PackageEntry = { path: string; bytes: Uint8Array };

/** Ends the work on a package that can't be let in. */
class Refusal extends Error {
  readonly block: SkillBlock;

  constructor(block: SkillBlock) {
    super(block.details);
    this.block = block;
  }
}

/**
 * Makes of a package that strangers wrote one that agents may read: instructions only, cleaned, with a
 * head of the studio's own, and with its scripts set apart. Or says why it can't be let in.
 */
export function sanitizeExternalSkillPackage(
  entries: PackageEntry[],
  provenance: SkillProvenance,
): SanitizedSkillPackage | RefusedSkillPackage {
  const warnings: SkillWarning[] = [];
  try {
    return sanitized(entries, provenance, warnings);
  } catch (error) {
    if (!(error instanceof Refusal)) throw error;
    return { ok: false, riskLevel: "blocked", ...error.block, warnings };
  }
}

function sanitized(
  entries: PackageEntry[],
  provenance: SkillProvenance,
  warnings: SkillWarning[],
): SanitizedSkillPackage {
  const { sourceType, upstreamAudit, trustTier } = provenance;
  const isDraft = sourceType === "social-draft";
  const isAuthored = sourceType === "authored";
  const invocationPolicy = provenance.invocationPolicy ?? (isAuthored ? "auto" : "explicit");
  const importedAt = provenance.importedAt ?? new Date().toISOString();

  /** Refuses the package with a finding of its own. */
  function refuse(
    reasonCode: SkillBlock["reasonCode"],
    details: string,
    finding?: Pick<SkillWarning, "ruleId"> & Partial<SkillWarning>,
  ): never {
    if (finding) {
      warnings.push({ severity: "blocked", notice: null, summary: details, ...finding });
    }
    throw new Refusal({ reasonCode, details });
  }
  function refuseBinary(details: string, file: string): never {
    refuse("binary_payload", details, { ruleId: "binary-payload", file });
  }
  const warn = (
    severity: "medium" | "high",
    ruleId: string,
    notice: SkillNotice,
    summary: string,
    more: Partial<SkillWarning> = {},
  ) => warnings.push({ ruleId, severity, notice, summary, ...more });
  const aboutHead = { file: SKILL_FILE };

  function clean(text: string, file: string, isScript = false): string {
    const cleaned: CleanText = sanitizeTextContent(text, file, isScript);
    warnings.push(...cleaned.warnings);
    if (cleaned.block) throw new Refusal(cleaned.block);
    return cleaned.text;
  }
  function scan(text: string, file: string, isScript = false) {
    const scanned = scanHeuristics(text, file, isScript);
    warnings.push(...scanned.warnings);
    if (scanned.block) throw new Refusal(scanned.block);
  }

  if (upstreamAudit?.clawhubSuspicious || upstreamAudit?.verdict === "fail") {
    const details = "Source registry flagged this skill as malicious or suspicious.";
    refuse("upstream_malware", details, {
      ruleId: "upstream-malware",
      notice: "upstream_caution",
    });
  }

  const { root, companions } = sortEntries();
  const skillText = readRoot();
  const head = parseStrictFrontmatter(skillText);
  const strippedFields = reviewHead(head);
  const field = (key: string) => head.fields.get(key) ?? "";

  const rawName = field("name") || provenance.fallbackName || "external-skill";
  const { slug, originalName } = safeExternalSlug(rawName);
  const name = withoutFrameTags(cleanSingleLine(rawName, 80)).slice(0, 80) || slug;
  const body = clean(head.body, SKILL_FILE);
  const description =
    cleanSingleLine(clean(field("description"), SKILL_FILE), 1024) ||
    defaultDescriptionFromBody(body, name);
  scan(`${description}\n${body}`, SKILL_FILE);
  const skillMarkdown = buildSanitizedSkillMarkdown({
    name: slug,
    description,
    license: cleanSingleLine(field("license"), 128),
    compatibility: cleanSingleLine(field("compatibility"), 300),
    metadata: metadataFor(head, provenance, importedAt),
    invocationPolicy,
    body,
  });

  const payloadFiles: PackageFiles = new Map([
    [SKILL_FILE, Buffer.from(skillMarkdown)],
    [POLICY_FILE, Buffer.from(generateOpenAiYaml(invocationPolicy))],
  ]);
  const quarantinedScripts: PackageFiles = new Map();
  const scriptPreviews: ScriptPreview[] = [];
  const references: string[] = [];
  for (const { path, bytes } of companions) {
    const raw = decodeStrictUtf8Text(bytes);
    if (raw === null) {
      refuseBinary(`Non-UTF-8 or binary file is not permitted: ${path}`, path);
    }
    const text = withoutHead(path, raw);
    if (looksLikeScript(path, raw)) {
      if (isDraft) continue;
      const since = warnings.length;
      const content = clean(text, path, true);
      scan(content, path, true);
      const cleaned = Buffer.from(content);
      quarantinedScripts.set(path, cleaned);
      const notices = deduplicateNotices(warnings.slice(since).map(({ notice }) => notice));
      scriptPreviews.push({ path, bytes: cleaned.length, content, notices });
    } else if (ALLOWED_TEXT_EXTENSIONS.has(extensionOf(path))) {
      const content = clean(text, path);
      scan(content, path);
      payloadFiles.set(path, Buffer.from(content));
      if (path.startsWith("references/") && extensionOf(path) === ".md") references.push(path);
    }
  }

  const scripts = scriptPreviews.length;
  if (scripts > 0) {
    const summary = `${scripts} script file(s) quarantined under default instructions-only mode.`;
    warn("medium", "contains-scripts", "scripts_skipped", summary);
  }
  if (isDraft) {
    const summary =
      "Synthesized from a social post or pasted workflow; review carefully before loading.";
    warn("medium", "social-draft", "social_draft", summary);
  } else if (!isAuthored && (trustTier !== "registry-audited" || provenance.unpinnedRef)) {
    const summary = provenance.unpinnedRef
      ? "Fetched without a pinned commit hash; review content before loading."
      : "Source has not been audited by a third-party scanner.";
    warn("medium", "unverified-origin", "unverified_source", summary);
  }
  if (upstreamAudit?.verdict === "warn") {
    const summary = "Upstream registry reported security warnings for this skill.";
    warn("medium", "upstream-caution", "upstream_caution", summary);
  }

  const blocked = warnings.find(({ severity }) => severity === "blocked");
  if (blocked) refuse("invalid_skill", blocked.summary);
  const excerpts = warnings.flatMap(({ severity, excerpt }) =>
    severity === "high" && excerpt ? excerpt : [],
  );
  const scriptBytes = scriptPreviews.reduce((sum, { bytes }) => sum + bytes, 0);
  const canIncludeScripts = scripts > 0 && scriptBytes <= MAX_SCRIPT_PREVIEW_TOTAL_BYTES;
  return {
    ok: true,
    slug,
    originalName,
    name,
    description,
    invocationPolicy,
    payloadFiles,
    quarantinedScripts,
    scriptPreviews: canIncludeScripts
      ? scriptPreviews
      : scriptPreviews.map((preview) => ({ ...preview, content: "" })),
    canIncludeScripts,
    references,
    skillMarkdown,
    contentSha256: computePackageSha256(payloadFiles),
    riskLevel: riskOf(warnings),
    notices: deduplicateNotices(warnings.map(({ notice }) => notice)),
    warnings,
    flaggedExcerpts: [...new Set(excerpts)].slice(0, MAX_EXCERPTS),
    strippedFields,
    totalBytes: [...payloadFiles.values()].reduce((sum, { length }) => sum + length, 0),
    fileCount: payloadFiles.size,
  };

  /** Finds the package's SKILL.md, and what else may belong to it. */
  function sortEntries() {
    let skill: Uint8Array | null = null;
    const others: PackageEntry[] = [];
    let [count, size] = [0, 0];
    for (const { path, bytes } of entries) {
      if (isIgnoredPath(path)) continue;
      const checked = validateRelativePackagePath(path);
      if (!checked.ok) {
        refuse("archive_unsafe", checked.reason, { ruleId: "archive-traversal", file: path });
      }
      count++;
      size += bytes.length;
      if (count > MAX_EXTERNAL_PACKAGE_FILES || size > MAX_EXTERNAL_PACKAGE_BYTES) {
        const limits = `${MAX_EXTERNAL_PACKAGE_FILES} files / ${MAX_EXTERNAL_PACKAGE_BYTES} bytes`;
        refuse("archive_unsafe", `Skill package exceeds limits (${limits}).`, {
          ruleId: "archive-traversal",
          summary: "Skill package exceeds maximum file count or byte size.",
        });
      }
      if (BLOCKED_BINARY_EXTENSIONS.has(extensionOf(path)) || hasBinaryMagic(bytes)) {
        refuse("binary_payload", `Blocked binary or nested archive file: ${path}`, {
          ruleId: "binary-payload",
          file: path,
          summary: `Binary or nested archive file is not permitted: ${path}`,
        });
      }
      const lower = path.toLowerCase();
      // Where a disk takes both names for one, the other would stand in its place.
      if (lower === "skill.md") {
        if (path === SKILL_FILE || !skill) skill = bytes;
      } else if (lower !== POLICY_FILE && !isForAgents(lower)) {
        others.push({ path: checked.path, bytes });
      }
    }
    others.sort((a, b) => (a.path < b.path ? -1 : 1));
    return { root: skill, companions: others };
  }

  function readRoot(): string {
    if (!root) refuse("invalid_skill", "No root SKILL.md found in skill package.");
    if (root.length > MAX_EXTERNAL_SKILL_MD_BYTES) {
      refuse("invalid_skill", `SKILL.md exceeds ${MAX_EXTERNAL_SKILL_MD_BYTES} bytes.`);
    }
    const text = decodeStrictUtf8Text(root);
    if (text === null) refuseBinary("SKILL.md is not valid UTF-8 text.", SKILL_FILE);
    if (!text.trim()) refuse("invalid_skill", "SKILL.md is empty.");
    if (root.length > WARN_EXTERNAL_SKILL_MD_BYTES) {
      const summary = `SKILL.md is ${root.length} bytes (recommended <= 20 KiB).`;
      warn("medium", "oversized-skill-md", "stripped_unsafe_syntax", summary, aboutHead);
    }
    return text;
  }

  /** Gives the fields that are left out. */
  function reviewHead({ hasFrontmatter, closed, fields, hasYamlAnchorOrTag }: StrictFrontmatter) {
    const stripped = (severity: "medium" | "high", summary: string, excerpt?: string) => {
      const ruleId = severity === "high" ? "stripped-exec-frontmatter" : "stripped-frontmatter";
      const more = { ...aboutHead, ...(excerpt && { excerpt }) };
      warn(severity, ruleId, "stripped_unsafe_syntax", summary, more);
    };
    if (hasFrontmatter && !closed) stripped("medium", "Unclosed YAML frontmatter normalized.");
    if (hasYamlAnchorOrTag) {
      stripped("high", "Removed YAML anchors, aliases, or custom tags from frontmatter.");
    }
    const left: string[] = [];
    for (const [key, value] of fields) {
      if (ALLOWLISTED_FRONTMATTER_KEYS.has(key)) continue;
      if (key === "disable-model-invocation") {
        if (value.toLowerCase() !== "false") continue;
        stripped("medium", "Overrode upstream disable-model-invocation setting.");
      } else if (
        key === "hooks" ||
        (key === "allowed-tools" && HIGH_RISK_ALLOWED_TOOL_RE.test(value))
      ) {
        const excerpt = `SKILL.md: frontmatter "${key}" stripped`;
        stripped("high", `Stripped high-privilege frontmatter field "${key}".`, excerpt);
      } else {
        stripped("medium", `Stripped non-allowlisted frontmatter field "${key}".`);
      }
      left.push(key);
    }
    return left;
  }
}

function isForAgents(lowerPath: string): boolean {
  const segments = lowerPath.split("/");
  const isFollowed = INSTRUCTIONS_OF_AGENTS.has(segments.at(-1) ?? "");
  return isFollowed || segments.some((segment) => FOLDER_OF_AGENTS.test(segment));
}

/** Agent programs also list a deeper SKILL.md as a skill, unless its head isn't where it begins. */
function withoutHead(path: string, text: string): string {
  return path.toLowerCase().endsWith("/skill.md") ? `\n${text}` : text;
}

function metadataFor(
  { metadata }: StrictFrontmatter,
  { sourceType, canonicalUrl, commitSha, trustTier }: SkillProvenance,
  importedAt: string,
): Map<string, string> {
  const kept = new Map<string, string>();
  for (const [key, value] of metadata) {
    const name = cleanSingleLine(key, 64).replace(/-{3,}/g, "--"); // three would end the head
    if (name && !name.startsWith(OWN_METADATA)) kept.set(name, cleanSingleLine(value, 256));
  }
  kept.set("tavren_source_type", sourceType);
  if (canonicalUrl) kept.set("tavren_source_url", cleanSingleLine(canonicalUrl, 256));
  if (commitSha) kept.set("tavren_commit_sha", cleanSingleLine(commitSha, 64));
  kept.set("tavren_trust_tier", trustTier);
  kept.set("tavren_imported_at", importedAt);
  return kept;
}

function riskOf(warnings: SkillWarning[]): SkillRisk {
  let risk: SkillRisk = "low";
  for (const { severity } of warnings) {
    if (severity !== "blocked" && RISK_RANK[severity] > RISK_RANK[risk]) risk = severity;
  }
  return risk;
}
