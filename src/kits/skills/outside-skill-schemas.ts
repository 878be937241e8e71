/*
 * Holds the descriptions and argument schemas of the tools for outside skills as plain data;
 * nothing is fetched or installed here. The texts lay out an order of calls:
 * inspect_external_skill or draft_local_skill puts a skill into quarantine, and
 * install_external_skill takes the token from either once the creator has approved. Managing and
 * exporting then work on installed skills by id. Three small helpers build the schemas, so that
 * all of them treat extra and required properties alike.
 */
import { say } from "../../studio/tool-schemas/builders.ts";

/**
 * What is passed as more is spread last, so it adds limits such as maxLength, and would also win
 * over type or description. A limit named only in the description, such as the 64 KiB of a draft's
 * body, isn't part of the schema.
 */
const text = (description: string, more: object = {}) => ({ type: "string", description, ...more });
/**
 * A string limited to the listed values. The default that a description mentions, as for source in
 * the search, is text for the agent and not a default in the schema.
 */
const choice = (values: string[], description: string) => text(description, { enum: values });
/**
 * Properties that aren't listed are ruled out, in nested records too, so a new argument has to be
 * added here before an agent may send it. The required list is left out when it is empty:
 * inspect_external_skill has none at its top level, as either source or draft will do, while a
 * draft must have name, description and body.
 */
const record = (properties: object, required: string[] = []) => ({
  type: "object",
  properties,
  ...(required.length > 0 && { required }),
  additionalProperties: false,
});

/** What agents are told of the tools for skills from outside. */
export const OUTSIDE_SKILL_TOOLS = {
  search_external_skills: {
    description:
      "Searches open skill registries and GitHub for skills. It installs nothing and leaves the global folders of agents alone.",
    inputSchema: record(
      {
        query: text("A few keywords", { minLength: 1, maxLength: 120 }),
        source: choice(["all", "skills-sh", "clawhub", "github"], "Where to look; all by default"),
        limit: { type: "integer", minimum: 1, maximum: 20, default: 8 },
      },
      ["query"],
    ),
  },
  inspect_external_skill: {
    description: say(
      "Fetches a skill from outside, cleans and audits it, and puts it into quarantine, where it waits for the creator's approval.",
      "Pass `source`, or a `draft` that you wrote from a post or a workflow.",
    ),
    inputSchema: record({
      source: text(
        "owner/repo, owner/repo@skill, the address of a registry's page, a repository, gist, well-known index, archive or post, or a pasted install command, which is read and never run. Never a path of this computer.",
      ),
      skill: text("One skill of a source that has several"),
      ref: text("A branch, tag or commit"),
      draft: record(
        {
          name: text("In kebab-case", { maxLength: 64 }),
          description: text("What it does and when to use it", { maxLength: 500 }),
          body: text("Markdown, at most 64 KiB"),
          sourceUrl: text("The post's address, if it was read in this session"),
        },
        ["name", "description", "body"],
      ),
    }),
  },
  install_external_skill: {
    description:
      "Loads an inspected skill from quarantine into Tavren's own, isolated store once the creator has approved it, brings the workspace up to date, and returns the cleaned playbook for use in this turn.",
    inputSchema: record(
      {
        token: text("From inspect_external_skill or draft_local_skill"),
        scope: choice(
          ["project", "app"],
          "What the card suggests first. The creator decides on the card.",
        ),
      },
      ["token"],
    ),
  },
  manage_external_skills: {
    description:
      "Lists the skills from outside in Tavren's store, saves one that a project tried to the library for all projects, updates one, or removes one.",
    inputSchema: record(
      {
        action: choice(["list", "promote", "update", "remove"], "What to do"),
        id: text("The skill, for all but list"),
      },
      ["action"],
    ),
  },
  draft_local_skill: {
    description:
      "Checks, cleans and puts into quarantine a skill that you wrote with the creator, or a new version of one. install_external_skill saves it.",
    inputSchema: record(
      {
        name: text("In kebab-case", { maxLength: 64 }),
        description: text("What it does, and when it is to be used", { maxLength: 1024 }),
        body: text("The Markdown of SKILL.md, without front matter"),
        files: {
          type: "array",
          description: "Further text files, such as reference pages, assets or scripts",
          items: record({ path: text("Inside the package"), content: text("Its whole text") }, [
            "path",
            "content",
          ]),
        },
        existingId: text("A skill made here that is to be changed"),
        license: text("An SPDX identifier"),
        compatibility: text("What it needs"),
        testPrompts: {
          type: "array",
          description: "3 to 5 messages that should make an agent use it",
          items: { type: "string" },
        },
      },
      ["name", "description", "body"],
    ),
  },
  export_local_skill: {
    description:
      'Writes an installed skill as a portable ".skill" archive into the project\'s "docs" folder, or else the workspace\'s "exports" folder.',
    inputSchema: record({ id: text("The skill") }, ["id"]),
  },
};
/**
 * Taken from the keys above, so adding, renaming or removing a tool there changes this union, and
 * code typed by it, without a second list to keep in step.
 */
export type OutsideSkillTool = keyof typeof OUTSIDE_SKILL_TOOLS;
