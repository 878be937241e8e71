import { mkdirSync } from "node:fs";
import { dirname } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { deserialize, serialize } from "node:v8";

/** What editor pages have computed and want to find again after a restart. */
export class CacheStore {
  #file: string;
  #database: DatabaseSync | null = null;

  constructor(file: string) {
    this.#file = file;
  }

  get(key: string): unknown {
    const row = this.#open().prepare("SELECT value FROM entries WHERE key = ?").get(key);
    return row && deserialize(row.value as Uint8Array);
  }

  set(key: string, value: unknown) {
    this.#open()
      .prepare(
        `INSERT INTO entries (key, value, updated_at) VALUES (?, ?, ?)
         ON CONFLICT (key) DO UPDATE SET value = excluded.value, updated_at = excluded.updated_at`,
      )
      .run(key, serialize(value), Date.now());
  }

  delete(key: string) {
    this.#open().prepare("DELETE FROM entries WHERE key = ?").run(key);
  }

  keys(): string[] {
    const rows = this.#open().prepare("SELECT key FROM entries").all();
    return rows.map((row) => row.key as string);
  }

  /** The next use opens the database again. */
  close() {
    this.#database?.close();
    this.#database = null;
  }

  #open(): DatabaseSync {
    if (this.#database) return this.#database;
    mkdirSync(dirname(this.#file), { recursive: true });
    const database = new DatabaseSync(this.#file);
    try {
      database.exec(`
        PRAGMA journal_mode = WAL;
        PRAGMA synchronous = NORMAL;
        CREATE TABLE IF NOT EXISTS entries (
          key TEXT PRIMARY KEY, value BLOB NOT NULL, updated_at INTEGER NOT NULL
        )`);
    } catch (error) {
      database.close();
      throw error;
    }
    this.#database = database;
    return database;
  }
}
