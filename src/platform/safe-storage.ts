import { execFile } from "node:child_process";
import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";
import { existsSync } from "node:fs";
import { join } from "node:path";
import { promisify } from "node:util";
import { readText } from "./files/read-files.ts";
import { writeAtomic } from "./files/write-file.ts";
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
const MAC_HAS_NONE = 44;

let key: Promise<Buffer | null> | undefined;

/**
 * Encrypts short texts with a key that lies in the keyring of the user's desktop or Mac, or that Windows keeps
 * to the user. Where there is none it is not available, and nothing takes its place.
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
  if (process.platform === "darwin") return keyOnMac();
  const { DBUS_SESSION_BUS_ADDRESS: bus, XDG_RUNTIME_DIR: runtime = "" } = process.env;
  // Without a bus the program would start one that nobody ends.
  if (!bus && !existsSync(join(runtime, "bus"))) throw new Error("no desktop session");
  const attributes = ["application", application.name, "use", "safe-storage"];
  const kept = await printed("secret-tool", ["lookup", ...attributes]).catch((error) => {
    if (error.code === 1 && !error.stderr) return null; // none yet
    throw error;
  });
  if (kept !== null) return keyIn(kept);
  const made = randomBytes(KEY_BYTES).toString("base64");
  const label = `--label=${application.name} safe storage`;
  await printed("secret-tool", ["store", label, ...attributes], made);
  return keyIn(made);
}

function keyIn(text: string): Buffer {
  const found = Buffer.from(text, "base64");
  if (found.length !== KEY_BYTES) throw new Error("the keyring has another kind of key");
  return found;
}

async function keyOnMac(): Promise<Buffer> {
  const find = () =>
    printed("security", ["find-generic-password", "-a", "key", "-s", application.name, "-w"]);
  const kept = await find().catch(async (error) => {
    if (error.code !== MAC_HAS_NONE) throw error;
    // By its input, as all programs can read what another one was started with.
    const made = randomBytes(KEY_BYTES).toString("base64");
    const add = `add-generic-password -a key -s ${application.name} -w ${made}\n`;
    await printed("security", ["-i"], add);
    return find();
  });
  return keyIn(kept);
}

async function keyOnWindows(): Promise<Buffer> {
  const file = join(folder("userData"), "safe-storage.key");
  const run = (script: string, asked: string) =>
    runPowerShell(script, asked, AbortSignal.timeout(PATIENCE_MS));
  const kept = await readText(file);
  // Windows may have forgotten the user's own key, as with a new password. Then what was sealed is lost.
  const found = kept && (await run(OPEN_KEY, kept).catch(() => null));
  if (found) return keyIn(found);
  const [sealed = "", made = ""] = (await run(MAKE_KEY, "")).split(" ");
  await writeAtomic(file, sealed);
  return keyIn(made);
}

const OPEN_KEY = "Say ([Net.NetworkCredential]::new('', (ConvertTo-SecureString $asked)).Password)";
/** The key is made there, as all programs can read what another one was started with. */
const MAKE_KEY = `
$bytes = New-Object byte[] ${KEY_BYTES}
[Security.Cryptography.RandomNumberGenerator]::Create().GetBytes($bytes)
$made = [Convert]::ToBase64String($bytes)
$sealed = ConvertTo-SecureString $made -AsPlainText -Force | ConvertFrom-SecureString
Say "$sealed $made"`;

async function printed(program: string, args: string[], input = ""): Promise<string> {
  const running = promisify(execFile)(program, args, { timeout: PATIENCE_MS });
  running.child.stdin?.on("error", () => {}); // it ended before it had read all
  running.child.stdin?.end(input);
  return (await running).stdout;
}
