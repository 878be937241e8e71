import { watchFile } from "node:fs";
import { chmod, lstat, mkdir, readFile, readlink, rm, symlink, writeFile } from "node:fs/promises";
import { homedir } from "node:os";
import { join } from "node:path";
import { parse, readText } from "../../platform/files/read-files.ts";
import { buildFile } from "../../platform/files/write-file.ts";
import { MANAGED_CLAUDE_SETTINGS } from "./claude-options.ts";
import { asRecord, asText } from "./loosely.ts";
import { TAVREN_MCP_NAME } from "./tool-permission.ts";
import { writeFresh } from "./write-fresh.ts";

const PRIVATE_FILE = 0o600;
/** Some of the studio's tools wait or render for long. */
const CODEX_TOOL_TIMEOUT_SEC = 30 * 60;
const LOOK_EVERY_MS = 1000;

/** The home folder of the studio's own Codex. Of the creator's settings, it has only what names their service. */
export async function prepareCodexHome(needs: {
  dir: string;
  /** Where the creator's own Codex keeps its sign-in. */
  userHome: string;
  hiddenSkills: string[];
}): Promise<string> {
  await makePrivateFolder(needs.dir);
  await writeCodexConfig(needs.dir, needs.hiddenSkills, needs.userHome);
  const own = join(needs.dir, "auth.json");
  const creators = join(needs.userHome, "auth.json");
  await linkIfPresent(creators, own);
  if (process.platform === "win32" && (await isFile(own))) await shareFromNowOn(own, creators);
  return needs.dir;
}

const isFile = async (path: string) => (await lstat(path).catch(() => null))?.isFile() ?? false;

const shared = new Set<string>();

/** Either Codex may renew its sign-in at any time. */
async function shareFromNowOn(own: string, creators: string) {
  const share = () => shareSignIn(own, creators).catch(() => {}); // the next change tries again
  await share();
  if (shared.has(own)) return;
  shared.add(own);
  for (const file of [own, creators]) {
    watchFile(file, { interval: LOOK_EVERY_MS, persistent: false }, share);
  }
}

/**
 * Windows makes links for few users: the studio's Codex has a copy of the creator's sign-in there. That can be
 * renewed only once, and would sign the other out: of two for one account, the one renewed last is for both.
 */
async function shareSignIn(own: string, creators: string) {
  const [one, other] = await Promise.all([signInAt(own), signInAt(creators)]);
  if (!one.account || one.account !== other.account || one.renewed === other.renewed) return;
  const [older, newer] = one.renewed < other.renewed ? [one, other] : [other, one];
  if (!(await isFile(older.path))) return;
  await buildFile(older.path, (part) => writeFile(part, newer.text, { mode: PRIVATE_FILE }));
}

async function signInAt(path: string) {
  const text = (await readText(path)) ?? "";
  const { tokens, last_refresh } = asRecord(parse(text));
  const renewed = Date.parse(asText(last_refresh)) || 0;
  const { account_id, id_token } = asRecord(tokens);
  const [, claims = ""] = asText(id_token).split(".");
  const { sub: user } = asRecord(parse(String(Buffer.from(claims, "base64url"))));
  // All of a team have one account.
  return { path, text, renewed, account: account_id && `${account_id} ${user}` };
}

export const codexUserHome = () => process.env.CODEX_HOME || join(homedir(), ".codex");

export async function writeCodexConfig(
  folder: string,
  hiddenSkills: string[],
  userHome = codexUserHome(),
): Promise<void> {
  const text = managedCodexConfig(hiddenSkills, await codexService(userHome));
  await writeFresh(join(folder, "config.toml"), text, PRIVATE_FILE);
}

/** What of the creator's settings names the service that their Codex works with: a company's, say. */
export async function codexService(userHome: string) {
  const config = (await readText(join(userHome, "config.toml")).catch(() => null)) ?? "";
  const [first = "", ...tables] = config.split(/^(?=[ \t]*\[)/m);
  const names = /^[ \t]*(model_provider|openai_base_url)[ \t]*=/m.test(first)
    ? first.match(/^[ \t]*(model|model_provider|openai_base_url)[ \t]*=.*/gm)
    : null;
  const providers = tables.filter((table) => /^\s*\[\s*model_providers\b/.test(table));
  return names && { names: `${names.join("\n")}\n`, providers: providers.join("") };
}

function managedCodexConfig(
  hiddenSkills: string[],
  service: Awaited<ReturnType<typeof codexService>>,
): string {
  const hidden = hiddenSkills.map(
    (file) => `\n[[skills.config]]\npath = ${JSON.stringify(file)}\nenabled = false\n`,
  );
  return `# Managed by Tavren Desktop: rewritten on every start.
${service?.names ?? ""}[features]
plugins = false
apps = false

[skills.bundled]
enabled = false
${hidden.join("")}
# Each session brings the address.
[mcp_servers.${TAVREN_MCP_NAME}]
url = "http://127.0.0.1:9"
tool_timeout_sec = ${CODEX_TOOL_TIMEOUT_SEC}

${service?.providers ?? ""}`;
}

/** Makes a path lead to a file that exists. A file of its own at that path stays. */
export async function linkIfPresent(source: string, link: string): Promise<void> {
  if (!(await lstat(source).catch(() => null))) return;
  const present = await lstat(link).catch(() => null);
  if (present && !present.isSymbolicLink()) return;
  if (present && (await readlink(link).catch(() => null)) === source) return;
  if (present) await rm(link, { force: true });
  try {
    await symlink(source, link);
  } catch {
    const text = await readFile(source, "utf8").catch(() => null);
    if (text === null) return;
    try {
      // Another start may have made the link by now: a plain write would go through it.
      await writeFile(link, text, { flag: "wx", mode: PRIVATE_FILE });
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === "EEXIST") return;
      await rm(link, { force: true }); // half a sign-in would stay for good
      throw error;
    }
  }
}

/** The configuration folder of the product's own agent. */
export async function prepareClaudeConfigDir(needs: {
  dir: string;
  availableModels?: string[];
}): Promise<string> {
  const { dir, availableModels } = needs;
  await makePrivateFolder(dir);
  const settings = {
    ...MANAGED_CLAUDE_SETTINGS,
    ...(availableModels?.length && { availableModels }),
  };
  const text = `${JSON.stringify(settings, null, 2)}\n`;
  await writeFresh(join(dir, "settings.json"), text, PRIVATE_FILE);
  return dir;
}

async function makePrivateFolder(folder: string) {
  await mkdir(folder, { recursive: true, mode: 0o700 });
  await chmod(folder, 0o700).catch(() => {});
}
