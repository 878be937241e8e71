/** What pages are told of documents. No imports: pages use these types too. */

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
