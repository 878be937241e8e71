import type { IPC } from "../ipc-table.ts";
import type { MediaKind } from "./media.ts";

/** A medium as the editor lists it. */
export type ListedAsset = {
  assetId: string;
  contentSig: string;
  sig: string;
  label: string;
  kind: MediaKind;
  size: number;
  mime: string;
  createdAt: number;
  w?: number;
  h?: number;
  durationSec?: number;
};

export type GroupsView = {
  groups: string[];
  /** The group of each asset; empty for the top of "media". */
  assets: Record<string, string>;
};

export type PanelFile = {
  /** From the project's folder. */
  path: string;
  name: string;
  folder: string;
  kind: MediaKind | "lut" | "doc" | "file";
  /** What the file is to the media book: "link", "file", "copy", "generated", "library", "render". */
  source: string | null;
  assetId: string | null;
  sig: string | null;
  /** Whether the editor lists it. */
  inIndex: boolean;
  /** A link whose original can't be reached. */
  offline: boolean;
  /** A film or sound that is damaged, empty or cut off. Missing while nobody knows. */
  isBroken?: boolean;
  size: number;
  modifiedAt: number;
};

export type PanelView = { folders: { path: string; count: number }[]; files: PanelFile[] };

/** What the editor has to take over into its list of media. */
export type PanelNews = {
  /** The assets made of new files. */
  added?: ListedAsset[];
  /** The new names of assets. */
  renamed?: Record<string, string>;
  /** The assets whose files have gone. */
  removed?: string[];
  /** The assets that took the place of others. */
  replaced?: { from: string; to: string }[];
};

export type RenamedFile = { assetId: string | null; path: string; label: string };

/** The assets that went from the project, and the paths of the files that went to the trash. */
export type Removal = { removed: string[]; trashed: string[] };

/** A link leads only to a file of the content that it had. */
export type Relinked = "not-linked" | "different" | "relinked";

/** Where a word is said in a project's media, in seconds. */
export type TranscriptHit = { path: string; at: number; to: number; text: string };

/** About the files in a project's folder. */
export type PanelAnswers = {
  [IPC.projectsGroups]: (GroupsView & { added?: ListedAsset[] }) | null;
  [IPC.projectsCreateGroup]: GroupsView;
  [IPC.projectsRenameGroup]: GroupsView;
  [IPC.projectsRemoveGroup]: { view: GroupsView; removed: string[] };
  [IPC.projectsPlaceMedia]: GroupsView;

  [IPC.projectsWriteLut]: string | null;
  [IPC.projectsReadLut]: string | null;

  [IPC.projectsPanel]: (PanelView & PanelNews) | null;
  [IPC.projectsRenameFile]: PanelView & RenamedFile;
  [IPC.projectsMoveFiles]: PanelView;
  [IPC.projectsRemoveFiles]: PanelView & Removal;
  [IPC.projectsTrashFiles]: PanelView & Removal;
  [IPC.projectsRelinkFile]: { result: Relinked; view: PanelView } | null;
  [IPC.projectsSearchFiles]: TranscriptHit[];
  [IPC.projectsRevealFile]: boolean;
  [IPC.projectsOpenFile]: boolean;
  [IPC.projectsAddFiles]: { view: PanelView; added: string[] };
  [IPC.projectsPickFiles]: { sigs: string[]; linked: number } | null;
};
