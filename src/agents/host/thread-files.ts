import { mkdir, readFile, stat } from "node:fs/promises";
import { join } from "node:path";
import type { Thread } from "../../core/answers/agents.ts";
import { namesIn, readText } from "../../platform/files/read-files.ts";
import { writeAtomic } from "../../platform/files/write-file.ts";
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
    const [place, ...earlier] = await this.#placesOf(projectId);
    const text = await readText(fileIn(place, chatId));
    if (text !== null) return text;
    const found = await Promise.all(earlier.map((one) => readThread(one, chatId ?? null)));
    return found.find((thread) => thread !== null)?.text ?? null;
  }

  /** The text that was given last stays, however quickly one follows another. */
  save(projectId: string, text: string, chatId?: string): Promise<void> {
    return this.#saving(`${projectId}\n${chatId}`, async () => {
      const [place] = await this.#placesOf(projectId);
      await mkdir(place.folder, { recursive: true });
      await writeAtomic(fileIn(place, chatId), text);
    });
  }

  /** The newest first. */
  async list(projectId: string): Promise<Thread[]> {
    const found = new Map<string | null, { place: Place; updatedAt: number }>();
    for (const place of await this.#placesOf(projectId)) {
      const names = await namesIn(place.folder).catch(() => []);
      const looks = names.map(async (name) => {
        const chatId = chatOf(place, name);
        const file = await stat(join(place.folder, name)).catch(() => null);
        if (chatId === undefined || !file || found.has(chatId)) return;
        found.set(chatId, { place, updatedAt: file.mtimeMs });
      });
      await Promise.all(looks);
    }
    // There may be thousands, each with all that was said.
    const newest = [...found].sort(([, a], [, b]) => b.updatedAt - a.updatedAt);
    const listed = newest.slice(0, MAX_LISTED);
    const threads = listed.map(([chatId, { place }]) => readThread(place, chatId));
    return (await Promise.all(threads)).filter((thread) => thread !== null);
  }

  /** Where conversations on a project lie now, and then where they may have been left. */
  async #placesOf(projectId: string): Promise<[Place, ...Place[]]> {
    // When that can't be told, another place would show the project without its conversation.
    const chats = await this.#needs.chatsFolder(projectId);
    const main = projectId.replace(/[^\w.-]/g, "_").slice(0, 120) || "project";
    const withoutFolder = { folder: this.#needs.root, main, chats: `${main}~` };
    if (!chats) return [withoutFolder];
    return [
      { folder: join(chats, "agents"), main: MAIN, chats: "" },
      { folder: chats, main: MAIN, chats: null }, // an earlier version's
      withoutFolder, // the creator spoke with an agent before there was anything else to keep
    ];
  }
}

/** A folder of conversations with the name of the main one, and how those of the chats begin. */
type Place = { folder: string; main: string; chats: string | null };

function fileIn({ folder, main, chats }: Place, chatId?: string | null): string {
  // On some disks both would be one file.
  if (chatId?.toLowerCase() === MAIN) throw new Error(`a chat can't be named "${chatId}"`);
  const chat = chatId?.replace(/[^\w-]/g, "_").slice(0, 64);
  return join(folder, `${chat ? `${chats}${chat}` : main}.json`);
}

/** The chat that a file belongs to, null for the main conversation. */
function chatOf({ main, chats }: Place, name: string): string | null | undefined {
  if (!name.endsWith(".json")) return undefined;
  const own = name.slice(0, -".json".length);
  if (own === main) return null;
  return chats !== null && own.startsWith(chats) ? own.slice(chats.length) : undefined;
}

async function readThread(place: Place, chatId: string | null): Promise<Thread | null> {
  if (chatId !== null && place.chats === null) return null;
  try {
    const path = fileIn(place, chatId);
    const [text, { mtimeMs }] = await Promise.all([readFile(path, "utf8"), stat(path)]);
    return { chatId, text, updatedAt: mtimeMs };
  } catch {
    return null;
  }
}
