import { execFile } from "node:child_process";
import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";
import { existsSync } from "node:fs";
import { join } from "node:path";
import { promisify } from "node:util";
import { readText } from "./files/read-files.ts";
import { writeFileWhole } from "./files/write-file.ts";
import { application, folder } from "./identity.ts";
import { logger } from "./log.ts";
import { runPowerShell } from "./powershell.ts";

const log = logger("safe-storage");

const CIPHER = "aes-256-gcm";
const KEY_BYTES = 32;
const NONCE_BYTES = 12;
const TAG_BYTES = 16;
/** The keyring may first ask the user for its password. */
const PATIENCE_MS = 30_000;

let key: Promise<Buffer | null> | undefined;

/**
 * Encrypts short texts with a key that lies in the keyring of the user's desktop, or that Windows keeps to the
 * user. Where there is neither it is not available, and nothing takes its place.
 */
export const safeStorage = {
  isAvailable: async () => (await keyringKey()) !== null,

  /** Gives Base64. */
  async seal(text: string): Promise<string> {
    const nonce = randomBytes(NONCE_BYTES);
    const cipher = createCipheriv(CIPHER, await keyOrFail(), nonce);
    const hidden = Buffer.concat([cipher.update(text, "utf8"), cipher.final()]);
    return Buffer.concat([nonce, cipher.getAuthTag(), hidden]).toString("base64");
  },

  /** Fails for what this user's keyring didn't seal, and for what was changed since. */
  async open(sealed: string): Promise<string> {
    const bytes = Buffer.from(sealed, "base64");
    const textAt = NONCE_BYTES + TAG_BYTES;
    const options = { authTagLength: TAG_BYTES };
    const nonce = bytes.subarray(0, NONCE_BYTES);
    const cipher = createDecipheriv(CIPHER, await keyOrFail(), nonce, options);
    cipher.setAuthTag(bytes.subarray(NONCE_BYTES, textAt));
    return Buffer.concat([cipher.update(bytes.subarray(textAt)), cipher.final()]).toString("utf8");
  },
};

async function keyOrFail(): Promise<Buffer> {
  const found = await keyringKey();
  if (!found) throw new Error("this computer has no keyring that is open");
  return found;
}

/** The keyring is asked once, and only when somebody needs it: it may put a question to the user. */
function keyringKey(): Promise<Buffer | null> {
  key ??= findKey().catch((error: Error) => {
    log.info(`not available: ${error.message.trim()}`);
    return null;
  });
  return key;
}

async function findKey(): Promise<Buffer> {
  if (process.platform === "win32") return keyOnWindows();
  const { DBUS_SESSION_BUS_ADDRESS: bus, XDG_RUNTIME_DIR: runtime = "" } = process.env;
  // Without a bus the program would start one that nobody ends.
  if (!bus && !existsSync(join(runtime, "bus"))) throw new Error("no desktop session");
  const attributes = ["application", application.name, "use", "safe-storage"];
  const kept = await secretTool(["lookup", ...attributes]).catch((error) => {
    if (error.code === 1 && !error.stderr) return null; // none yet
    throw error;
  });
  if (kept !== null) {
    const found = Buffer.from(kept, "base64");
    if (found.length !== KEY_BYTES) throw new Error("the keyring has another kind of key");
    return found;
  }
  const made = randomBytes(KEY_BYTES);
  const label = `--label=${application.name} safe storage`;
  await secretTool(["store", label, ...attributes], made.toString("base64"));
  return made;
}

async function keyOnWindows(): Promise<Buffer> {
  const file = join(folder("userData"), "safe-storage.key");
  const kept = await readText(file);
  // Windows may have forgotten the user's own key, as with a new password. Then what was sealed is lost.
  const found = kept && (await protect({ isSealed: true, text: kept }).catch(() => null));
  if (found) return Buffer.from(found, "base64");
  const made = randomBytes(KEY_BYTES);
  await writeFileWhole(file, await protect({ isSealed: false, text: made.toString("base64") }));
  return made;
}

const PROTECT = `
if ($asked.isSealed) {
  Say ([Net.NetworkCredential]::new('', (ConvertTo-SecureString $asked.text)).Password)
} else {
  Say (ConvertTo-SecureString $asked.text -AsPlainText -Force | ConvertFrom-SecureString)
}`;

const protect = (asked: { isSealed: boolean; text: string }) =>
  runPowerShell(PROTECT, asked, AbortSignal.timeout(PATIENCE_MS));

async function secretTool(args: string[], input = ""): Promise<string> {
  const running = promisify(execFile)("secret-tool", args, { timeout: PATIENCE_MS });
  running.child.stdin?.on("error", () => {}); // it ended before it had read all
  running.child.stdin?.end(input);
  return (await running).stdout;
}
