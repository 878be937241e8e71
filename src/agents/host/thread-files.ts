import { mkdir, readFile, stat } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import type { Thread } from "../../core/answers/agents.ts";
import { namesIn, readText } from "../../platform/files/read-files.ts";
import { writeFileWhole } from "../../platform/files/write-file.ts";
import { queueByKey } from "../../platform/queue.ts";

const MAX_LISTED = 50;
const MAIN = "conversation";

type Needs = {
  /** For projects without a folder of their own. */
  root: string;
  /** The folder of a project's chats, null when it has none. */
  chatsFolder(projectId: string): Promise<string | null>;
};

/** What editor pages keep of the conversations on a project. Only they know what it says. */
export class ThreadFiles {
  #needs: Needs;
  #saving = queueByKey();

  constructor(needs: Needs) {
    this.#needs = needs;
  }

  async read(projectId: string, chatId?: string): Promise<string | null> {
    const { path, earlier } = await this.#placeOf(projectId, chatId);
    const text = await readText(path);
    if (text !== null || !earlier) return text;
    return readFile(earlier, "utf8").catch(() => null);
  }

  /** The text that was given last stays, however quickly one follows another. */
  save(projectId: string, text: string, chatId?: string): Promise<void> {
    return this.#saving(`${projectId}\n${chatId}`, async () => {
      const { path } = await this.#placeOf(projectId, chatId);
      await mkdir(dirname(path), { recursive: true });
      await writeFileWhole(path, text);
    });
  }

  /** The newest first. */
  async list(projectId: string): Promise<Thread[]> {
    const { path, earlier } = await this.#placeOf(projectId);
    const folder = dirname(path);
    const main = basename(path, ".json");
    const chatOf = (name: string): string | null | undefined => {
      if (!name.endsWith(".json")) return undefined;
      const own = name.slice(0, -".json".length);
      if (own === main) return null;
      if (earlier) return own;
      return own.startsWith(`${main}~`) ? own.slice(main.length + 1) : undefined;
    };

    const names = await namesIn(folder).catch(() => []);
    const found = await Promise.all(
      names.map(async (name) => {
        const chatId = chatOf(name);
        return chatId === undefined ? null : readThread(join(folder, name), chatId);
      }),
    );
    const threads = found.filter((thread) => thread !== null);
    if (earlier && !threads.some(({ chatId }) => chatId === null)) {
      const older = await readThread(earlier, null);
      if (older) threads.push(older);
    }
    return threads.sort((a, b) => b.updatedAt - a.updatedAt).slice(0, MAX_LISTED);
  }

  /** Where a conversation lies, and where an earlier version kept the project's main one. */
  async #placeOf(projectId: string, chatId?: string) {
    // On some disks both would be one file.
    if (chatId?.toLowerCase() === MAIN) throw new Error(`a chat can't be named "${chatId}"`);
    const chat = chatId?.replace(/[^\w-]/g, "_").slice(0, 64);
    // When that can't be told, another place would show the project without its conversation.
    const chats = await this.#needs.chatsFolder(projectId);
    if (chats) {
      const path = join(chats, "agents", `${chat ?? MAIN}.json`);
      return { path, earlier: chat ? undefined : join(chats, `${MAIN}.json`) };
    }
    const base = projectId.replace(/[^\w.-]/g, "_").slice(0, 120) || "project";
    return { path: join(this.#needs.root, `${base}${chat ? `~${chat}` : ""}.json`) };
  }
}

async function readThread(path: string, chatId: string | null): Promise<Thread | null> {
  try {
    const [text, { mtimeMs }] = await Promise.all([readFile(path, "utf8"), stat(path)]);
    return { chatId, text, updatedAt: mtimeMs };
  } catch {
    return null;
  }
}
