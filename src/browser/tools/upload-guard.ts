import type { ElementTarget } from "./element-target.ts";

export type UploadSource = {
  /** Media of the project. */
  assetId?: string;
  /** A path in the session's workspace or the project's folder. */
  workspacePath?: string;
  scratchPath?: string;
};
export type UploadContext = {
  projectId: string;
  sessionId: string;
  /** The folder that the session works in. */
  workspace?: string | undefined;
};
export type UploadDeps = {
  userDataDir?: string | undefined;
  projectFolder?: (
    projectId: string,
  ) => string | null | undefined | Promise<string | null | undefined>;
  resolveAssetPaths?: (
    projectId: string,
    sessionId: string,
    assetIds: string[],
  ) => Promise<{ path: string; label?: string }[]>;
  scratchRoots?: string[] | undefined;
};
export type UploadOptions = {
  timeoutMs?: number;
  signal?: AbortSignal | undefined;
  /** "direct-only" never opens the page's file chooser. */
  mode?: "direct-only" | "auto";
};
export type Uploaded = { resolvedCount: number; labels: string[]; totalBytes: number };

/** The one way by which files of this computer get into a page. */
export type FileUploadGuard = {
  setFiles(
    target: ElementTarget,
    sources: UploadSource[],
    context: UploadContext,
    options?: UploadOptions,
  ): Promise<Uploaded>;
};
