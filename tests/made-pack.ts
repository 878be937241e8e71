/*
 * Builds UI packs for tests with a real signature. `makePack` writes the pages and a `ui.json`,
 * packs them with `tar`, measures the archive and signs the resulting ref. The signature can be
 * checked with the key in `packMaker`, as both come from one key pair.
 */
import { createHash, generateKeyPairSync, sign } from "node:crypto";
import { mkdir, readFile, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { run } from "../src/platform/run.ts";
import { uiPackSignedText } from "../src/shell/packs/ui-pack-signature.ts";
import type { UiPackRef } from "../src/shell/site-policy.ts";

/**
 * Made anew in each process, so a pack verifies only against the `packMaker` of the process that
 * signed it.
 */
const { publicKey, privateKey } = generateKeyPairSync("ed25519");
const COMMIT = "c".repeat(40);

/** The maker of the packs that tests use. */
export const packMaker = {
  publicKey,
  publicText: publicKey.export({ format: "der", type: "spki" }).subarray(-32).toString("base64"),
};

/** Makes a signed pack as the maker does; its archive lies beside the folder. */
export async function makePack(
  folder: string,
  number: number,
  pages: Record<string, string>,
  change: Partial<UiPackRef> = {},
): Promise<{ ref: UiPackRef; archive: string }> {
  const about = JSON.stringify({ number, shellLevel: 12, commit: COMMIT });
  // Spread last, so this text wins over a page that is also called `ui.json`.
  const files = Object.entries({ ...pages, "ui.json": about });
  for (const [name, text] of files) {
    await mkdir(dirname(join(folder, name)), { recursive: true });
    await writeFile(join(folder, name), text);
  }
  const archive = `${folder}.tar.gz`;
  // Files are named one by one, so the archive has no entries for folders.
  const packed = ["--format=ustar", "-czf", archive, "-C", folder, ...files.map(([name]) => name)];
  await run("tar", packed, AbortSignal.timeout(30_000));
  const bytes = await readFile(archive);
  // Sizes are in bytes, not characters: a page "é" adds 2 to `unpackedSize`. `ui.json` counts in
  // it and in `files`.
  const ref: UiPackRef = {
    number,
    commit: COMMIT,
    shellLevel: 12,
    size: bytes.length,
    unpackedSize: files.reduce((sum, [, text]) => sum + Buffer.byteLength(text), 0),
    files: files.length,
    sha256: createHash("sha256").update(bytes).digest("hex"),
    url: "",
    required: false,
    signature: "",
    ...change,
  };
  // Signed after `change` is applied, so an altered field still has a matching signature unless
  // `change` brings its own. Ed25519 takes no separate digest, hence the null.
  const signature = sign(null, Buffer.from(uiPackSignedText(ref)), privateKey).toString("base64");
  return { ref: { ...ref, signature: change.signature ?? signature }, archive };
}
