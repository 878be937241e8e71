/*
 * Turns upload sources into real paths of regular files, or throws. Each source is first matched
 * to a place it may come from: the asset resolver, the workspace or project folder, or a scratch
 * root. Its links are then resolved, and the resulting path is checked for credentials and
 * application data. The order matters, because a harmless name can be a link to a protected file.
 */
import { realpath, stat } from "node:fs/promises";
import { basename, isAbsolute, join, normalize, resolve, sep } from "node:path";
import { asOnDisk } from "../../platform/files/file-names.ts";
import { fromShell } from "../../platform/files/shell-path.ts";
import { readableIn, staysInside } from "../../render/work-folders/work-paths.ts";

/**
 * Matches whole names in any case: "ID_RSA.pub" and ".env.local" are refused, "cookies.txt" is
 * not.
 */
const BLOCKED_BASENAME_RE =
  /^(\.env(\..+)?|\.npmrc|\.netrc|\.pypirc|\.git|\.ssh|id_(rsa|ed25519|ecdsa).*|cookies(-(journal|wal|shm))?|local state|login data|web data)$/is;
/**
 * Matches whole folder names anywhere in the path: "/w/connectors/a" is refused,
 * "/w/connectors2/a" passes.
 */
const BLOCKED_SEGMENT_RE =
  /(^|[/\\])(\.ssh|\.gnupg|\.aws|\.kube|\.tavren|browser-profiles|connectors)([/\\]|$)/i;

export type UploadSource = {
  /** Media of the project. */
  assetId?: string;
  /** A path in the session's workspace or the project's folder. */
  workspacePath?: string;
  /**
   * Checked against the scratch roots alone; the workspace and the project don't count for it.
   */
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

export type AuthorizedUpload = { path: string; label: string; size: number };

/** The files that sources mean, when every one of them may leave this computer. */
export async function authorizeSources(
  sources: UploadSource[],
  context: UploadContext,
  deps: UploadDeps,
): Promise<AuthorizedUpload[]> {
  if (sources.length === 0) {
    throw new Error("upload_empty: at least one upload source is required");
  }
  const { projectId } = context;
  // Being async, it turns a direct throw of projectFolder into a rejection, which the catch below
  // handles. Null and "" become undefined.
  const projectFolder = async () => (await deps.projectFolder?.(projectId)) || undefined;
  // A workspace or project that can't be resolved authorizes nothing. The data folder falls back
  // to its given path instead, because without one its check would be skipped.
  const places = {
    workspace: await realPathOf(context.workspace),
    project: await realPathOf(await projectFolder().catch(() => undefined)),
    userData: (await realPathOf(deps.userDataDir)) ?? deps.userDataDir,
  };

  const authorized: AuthorizedUpload[] = [];
  // One refusal throws and so refuses the whole list.
  for (const source of sources) {
    const found = await meant(source, context, deps, places);
    // A source with none of the three fields is skipped, so the result can be shorter than the
    // list.
    if (!found) continue;
    // From here on only the real path is used: for the checks, the size and the result.
    const path = await realPathOf(found.path);
    const file = path ? await stat(path).catch(() => undefined) : undefined;
    // A folder gets the same answer as a missing file.
    if (!path || !file?.isFile()) throw new Error(`upload_missing: ${found.missing}`);
    assertNotBlockedSecretPath(path, places.userData, places.workspace);
    authorized.push({ path, label: found.label || basename(path), size: file.size });
  }
  return authorized;
}

type Places = {
  workspace: string | undefined;
  project: string | undefined;
  userData: string | undefined;
};
/** A path that may be read, and what is said when nothing is there. */
type Meant = { path: string; label?: string | undefined; missing: string };

async function meant(
  { assetId, workspacePath, scratchPath }: UploadSource,
  context: UploadContext,
  deps: UploadDeps,
  places: Places,
): Promise<Meant | undefined> {
  // When several fields are set, the first in this order wins. An empty string still counts as
  // set.
  if (assetId !== undefined) return assetFile(assetId, context, deps);
  if (workspacePath !== undefined) return workFile(workspacePath, places);
  if (scratchPath !== undefined) return scratchFile(scratchPath, deps.scratchRoots ?? []);
  return undefined;
}

async function assetFile(
  assetId: string,
  { projectId, sessionId }: UploadContext,
  { resolveAssetPaths }: UploadDeps,
): Promise<Meant> {
  if (!resolveAssetPaths) {
    const lack = "project asset resolver is not configured on this browser target";
    throw new Error(`upload_unavailable: ${lack}`);
  }
  const [found] = await resolveAssetPaths(projectId, sessionId, [assetId]);
  if (!found?.path) {
    const lack = `project asset ${assetId} could not be found on this computer`;
    throw new Error(`unknown_asset: ${lack}`);
  }
  // An asset may lie outside the workspace and the project, as the resolver vouches for its place.
  // The checks on the real path still follow.
  return { ...found, missing: `file for asset ${assetId} does not exist` };
}

async function workFile(path: string, { workspace, project }: Places): Promise<Meant> {
  // Relative paths start from the workspace, and from the project only when there is no workspace.
  const base = workspace ?? project;
  if (!isAbsolute(path) && !base) {
    const lack = "no session workspace or project folder is active to authorize workspacePath";
    throw new Error(`upload_denied: ${lack}`);
  }
  // An absolute path makes resolve ignore the base. The lookup on disk finds a name that is stored
  // in another Unicode form than the one asked for.
  const file = await asOnDisk(resolve(base ?? sep, fromShell(path)));
  // Both folders are tried, so an absolute path into the project passes even when a workspace is
  // the base.
  for (const root of [workspace, project]) {
    if (root && (await readableIn(root, file))) {
      return { path: file, missing: `${path} is not a regular file` };
    }
  }
  const outside = `${path} is outside this session's workspace and project folder`;
  const advice = "import external media with import_media first or pass an assetId";
  throw new Error(`upload_denied: ${outside}; ${advice}`);
}

async function scratchFile(path: string, roots: string[]): Promise<Meant> {
  if (roots.length === 0) {
    throw new Error("upload_denied: scratchPath uploads are not enabled on this target");
  }
  for (const root of roots) {
    // Being inside any one root is enough.
    if (await staysInside(root, path)) {
      return { path, missing: "scratch file is missing or not a regular file" };
    }
  }
  throw new Error("upload_denied: scratchPath resides outside Tavren scratch directories");
}

async function realPathOf(path: string | undefined): Promise<string | undefined> {
  // A path that is absent or can't be resolved gives undefined, and the callers decide what that
  // means.
  return path ? realpath(path).catch(() => undefined) : undefined;
}

/** Refuses credentials, and what the application keeps for itself. The path must be a real one. */
export function assertNotBlockedSecretPath(path: string, userDataDir?: string, workspace?: string) {
  const name = basename(path);
  if (BLOCKED_BASENAME_RE.test(name) || BLOCKED_SEGMENT_RE.test(path)) {
    throw new Error(`upload_denied: refusing to upload sensitive or credential file (${name})`);
  }
  // Without a data folder only the name checks above apply.
  if (!userDataDir) return;
  const userData = normalize(userDataDir);
  // The added separator keeps "/data/user2" from counting as part of "/data/user".
  const isWithin = (folder: string) => path === folder || path.startsWith(folder + sep);
  if (!isWithin(userData)) return;
  // A workspace may lie within the data folder. With data in "/u" and the workspace "/u/w",
  // "/u/w/a.mp4" passes and "/u/settings.json" goes on to be refused.
  if (workspace && isWithin(normalize(workspace))) return;
  // Agent media is the other exception: files below that folder pass.
  if (path.startsWith(join(userData, "agents", "media") + sep)) return;
  const refused = "files inside Tavren application data cannot be uploaded to web pages";
  throw new Error(`upload_denied: ${refused}`);
}
