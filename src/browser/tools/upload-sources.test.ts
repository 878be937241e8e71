/*
 * Runs the upload authorization against real files in a temporary folder. A tree with a workspace,
 * a project, a data folder and an outside folder is laid out first, and a table then pairs each
 * source with the label or the refusal it must give. Each row becomes a test of its own.
 */
import assert from "node:assert/strict";
import { mkdir, mkdtempDisposable, realpath, symlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { after, test } from "node:test";
import { authorizeSources, type UploadSource } from "./upload-sources.ts";

/**
 * The system's temporary folder may itself be a link. Resolving it first makes these paths equal
 * to the real paths that authorization works with.
 */
const temp = await mkdtempDisposable(join(await realpath(tmpdir()), "uploads-"));
after(() => temp.remove());
const at = (path: string) => join(temp.path, path);
/**
 * NFD splits the syllables into letters: the name looks like the one asked for in the table, but
 * has other code points.
 */
const fromMac = "가을.mp4".normalize("NFD");
for (const path of [
  "work/film.mp4",
  `work/${fromMac}`,
  "work/.env.local",
  "work/keys/ID_ed25519.pub",
  "work/.SSH/config",
  "work/connectors2/film.mp4",
  "project/clip.mp4",
  "elsewhere/footage.mov",
  "user/settings.json",
  "user/connectors/accounts.json",
  "user/agents/media/voice.wav",
]) {
  await mkdir(dirname(at(path)), { recursive: true });
  await writeFile(at(path), path);
}
await mkdir(at("work/media"));
// One link leads out of the workspace and is allowed, labelled with the real file's name; the next
// leads into the data folder and is refused.
await symlink(at("elsewhere/footage.mov"), at("work/media/linked.mov"));
await symlink(at("user/settings.json"), at("work/media/settings.mov"));

/**
 * The data folder is also the scratch root, so scratch paths in it pass the root check and reach
 * the later ones.
 */
const deps = {
  userDataDir: at("user"),
  projectFolder: () => at("project"),
  scratchRoots: [at("user")],
  resolveAssetPaths: async (_project: string, _session: string, [id = ""]: string[]) =>
    id === "known" ? [{ path: at("elsewhere/footage.mov"), label: "Holiday" }] : [],
};
const context = { projectId: "p", sessionId: "s", workspace: at("work") };

/**
 * The message names only the last part of the path, so ".SSH/config" is reported as "config".
 */
const secret = (name: string) => new RegExp(`^Error: upload_denied: refusing .* \\(${name}\\)$`);
const outside = /^Error: upload_denied: .* is outside this session's workspace and project folder/;
const ownData = /^Error: upload_denied: files inside Tavren application data/;
const uploads: [UploadSource, label: string | RegExp][] = [
  [{ assetId: "known" }, "Holiday"],
  [{ assetId: "other" }, /^Error: unknown_asset: project asset other/],
  [{ workspacePath: "film.mp4" }, "film.mp4"],
  [{ workspacePath: "가을.mp4" }, fromMac],
  [{ workspacePath: "connectors2/film.mp4" }, "film.mp4"],
  [{ workspacePath: at("project/clip.mp4") }, "clip.mp4"],
  [{ workspacePath: "media/linked.mov" }, "footage.mov"],
  [{ workspacePath: "media/settings.mov" }, ownData],
  [{ workspacePath: "../elsewhere/footage.mov" }, outside],
  [{ workspacePath: "keys" }, /^Error: upload_missing: keys is not a regular file$/],
  [{ workspacePath: ".env.local" }, secret(".env.local")],
  [{ workspacePath: "keys/ID_ed25519.pub" }, secret("ID_ed25519.pub")],
  [{ workspacePath: ".SSH/config" }, secret("config")],
  [{ scratchPath: at("user/settings.json") }, ownData],
  [{ scratchPath: at("user/connectors/accounts.json") }, secret("accounts.json")],
  [{ scratchPath: at("user/agents/media/voice.wav") }, "voice.wav"],
  [{ scratchPath: at("elsewhere/footage.mov") }, /outside Tavren scratch directories$/],
];
for (const [source, expected] of uploads) {
  const [path = ""] = Object.values(source);
  test(`a page asks for ${path.replace(temp.path, "")}`, async () => {
    const authorized = authorizeSources([source], context, deps);
    // The expression is matched against the error as text, hence the "Error: " at the start of the
    // patterns.
    if (expected instanceof RegExp) await assert.rejects(authorized, expected);
    else assert.equal((await authorized)[0]?.label, expected);
  });
}
