import type { IPC } from "../ipc-table.ts";

export type ProjectDocument = { path: string; text: string; version: string; readOnly: boolean };

export type ListedDocument = {
  path: string;
  title: string;
  updatedAt: number;
  size: number;
  /** Whether the creator has yet to settle what an agent changed. */
  review: boolean;
};

export type WriteResult =
  | { ok: true; version: string }
  | { ok: false; reason: "changed"; current: ProjectDocument | null }
  | { ok: false; reason: "failed" };

/** "you" is the creator, and "outside" any program but an agent. */
export type Author = "you" | "agent" | "outside";
export type DocumentVersion = { id: string; at: number; by: Author; size: number };

export type DocumentAnswers = {
  [IPC.projectDocumentsList]: ListedDocument[];
  [IPC.projectDocumentsRead]: ProjectDocument | null;
  [IPC.projectDocumentsWrite]: WriteResult;
  [IPC.projectDocumentsCreate]: { path: string } | null;
  [IPC.projectDocumentsRename]: { path: string } | null;
  [IPC.projectDocumentsRemove]: boolean;
  [IPC.projectDocumentsReview]: { base: string } | null;
  [IPC.projectDocumentsSetReview]: void;
  [IPC.projectDocumentsVersions]: DocumentVersion[];
  [IPC.projectDocumentsVersion]: string | null;
  /** The address of each picture. */
  [IPC.projectDocumentsImages]: Record<string, string | null>;
};
