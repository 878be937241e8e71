import type { KeyObject } from "node:crypto";
import { stat } from "node:fs/promises";
import { devEnv } from "../../core/dev-env.ts";
import { digestOf } from "../../platform/files/digest.ts";
import { isSignedBy, publicKeyFrom } from "../maker-signature.ts";
import type { UiPackRef } from "../site-policy.ts";

/** Who publishes the application names their own key and hosts here. */
const UI_PACK_PUBLIC_KEYS = ["526Xmh8/WTtU6RIOxG7jnE3TIX9O5SxBsita+enkp0c="];
const PACK_HOSTS = ["packages.tavren.example", "cdn.tavren.example"];
const PACK_PATH = "/desktop/ui/";

const SIGNED_FORMAT = ["tavren-ui-pack", 1];

/** What the maker signs. The address is left out: a pack may move. */
export function uiPackSignedText(pack: UiPackRef): string {
  const { number, commit, shellLevel, size, unpackedSize, files, sha256 } = pack;
  const signed = [number, commit, shellLevel, size, unpackedSize, files, sha256];
  return [...SIGNED_FORMAT, ...signed].join("\n");
}

/** Whose signatures count. A development build may add a key. */
export function uiPackKeys(): KeyObject[] {
  const texts = [...UI_PACK_PUBLIC_KEYS, devEnv("TAVREN_UI_PACK_KEY") ?? ""];
  return texts.flatMap((text) => publicKeyFrom(text) ?? []);
}

export function signatureOk(pack: UiPackRef, keys: KeyObject[]): boolean {
  return isSignedBy(keys, uiPackSignedText(pack), pack.signature);
}

/** Whether a downloaded file is the archive that was signed. */
export async function archiveMatches(path: string, { size, sha256 }: UiPackRef): Promise<boolean> {
  try {
    const file = await stat(path);
    if (!file.isFile() || file.size !== size) return false;
    return (await digestOf(path)) === sha256;
  } catch {
    return false;
  }
}

export function packUrlAllowed(address: string, packaged: boolean): boolean {
  const url = URL.parse(address);
  if (!url || url.username || url.password) return false;
  const { protocol, hostname, pathname } = url;
  if (protocol === "https:" && PACK_HOSTS.includes(hostname) && pathname.startsWith(PACK_PATH)) {
    return true;
  }
  const isHere = hostname === "127.0.0.1" || hostname === "localhost";
  return !packaged && isHere && (protocol === "http:" || protocol === "https:");
}
