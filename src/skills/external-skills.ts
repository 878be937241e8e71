import type { ExternalSkillRecord as Installed } from "./outside/external-record.ts";

/** A skill from outside, as far as others have to know it. */
export type ExternalSkillRecord = Pick<
  Installed,
  | "id"
  | "slug"
  | "name"
  | "description"
  | "scope"
  | "sourceType"
  | "contentSha256"
  | "invocationPolicy"
>;

/** What others need of the store of such skills. Where there is none, it is missing. */
export type ExternalSkills = {
  listForProject(projectId: string): Promise<ExternalSkillRecord[]>;
  /** Null when there is none that the project may use, or when it has no such reference. */
  readSkill(
    id: string,
    reference: string | undefined,
    projectId: string,
  ): Promise<{
    record: ExternalSkillRecord;
    /** As a model may read it. */
    content: string;
    references: string[];
    files: string[];
  } | null>;
  /** Puts a copy into a folder, and gives the name that it has there. */
  copyInto(skill: ExternalSkillRecord, target: string, name: string): Promise<string>;
};
