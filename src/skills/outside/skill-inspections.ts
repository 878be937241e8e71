/*
 * Brings a skill from a source, a page draft or an agent's own writing through cleaning into
 * quarantine, where it waits under a token. The card for the creator and the installation both
 * read what was staged, not the source again. An update fetches the recorded source, compares it
 * with the installed package and is staged only if something differs. Two things are kept in
 * memory: the tokens being installed, and the pages each session has read, which decide whether a
 * draft keeps its source address.
 */
import type {
  InspectAnswer,
  ScriptPolicy,
  SkillReady,
  SkillScope,
} from "../../core/answers/skills.ts";
import { isExternalSkillId } from "../../core/skill-names.ts";
import {
  cardForPromotion,
  cardForStaged,
  mayIncludeScripts,
  type SkillCard,
} from "./approval-card.ts";
import { type AuthoredSkillChecks, validateAuthoredSkill } from "./authored-checks.ts";
import {
  computeStableId,
  type ExternalSkillRecord,
  externalSkillDirName,
  isUpdatable,
} from "./external-record.ts";
import { type ExternalSkills, failedCheck, notFound, textOf } from "./external-skills.ts";
import { fetchExternalSource } from "./fetch-source.ts";
import { noAudit, type SkillSourceDeps, type SkillSourceResult } from "./fetched-skill.ts";
import { fetchGithubRepo } from "./github-repo.ts";
import { readLocalArchiveBounded } from "./local-archive.ts";
import {
  computePackageSha256,
  type PackageFiles,
  validateRelativePackagePath,
} from "./package-files.ts";
import { isQuarantineToken, Quarantine, type SkillUser } from "./quarantine.ts";
import {
  type SanitizedSkillPackage,
  type SkillProvenance,
  sanitizeExternalSkillPackage,
} from "./sanitize-package.ts";
import { serializeYamlString, wrapExternalSkillForModel } from "./skill-markdown.ts";
import { SkillSourceError } from "./skill-source-error.ts";

type Caller = SkillUser & { signal?: AbortSignal };
type SkillDraft = { name: string; description?: string; body: string; sourceUrl?: string };
/**
 * `body` is the text below the head; the head is made from the other fields. For that reason
 * `files` must not hold a SKILL.md of its own.
 */
export type AuthoredSkill = {
  name: string;
  body: string;
  description?: string;
  license?: string;
  compatibility?: string;
  files?: { path: string; content?: string }[];
  testPrompts?: string[];
  /** The skill that is to be changed. */
  existingId?: string;
};
/**
 * A refusal of the content, returned as an answer with its reason. Wrong input by the caller is
 * thrown instead.
 */
type Blocked = Extract<InspectAnswer, { kind: "blocked" }>;
type Needs = {
  /** Where inspected skills wait. */
  quarantineDir: string;
  skills: ExternalSkills;
  now?: () => number;
  quarantineTtlMs?: number;
  sources?: SkillSourceDeps;
};

const invalid = (message: string) => new SkillSourceError("invalid_input", message);

/**
 * Everything between a source and an installed skill: it is fetched, cleaned, shown to the creator, and
 * installed exactly as it was shown.
 */
export class SkillInspections {
  #skills: ExternalSkills;
  #quarantine: Quarantine;
  #sourceDeps: SkillSourceDeps;
  #now: () => number;
  /** Tokens that are being installed now. */
  #installing = new Set<string>();
  /** The pages that each session has read, as addresses without their fragments. */
  #read = new Map<string, Set<string>>();

  constructor({ quarantineDir, skills, now = Date.now, quarantineTtlMs, sources }: Needs) {
    this.#skills = skills;
    this.#now = now;
    this.#quarantine = new Quarantine({ quarantineDir, now, quarantineTtlMs });
    // `sources` is spread last, so it can replace the file reader and the clock.
    this.#sourceDeps = { readLocalFile: readLocalArchiveBounded, now, ...sources };
  }

  /** Looks at what a text names, or at a skill that an agent made of a page. */
  async inspect(
    {
      source,
      draft,
      ...which
    }: { source?: string; skill?: string; ref?: string; draft?: SkillDraft },
    caller: Caller & { allowLocalFile?: boolean },
  ): Promise<InspectAnswer> {
    if (draft && source) throw invalid("Provide either source or draft, not both.");
    if (draft) return this.#inspectDraft(draft, caller);
    if (!source?.trim()) throw invalid("A source URL/reference or draft is required.");
    const { signal, allowLocalFile } = caller;
    let found: SkillSourceResult;
    try {
      const how = { ...which, allowLocalFile, signal };
      found = await fetchExternalSource(source, how, this.#sourceDeps);
    } catch (error) {
      // Only an unsafe archive becomes an answer; other failures, such as a source that isn't
      // found, go on to the caller.
      if (!(error instanceof SkillSourceError) || error.code !== "archive_unsafe") throw error;
      return { kind: "blocked", reasonCode: error.code, details: error.message };
    }
    switch (found.kind) {
      case "collection":
        return { ...found, kind: "skill_collection" };
      case "social": {
        const { url, title, text, textTruncated, extractedLinks, loginWall } = found.page;
        // Both the address that was asked for and the page's own are kept, so a later draft may
        // name either.
        for (const address of [source, url]) this.#recordFetchedUrl(caller.sessionId, address);
        const page = { url, title, text, textTruncated, extractedLinks, loginWall };
        return { kind: "social_content", ...page };
      }
      case "pasted-prose": {
        const { text, extractedLinks } = found;
        // Pasted text has no address, so nothing is recorded for the session, and a later draft
        // can't gain a source from it.
        const page = { url: "", title: "", textTruncated: false, loginWall: false };
        return { kind: "social_content", ...page, text, extractedLinks };
      }
      case "files": {
        // What is named here stays out of `facts`, which goes both to the sanitizer and into
        // quarantine.
        const {
          kind: _files,
          files,
          fallbackName,
          unpinnedRef,
          ignoredShellTail,
          ...facts
        } = found;
        // A fetched skill comes in as "explicit", while a newly authored one starts as "auto".
        const about = {
          ...facts,
          fallbackName,
          unpinnedRef,
          invocationPolicy: "explicit" as const,
        };
        const made = this.#sanitize(files, about);
        // Only a refusal has a `kind`; a cleaned package doesn't. The other callers of `#sanitize`
        // tell them apart in the same way.
        if ("kind" in made) return { ...made, sourceLabel: found.originLabel };
        return this.#quarantine.stageQuarantine(made, caller, { mode: "install", ...facts });
      }
    }
  }

  /** Looks at a skill that an agent has written with the creator, and says what could be better. */
  async draftAuthored(
    given: AuthoredSkill,
    user: SkillUser,
  ): Promise<(SkillReady & { qualityChecks: AuthoredSkillChecks }) | Blocked> {
    const [name, body, description] = [given.name, given.body, given.description ?? ""].map((one) =>
      one.trim(),
    ) as [string, string, string];
    if (!name || !body) throw invalid("Authored skill requires both name and body.");
    const { existingId, license, compatibility, testPrompts } = given;
    // Null means a new skill. An id that is given but unknown, or that belongs to a skill not
    // authored here, throws before anything is staged.
    const known = existingId ? await this.#ownSkill(existingId, user) : null;

    const head = { name, description, license, compatibility };
    const files: PackageFiles = new Map([["SKILL.md", Buffer.from(draftMarkdown(head, body))]]);
    const companions = (given.files ?? []).map(({ path, content = "" }) => ({ path, content }));
    // An unsafe path gives a blocked answer, a blank or reserved one throws. If two companions
    // share a path, the later content stands in the package.
    for (const { path, content } of companions) {
      if (!path.trim()) throw invalid("Companion file path is required.");
      const checked = validateRelativePackagePath(path.trim());
      if (!checked.ok) {
        return { kind: "blocked", reasonCode: "archive_unsafe", details: checked.reason };
      }
      // Compared in lower case, so "Skill.MD" can't slip in beside the SKILL.md built above.
      if (["skill.md", "agents/openai.yaml"].includes(checked.path.toLowerCase())) {
        throw invalid("Pass SKILL.md via name, description, and body instead of files.");
      }
      files.set(checked.path, Buffer.from(content));
    }
    // The skill being edited is left out, or its own slug would count as taken. For a new skill
    // `known?.id` is undefined and nothing is filtered.
    const others = (await this.#skills.listAll()).filter(({ id }) => id !== known?.id);
    const qualityChecks = validateAuthoredSkill({
      name,
      description,
      body,
      files: companions,
      testPrompts,
      existingSlugs: others.map(({ slug }) => slug),
    });
    const facts = {
      ...MADE_HERE,
      sourceType: "authored" as const,
      originLabel: "",
      canonicalUrl: null,
      trustTier: "user-authored" as const,
      upstreamAudit: noAudit(this.#sourceDeps),
    };
    // An edit keeps the policy that the skill already has.
    const invocationPolicy = known?.invocationPolicy ?? "auto";
    const made = this.#sanitize(files, { ...facts, fallbackName: name, invocationPolicy });
    if ("kind" in made) return made;
    // With `known` null the spread adds no `existingId` at all, and installation then computes an
    // id. An edit proposes the scope that the skill has, a new skill "project".
    const staged = await this.#quarantine.stageQuarantine(made, user, {
      mode: known ? "update" : "install",
      ...(known && { existingId: known.id }),
      defaultScope: known?.scope ?? "project",
      ...facts,
    });
    // The quality checks don't hold up staging; they are handed back beside the token.
    return { ...staged, qualityChecks };
  }

  /** The card on which the creator decides. It can be asked for again. */
  async readQuarantineForConfirm(
    token: string,
    user: SkillUser,
    proposed: { mode?: "install" | "update"; scope?: SkillScope } = {},
  ): Promise<SkillCard> {
    // An installation ends by discarding the staged files, so no card is built from them while it
    // runs.
    if (this.#installing.has(token)) throw new Error("this skill is already being loaded");
    // Ownership is checked before any staged file is read.
    const meta = await this.#quarantine.assertQuarantineOwned(token, user);
    return cardForStaged(meta, textOf(await this.#quarantine.payload(meta)), proposed);
  }

  /**
   * Works on a skill that is already installed, so no token is involved. The card is built only
   * from a package that passes verification; otherwise this throws.
   */
  async buildPromoteConfirm(id: string): Promise<SkillCard> {
    const skill = await this.#skills.get(id);
    if (!skill) throw notFound(id);
    const files = await this.#skills.verifyPackage(skill);
    if (!files) throw failedCheck(id);
    return cardForPromotion(skill, files);
  }

  discardQuarantine(token: string): Promise<void> {
    return this.#quarantine.discard(token);
  }

  pruneExpiredQuarantine(): Promise<number> {
    return this.#quarantine.prune();
  }

  /** Installs what the creator has seen, and as they decided. A token is good for one time. */
  async installFromQuarantine(
    token: string,
    { scope, scriptPolicy, ...user }: SkillUser & { scope: SkillScope; scriptPolicy: ScriptPolicy },
  ) {
    if (!isQuarantineToken(token)) throw new Error("invalid quarantine token");
    if (this.#installing.has(token)) {
      throw new Error("this inspection token has already been used");
    }
    // No await lies between the check and this line, so two calls with the same token can't both
    // get through.
    this.#installing.add(token);
    try {
      return await this.#install(token, user, { scope, scriptPolicy });
    } finally {
      // Runs after a failure, too, so the token can be tried again as long as its files are still
      // staged. After success `#install` has already discarded them.
      this.#installing.delete(token);
    }
  }

  /**
   * Checks come first, then the files are gathered, then the record is written, and the token is
   * discarded last. An error before the end thus leaves the staged skill where it is.
   */
  async #install(
    token: string,
    user: SkillUser,
    { scope, scriptPolicy }: { scope: SkillScope; scriptPolicy: ScriptPolicy },
  ) {
    const meta = await this.#quarantine.assertQuarantineOwned(token, user);
    const { projectId } = user;
    if (scope === "project" && !projectId) throw new Error("project scope requires a projectId");
    const withScripts = scriptPolicy === "with-scripts";
    // The policy comes with the call, so it is held against what was staged, whatever the card
    // offered.
    if (withScripts && !mayIncludeScripts(meta)) {
      throw new Error("bundled scripts cannot be enabled for this skill");
    }
    const payload = await this.#quarantine.payload(meta);
    // Scripts are kept apart from the payload and join it only here. Without them, the package and
    // its hash cover the payload alone.
    const scripts = withScripts ? await this.#quarantine.scripts(meta) : [];
    const files: PackageFiles = new Map([...payload, ...scripts]);

    // An update keeps its id. A computed id may be installed already, too, and then `known` is set
    // in the callback below.
    const id = meta.existingId ?? computeStableId(meta);
    const record = await this.#skills.install(id, files, (known, now) => {
      // "app" sticks: installing again with scope "project" doesn't take it back.
      const isForAll = known?.scope === "app" || scope === "app";
      // Adds this project to the earlier ones: known projects ["b"] and project "a" give ["a",
      // "b"]. For scope "app" the list is emptied below.
      const projects = new Set([...(known?.projectIds ?? []), ...(projectId ? [projectId] : [])]);
      // An authored skill may change its slug with an edit. Others keep the one they were
      // installed with, even if the source now gives another name.
      const isOwn = meta.sourceType === "authored";
      const { discoveredVia } = meta;
      // `installedAt` survives a new installation and `updatedAt` doesn't. With scripts included,
      // the "scripts_skipped" notice and the list of omitted scripts would be untrue, so both are
      // dropped.
      return {
        id,
        dirName: externalSkillDirName(id),
        slug: isOwn ? meta.slug : (known?.slug ?? meta.slug),
        originalName: meta.originalName,
        name: meta.name,
        description: meta.description,
        sourceType: meta.sourceType,
        canonicalUrl: meta.canonicalUrl,
        ...(discoveredVia && { discoveredVia }),
        repo: meta.repo,
        subpath: meta.subpath,
        ref: meta.ref,
        commitSha: meta.commitSha,
        contentSha256: computePackageSha256(files),
        trustTier: meta.trustTier,
        scriptPolicy,
        scope: isForAll ? "app" : "project",
        projectIds: isForAll ? [] : [...projects].sort(),
        invocationPolicy: meta.invocationPolicy,
        installedAt: known?.installedAt ?? now,
        updatedAt: now,
        riskLevel: meta.riskLevel,
        notices: meta.notices.filter((notice) => !withScripts || notice !== "scripts_skipped"),
        strippedFields: meta.strippedFields,
        omittedScripts: withScripts ? [] : meta.omittedScripts,
        upstreamAudit: meta.upstreamAudit,
      };
    });
    // Only now, when the installation has succeeded, is the token used up.
    await this.#quarantine.discard(token);
    const { references, originLabel: sourceLabel } = meta;
    // Taken from the record that was returned, so the playbook agrees with what is installed.
    const { name, description } = record;
    const about = { id, name, description, sourceLabel, references };
    const playbook = wrapExternalSkillForModel({ ...about, markdown: textOf(files) });
    return { record, playbook, references };
  }

  /** Fetches an installed skill again, and has it wait like a new one when there is another version. */
  async stageUpdate(
    id: string,
    caller: Caller,
  ): Promise<
    | { upToDate: true; record: ExternalSkillRecord }
    | ({ upToDate: false; inspect: SkillReady } & SkillCard)
  > {
    externalSkillDirName(id);
    const skill = await this.#skills.get(id);
    if (!skill) throw notFound(id);
    if (!isUpdatable(skill)) {
      throw new Error("this external skill does not have an updatable remote source");
    }
    const found = await this.#fetchAgain(skill, caller.signal);
    // The source may have turned into a page or a collection since; then this throws and doesn't
    // choose for the creator.
    if (found.kind !== "files") {
      throw new Error("upstream source no longer resolves to a single skill package");
    }
    // Type, name and policies stay as recorded, while commit, trust tier and audit come from the
    // new fetch.
    const { sourceType, originalName, invocationPolicy, discoveredVia, scriptPolicy } = skill;
    const { commitSha, trustTier, upstreamAudit, originLabel, unpinnedRef } = found;
    const canonicalUrl = found.canonicalUrl ?? skill.canonicalUrl;
    const facts = { sourceType, canonicalUrl, commitSha, trustTier, upstreamAudit };
    // Cleaned with the skill's present policy, so a policy switched after installation doesn't
    // pass for a change at the source.
    const about = { ...facts, unpinnedRef, invocationPolicy, fallbackName: originalName };
    const made = this.#sanitize(found.files, about);
    // The return type has no blocked answer, so a refusal is thrown here, unlike in `inspect`.
    if ("kind" in made) throw new SkillSourceError("archive_unsafe", made.details);

    const installed = await this.#skills.verifyPackage(skill);
    // A package that fails verification never counts as the same, so a damaged skill is staged
    // again even if its source hasn't changed.
    const isSame = installed && sameMeaningfulContent(installed, made, scriptPolicy);
    // Equal content from another commit is still staged, because the record gets its new commit
    // only through an installation.
    if (isSame && skill.commitSha === commitSha) return { upToDate: true, record: skill };

    // What the fetch leaves null is filled from the record, so the updated skill can still be
    // fetched by it next time.
    const inspect = await this.#quarantine.stageQuarantine(made, caller, {
      mode: "update",
      existingId: id,
      ...facts,
      ...(discoveredVia && { discoveredVia }),
      originLabel,
      repo: found.repo ?? skill.repo,
      subpath: found.subpath ?? skill.subpath,
      ref: found.ref ?? skill.ref,
    });
    const proposed = { mode: "update" as const, scope: skill.scope };
    // Goes by the new token, so this card passes the same ownership check as one asked for later.
    const card = await this.readQuarantineForConfirm(inspect.token, caller, proposed);
    return { upToDate: false, inspect, ...card };
  }

  /** From a repository by what the record says of it: no address could say that without loss. */
  #fetchAgain(skill: ExternalSkillRecord, signal?: AbortSignal): Promise<SkillSourceResult> {
    const { repo, ref, subpath, originalName, canonicalUrl, sourceType: type } = skill;
    // Without a repository only the address is left, and the original name selects the skill if
    // there are several.
    if (!repo) {
      const how = { skill: originalName, signal };
      return fetchExternalSource(canonicalUrl ?? "", how, this.#sourceDeps);
    }
    // "ann/grain" gives owner "ann" and name "grain".
    const [owner = "", name = ""] = repo.split("/");
    const which = { owner, repo: name, ref, subpath, skillSelector: originalName };
    // These two keep their own type; any other record with a repository is fetched as "github".
    const sourceType = type === "skills-sh" || type === "clawhub" ? type : "github";
    return fetchGithubRepo({ ...which, sourceType }, this.#sourceDeps, signal);
  }

  async #inspectDraft(draft: SkillDraft, user: SkillUser): Promise<InspectAnswer> {
    const [name, body] = [draft.name.trim(), draft.body.trim()];
    if (!name || !body) throw invalid("Draft requires both name and body.");
    const address = normalizeUrlForSessionSet(draft.sourceUrl ?? "");
    // An address counts only if this session has read it. Otherwise the draft is still staged, but
    // with no source address, so an agent can't credit a page it never opened.
    const wasFetchedInSession = address !== null && this.#read.get(user.sessionId)?.has(address);
    const facts = {
      ...MADE_HERE,
      sourceType: "social-draft" as const,
      originLabel: "social-draft",
      canonicalUrl: wasFetchedInSession ? address : null,
      trustTier: "social-draft" as const,
      upstreamAudit: noAudit(this.#sourceDeps),
    };
    const text = draftMarkdown({ name, description: draft.description?.trim() ?? "" }, body);
    const made = this.#sanitize(new Map([["SKILL.md", Buffer.from(text)]]), {
      ...facts,
      fallbackName: name,
      invocationPolicy: "explicit",
    });
    return "kind" in made
      ? made
      : this.#quarantine.stageQuarantine(made, user, { mode: "install", ...facts });
  }

  /**
   * Finds a skill that may be edited. The id's form is checked first, then whether this project
   * has the skill, then whether it was authored here; each step fails with its own error.
   */
  async #ownSkill(id: string, { projectId }: SkillUser): Promise<ExternalSkillRecord> {
    if (!isExternalSkillId(id)) throw invalid(`Invalid external skill id: ${id}`);
    const skill = await this.#skills.getForProject(id, projectId);
    if (!skill) throw notFound(id);
    if (skill.sourceType !== "authored") {
      throw new Error("only locally created skills can be edited in place");
    }
    return skill;
  }

  #sanitize(files: PackageFiles, about: SkillProvenance): SanitizedSkillPackage | Blocked {
    const entries = Array.from(files, ([path, bytes]) => ({ path, bytes }));
    // The time comes from the injected clock and differs between fetches, which is why
    // `sameMeaningfulContent` leaves it out.
    const importedAt = new Date(this.#now()).toISOString();
    const made = sanitizeExternalSkillPackage(entries, { ...about, importedAt });
    if (made.ok) return made;
    return { kind: "blocked", reasonCode: made.reasonCode, details: made.details };
  }

  #recordFetchedUrl(sessionId: string, address: string) {
    const plain = normalizeUrlForSessionSet(address);
    if (plain === null) return;
    // `add` returns the set itself, so one line serves both a new session and a known one.
    this.#read.set(sessionId, (this.#read.get(sessionId) ?? new Set()).add(plain));
  }
}

/** What a skill has that comes from no other place. */
const MADE_HERE = { repo: null, subpath: null, ref: null, commitSha: null } as const;

/** Null for what is no address of a page. */
function normalizeUrlForSessionSet(text: string): string | null {
  // `URL.parse` gives null for bad text where the constructor would throw; an empty text ends here
  // as well.
  const url = URL.parse(text.trim());
  if (!url || !/^https?:$/.test(url.protocol)) return null;
  // A fragment only points into a page, so two addresses that differ in nothing else are one page.
  url.hash = "";
  return url.href;
}

/**
 * Name and description are written even when empty, other fields only if they hold text: a license
 * of two blanks gives no line. Values are quoted as JSON, so a line break in one can't begin
 * another field.
 */
function draftMarkdown(head: Record<string, string | undefined>, body: string): string {
  const lines = Object.entries(head).flatMap(([key, value]) =>
    value?.trim() || key === "name" || key === "description"
      ? `${key}: ${serializeYamlString(value?.trim() ?? "")}`
      : [],
  );
  return ["---", ...lines, "---", "", body, ""].join("\n");
}

/** Whether a package says what the installed one says, whenever each of them was fetched. */
export function sameMeaningfulContent(
  installed: PackageFiles,
  {
    payloadFiles,
    quarantinedScripts,
  }: Pick<SanitizedSkillPackage, "payloadFiles" | "quarantinedScripts">,
  scriptPolicy: ScriptPolicy,
): boolean {
  // For a skill installed without scripts, a change in the source's scripts alone makes no
  // difference.
  const scripts = scriptPolicy === "with-scripts" ? quarantinedScripts : [];
  const candidate: PackageFiles = new Map([...payloadFiles, ...scripts]);
  // Drops the import time, which is new with each cleaning. Without this, two fetches of one
  // unchanged skill would differ.
  const undated = (files: PackageFiles) =>
    textOf(files).replace(/^ {2}tavren_imported_at:.*$/m, "");
  // Equal sizes, with each candidate path also installed, mean the same set of paths. {SKILL.md,
  // a} and {SKILL.md, b} both have two, but one path finds no partner.
  return (
    candidate.size === installed.size &&
    undated(candidate) === undated(installed) &&
    candidate.entries().every(([path, bytes]) => {
      // SKILL.md was compared above without its date; byte by byte it would differ. The other
      // files must match exactly.
      const own = installed.get(path);
      return own && (path === "SKILL.md" || Buffer.compare(own, bytes) === 0);
    })
  );
}
