import { faultMessage, log } from "../core/log.ts";

/** Clears up what a removed project leaves behind, by what each part of that is called. */
export function clearedWith(parts: Record<string, (projectId: string) => Promise<unknown>>) {
  return async (projectId: string) => {
    for (const [what, clear] of Object.entries(parts)) {
      try {
        await clear(projectId);
      } catch (error) {
        log.warn(`${what} cleanup failed for project ${projectId}: ${faultMessage(error)}`);
      }
    }
  };
}
