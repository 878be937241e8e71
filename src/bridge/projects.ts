/*
 * Reads, writes and watches projects, and takes in the calls of projectFiles, so that a page finds
 * both in one object.
 */
import { IPC } from "../core/ipc-table.ts";
import { invoke } from "./invoke.ts";
import { projectFiles } from "./project-files.ts";
import { watchProject } from "./project-watch.ts";

type Part = "project" | "meta" | "transcripts" | "captions";

export const projects = {
  list: () => invoke(IPC.projectsList),
  read: (id: string, part: Part) => invoke(IPC.projectsRead, { id, part }),
  write: (id: string, part: Part, json: string) => invoke(IPC.projectsWrite, { id, part, json }),
  remove: (id: string) => invoke(IPC.projectsRemove, { id }),
  reveal: (id: string) => invoke(IPC.projectsReveal, { id }),
  // Pushes about other projects are filtered out by watchProject. The caller has to call the
  // answered function to end the watch.
  watch: (id: string, change: () => void) => watchProject(id, IPC.projectsChanged, () => change()),
  ...projectFiles,
  checkpoints: (id: string) => invoke(IPC.projectsCheckpoints, { id }),
};
