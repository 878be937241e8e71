import { resolve } from "node:path";
import { isWithin, leadsInto } from "../../storage/project/project-layout.ts";

/** Where a path that an agent gave lies in its working folder. Null when it leads out, by a link too. */
export async function placeInWorkspace(workspace: string, given: string): Promise<string | null> {
  const folder = resolve(workspace);
  const place = resolve(folder, given);
  return isWithin(folder, place) && (await leadsInto(folder, place)) ? place : null;
}
