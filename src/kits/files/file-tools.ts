import type { LocalTool } from "../../agents/tool-server/tool-contract.ts";
import type { KitNeeds } from "../kit.ts";
import { importMedia } from "./import-media.ts";
import { manageVoices } from "./manage-voices.ts";
import { SCRATCH_ROOTS } from "./place-file.ts";

/** Brings what lies on this computer into the project, and voices into the creator's account. */
export function fileTools(needs: KitNeeds, scratchRoots = SCRATCH_ROOTS): LocalTool[] {
  return [importMedia({ ...needs, scratchRoots }), manageVoices(needs)];
}
