import { basename } from "node:path";
import { readComposition } from "../../agents/host/agent-workspaces.ts";
import { asText } from "../../agents/runtimes/loosely.ts";
import type { ToolContext } from "../../agents/tool-server/tool-contract.ts";
import { CODE_STAGE_EDIT_DIR } from "../../render/stage/edit-watch.ts";

/** An agent's page, by its path in the folder that the agent works in. */
export type Entry = { workspace: string; path: string };

/** The page that a call names, or the one saved last. Fails when there is none. */
export async function compositionEntry(page: unknown, ctx: ToolContext): Promise<Entry> {
  const workspace = workspaceOf(ctx);
  const name = pageName(page);
  const paths = await readComposition(workspace);
  const [newest] = paths;
  if (newest === undefined) {
    throw new Error(
      "no composition page yet: there is no HTML file in edit/ of your working directory that defines frameAt",
    );
  }
  if (name === undefined) return { workspace, path: newest };
  const path = paths.find((one) => basename(one) === name);
  if (path !== undefined) return { workspace, path };
  const names = paths.map((one) => basename(one)).join(", ");
  throw new Error(`no composition page named ${name}; the pages are: ${names}`);
}

export function workspaceOf({ workspace }: ToolContext): string {
  if (workspace) return workspace;
  throw new Error("this session has no working directory, so there is no composition page to draw");
}

/** The file name of a page in "edit", however an agent wrote it. */
export function pageName(value: unknown): string | undefined {
  const given = asText(value).trim();
  if (!given) return undefined;
  if (/^[\\/]/.test(given) || given.split(/[\\/]/).includes("..")) {
    throw new Error("`page` must be an HTML file inside edit/, such as page.html");
  }
  const name = given.replace(/^(\.[\\/])?edit[\\/]/i, "");
  if (/[\\/]/.test(name)) {
    throw new Error("`page` must be an HTML file directly inside edit/, such as page.html");
  }
  return name;
}

export const entryOf = (name: string) => `${CODE_STAGE_EDIT_DIR}/${name}`;
