/*
 * Sends requests about the people in a project's media. Listing, scanning and forgetting take the
 * sources along, while naming goes by project and person alone.
 */
import { IPC } from "../core/ipc-table.ts";
import type { PeopleList } from "../core/payloads/analysis.ts";
import { given, invoke } from "./invoke.ts";

type Sources = PeopleList["sources"];

/** The people in a project's media. */
export const people = {
  list: (projectId: string, sources: Sources) => invoke(IPC.peopleList, { projectId, sources }),
  /** `cancelScan` stops it under its ticket. */
  scan: (projectId: string, sources: Sources, ticket?: string) =>
    invoke(IPC.peopleScan, { projectId, sources, ...given({ ticket }) }),
  // A null name is sent on as null, not left out.
  name: (projectId: string, personId: string, name: string | null) =>
    invoke(IPC.peopleName, { projectId, personId, name }),
  forget: (projectId: string, sources: Sources) => invoke(IPC.peopleForget, { projectId, sources }),
};
