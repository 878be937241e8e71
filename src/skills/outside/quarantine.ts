/*
 * Keeps inspected skills on disk until they are installed, dropped or out of date. Staging creates
 * a folder named by a random token, with a meta file, the payload and, where allowed, the scripts.
 * Later calls start from that token: assertQuarantineOwned checks expiry and user and returns the
 * meta, which payload and scripts then need to find the files and compare their digests. Nothing
 * is held in memory between calls, so the meta file is the only record of a staged skill.
 */
import { randomUUID } from "node:crypto";
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { z } from "zod";
import type { SkillReady } from "../../core/answers/skills.ts";
import { namesIn, parse, readText } from "../../platform/files/read-files.ts";
import { removeEntrySafe } from "../../platform/files/remove-entry.ts";
import { INSPECTED, sourceKindFromType } from "./external-record.ts";
import { filesSha256, type PackageFiles } from "./package-files.ts";
import { readTreeVerified, writeFilesReadOnly } from "./package-tree.ts";
import type { SanitizedSkillPackage } from "./sanitize-package.ts";

export const DEFAULT_QUARANTINE_TTL_MS = 15 * 60_000;
/**
 * The token becomes a folder name, so this pattern also keeps separators and dots out of paths
 * built from a caller's text.
 */
const TOKEN_RE = /^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i;
const PAYLOAD = "payload";
const SCRIPTS = "quarantined-scripts";

export const isQuarantineToken = (text: string) => TOKEN_RE.test(text);

/** A skill that has been inspected and waits for the creator. */
const QuarantineMeta = z.object({
  token: z.string(),
  sessionId: z.string(),
  projectId: z.string().optional(),
  createdAt: z.number(),
  expiresAt: z.number(),
  /** The installed skill that it is to replace. */
  existingId: z.string().optional(),
  defaultScope: z.enum(["project", "app"]).optional(),
  mode: z.enum(["install", "update"]),
  ...INSPECTED,
  originLabel: z.string(),
  flaggedExcerpts: z.array(z.string()),
  references: z.array(z.string()),
  scripts: z.array(
    z.object({
      path: z.string(),
      bytes: z.number(),
      content: z.string(),
      notices: z.array(z.string()),
    }),
  ),
  canIncludeScripts: z.boolean(),
  fileCount: z.number(),
  totalBytes: z.number(),
  files: z.array(z.string()),
  /** Of all files as the card shows them, and of the scripts. */
  payloadSha256: z.string(),
  scriptsSha256: z.string(),
});
export type QuarantineMeta = z.infer<typeof QuarantineMeta>;

/** Who inspects: only they may install it. */
export type SkillUser = { sessionId: string; projectId?: string };
/**
 * What the caller knows about the source and the purpose. The rest of the meta comes from the
 * inspected package, the user and the clock.
 */
export type StagingFacts = Pick<
  QuarantineMeta,
  | "mode"
  | "existingId"
  | "defaultScope"
  | "sourceType"
  | "originLabel"
  | "canonicalUrl"
  | "discoveredVia"
  | "repo"
  | "subpath"
  | "ref"
  | "commitSha"
  | "trustTier"
  | "upstreamAudit"
>;

/**
 * The clock is passed in, so creation and expiry are measured by the same one.
 */
type Needs = { quarantineDir: string; now: () => number; quarantineTtlMs?: number };

/** Where inspected skills wait until the creator has decided, each for a quarter of an hour. */
export class Quarantine {
  #needs: Needs;

  constructor(needs: Needs) {
    this.#needs = needs;
  }

  async stageQuarantine(
    made: SanitizedSkillPackage,
    { sessionId, projectId }: SkillUser,
    facts: StagingFacts,
  ): Promise<SkillReady> {
    const { now, quarantineTtlMs = DEFAULT_QUARANTINE_TTL_MS } = this.#needs;
    const token = randomUUID();
    const createdAt = now();
    const { payloadFiles, quarantinedScripts, scriptPreviews: scripts } = made;
    const { slug, originalName, name, description, contentSha256, invocationPolicy } = made;
    const { riskLevel, notices, flaggedExcerpts, strippedFields, references } = made;
    const { fileCount, totalBytes, skillMarkdown } = made;
    // A draft made from a post never gets its scripts staged. They are still listed in the meta,
    // but canIncludeScripts is false.
    const isDraft = facts.sourceType === "social-draft";
    // The digests are taken from the files in memory, before anything is written, so a later read
    // is compared with what was inspected and not with what reached the disk.
    const meta: QuarantineMeta = {
      token,
      sessionId,
      ...(projectId && { projectId }),
      createdAt,
      expiresAt: createdAt + quarantineTtlMs,
      ...facts,
      slug,
      originalName,
      name,
      description,
      contentSha256,
      invocationPolicy,
      riskLevel,
      notices,
      flaggedExcerpts,
      strippedFields,
      references,
      scripts,
      omittedScripts: scripts.map(({ path, bytes }) => ({ path, bytes })),
      canIncludeScripts: made.canIncludeScripts && !isDraft,
      fileCount,
      totalBytes,
      files: [...payloadFiles.keys()].sort(),
      payloadSha256: filesSha256(payloadFiles),
      scriptsSha256: filesSha256(quarantinedScripts),
    };
    // A fresh random token gives each staging a folder of its own; two inspections of one skill
    // don't share anything.
    const place = this.#place(token);
    try {
      await mkdir(place, { recursive: true, mode: 0o700 });
      // First, since without it the folder counts as left behind.
      const text = `${JSON.stringify(meta, null, 2)}\n`;
      await writeFile(join(place, "meta.json"), text, { mode: 0o600 });
      await writeFilesReadOnly(join(place, PAYLOAD), payloadFiles);
      // Without scripts the folder isn't created, and scripts() then throws for this token.
      if (!isDraft && quarantinedScripts.size > 0) {
        await writeFilesReadOnly(join(place, SCRIPTS), quarantinedScripts, { mode: 0o400 });
      }
    } catch (error) {
      // Half a staging is worth nothing, so the folder goes. A failure to remove it is swallowed,
      // so that the caller sees the error that came first.
      await removeEntrySafe(place).catch(() => {});
      throw error;
    }
    // The Markdown goes out with this answer only; the meta file doesn't hold it.
    return {
      kind: "skill_ready",
      token,
      expiresAt: meta.expiresAt,
      preview: previewOf(meta, skillMarkdown),
    };
  }

  /** The staged skill, if it is there, still valid, and that user's. */
  async assertQuarantineOwned(token: string, user: SkillUser): Promise<QuarantineMeta> {
    const meta = await this.#loadQuarantineMeta(token);
    if (!meta) throw new Error("the inspected skill is no longer ready; inspect it again");
    if (this.#isOver(meta)) {
      // Removal isn't waited for and its failure is ignored: the caller gets the expiry message
      // either way, and prune would find the folder later.
      void this.discard(token).catch(() => {});
      throw new Error("the inspection expired; inspect the skill again before loading");
    }
    if (meta.sessionId !== user.sessionId) {
      throw new Error("the inspection token belongs to a different session");
    }
    // Binds only if a project was given at staging. Otherwise the session alone decides.
    if (meta.projectId && meta.projectId !== user.projectId) {
      throw new Error("the inspection token belongs to a different project");
    }
    return meta;
  }

  /** The files as they were staged; nothing else is ever shown or installed. */
  async payload({ token, payloadSha256 }: QuarantineMeta): Promise<PackageFiles> {
    const files = await readTreeVerified(join(this.#place(token), PAYLOAD));
    // An added, lost, renamed or altered file changes the digest. The full digest is used and not
    // the package's, because that one leaves some files out.
    if (files?.has("SKILL.md") && filesSha256(files) === payloadSha256) return files;
    throw new Error("quarantined skill payload is missing or corrupted");
  }

  async scripts({ token, scriptsSha256 }: QuarantineMeta): Promise<PackageFiles> {
    const files = await readTreeVerified(join(this.#place(token), SCRIPTS));
    // An empty folder is refused as well, so a caller never gets an empty map back.
    if (files && files.size > 0 && filesSha256(files) === scriptsSha256) return files;
    throw new Error("quarantined script files are missing");
  }

  /**
   * Text that isn't a token is passed over silently, and nothing is removed for it.
   */
  async discard(token: string) {
    if (isQuarantineToken(token)) await removeEntrySafe(this.#place(token));
  }

  /** Removes what nobody can install any more, and tells how much that was. */
  async prune(): Promise<number> {
    let removed = 0;
    for (const name of await namesIn(this.#needs.quarantineDir)) {
      const meta = await this.#loadQuarantineMeta(name);
      // Names that aren't tokens and folders whose meta can't be read load as null, so they are
      // removed along with the expired ones.
      if (meta && !this.#isOver(meta)) continue;
      await removeEntrySafe(this.#place(name));
      removed++;
    }
    return removed;
  }

  /**
   * The moment of expiry already counts as over. Staged at 1,000,000 with the default of 900,000,
   * a skill is valid up to 1,899,999.
   */
  #isOver = ({ expiresAt }: QuarantineMeta) => expiresAt <= this.#needs.now();

  #place = (token: string) => join(this.#needs.quarantineDir, token);

  async #loadQuarantineMeta(token: string): Promise<QuarantineMeta | null> {
    if (!isQuarantineToken(token)) return null;
    const text = await readText(join(this.#place(token), "meta.json")).catch(() => null);
    // A failed check has no data, so a damaged or incomplete meta ends as null and not as an
    // error.
    const meta = QuarantineMeta.safeParse(parse(text)).data;
    // The meta must name the folder it lies in, so a staged folder copied under another token
    // isn't accepted.
    return meta?.token === token ? meta : null;
  }
}

/**
 * Picks what the creator is shown. The session, the project and the two digests for checking files
 * stay behind, and empty optional facts about the source are left out as keys.
 */
function previewOf(meta: QuarantineMeta, skillMarkdown: string): SkillReady["preview"] {
  const { canonicalUrl, repo, subpath, commitSha, sourceType, omittedScripts } = meta;
  return {
    slug: meta.slug,
    name: meta.name,
    description: meta.description,
    sourceType,
    sourceKind: sourceKindFromType(sourceType),
    originLabel: meta.originLabel,
    ...(canonicalUrl && { canonicalUrl }),
    ...(repo && { repo }),
    ...(subpath && { subpath }),
    ...(commitSha && { commitSha }),
    contentSha256: meta.contentSha256,
    trustTier: meta.trustTier,
    scriptPolicy: "instructions-only",
    invocationPolicy: meta.invocationPolicy,
    fileCount: meta.fileCount,
    totalBytes: meta.totalBytes,
    files: meta.files,
    references: meta.references,
    scripts: meta.scripts,
    scriptCount: omittedScripts.length,
    canIncludeScripts: meta.canIncludeScripts,
    strippedFields: meta.strippedFields,
    riskLevel: meta.riskLevel,
    notices: meta.notices,
    flaggedExcerpts: meta.flaggedExcerpts,
    upstreamAudit: meta.upstreamAudit,
    skillMarkdown,
  };
}
