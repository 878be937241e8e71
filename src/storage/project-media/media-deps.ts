import type { MediaProbe } from "../media/media-facts.ts";
import type { MediaEntry, ProjectManifest } from "../project/project-manifest.ts";
import type { MediaLooks, RegisteredFile } from "./media-looks.ts";

/** A creator's file as it is now. */
export type Original = { path: string; size: number; mtimeMs: number; dev: number; ino: number };

/** A file of the media keep. */
export type KeptFile = {
  path: string;
  name: string;
  class: "copy" | "generated" | "library";
  /** The web address that it came from. */
  source?: string;
};

/** What work on a project's media asks of others. */
export type MediaSources = {
  /** The creator's file with a signature, as far as it is known, or the one that lies in a folder. */
  original: (sig: string, folder?: string) => Promise<Original | null>;
  /** The media keep's file with a signature. */
  kept: (sig: string) => Promise<KeptFile | null>;
  /** Makes a file known. Null for one without a signature. */
  register: (file: string) => Promise<RegisteredFile | null>;
  probe: MediaProbe;
  /** Many go at once: on Windows each call takes a second. */
  trash: (...paths: string[]) => Promise<void>;
  newAssetId: () => string;
  now: () => number;
};

/** The media of one project. */
export type ProjectMedia = {
  /** The real path of the project's folder. */
  folder: string;
  book: ProjectManifest;
};

/** One piece of work on a project's media. */
export type MediaDeps = MediaSources &
  ProjectMedia & {
    looks: MediaLooks;
    /** Whether the work may end with `PutOff`, to be done again a moment later. */
    mayPutOff: boolean;
    /** Whether a film or sound is broken; undefined while nobody knows. */
    isBroken: (sig: string) => boolean | undefined;
    /** Whether a link may lead there: not to what the system keeps for itself. */
    linkable: (path: string) => boolean;
    /** Copies a file into the project. That of a large one ends with `StillCopied`, until it is made. */
    copy: (source: string, target: string) => Promise<void>;
    /** Hears that a medium can come in now. */
    landed: (sig: string) => void;
    /** Whether files that have gone from the folder are only on their way, with the whole folder. */
    isMoving: (gone: MediaEntry[]) => Promise<boolean>;
    /** The entries whose files were made since the book was stored: without it they go again. */
    made: MediaEntry[];
    /** Stores the book as it is now. */
    save: () => Promise<void>;
    /** The signatures of media that aren't on this computer yet. */
    awaited: Set<string>;
    /** The assets that the editor listed in its last save although their files had gone. */
    unheard: string[];
    /** What went wrong with single media. */
    failures: unknown[];
  };
