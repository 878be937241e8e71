import { mkdirSync, renameSync, rmSync } from "node:fs";
import { dirname } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { deserialize, serialize } from "node:v8";
import { scoped } from "../core/log.ts";

/** SQLite's codes for tables of another version, for a damaged file and for one that is no database. */
const UNUSABLE = [1, 11, 26];

/** What editor pages have computed and want to find again after a restart. */
export class CacheStore {
  #file: string;
  #database: DatabaseSync | null = null;

  constructor(file: string) {
    this.#file = file;
  }

  get(key: string): unknown {
    const row = this.#ask((database) =>
      database.prepare("SELECT value FROM entries WHERE key = ?").get(key),
    );
    try {
      return row && deserialize(row.value as Uint8Array);
    } catch {
      return undefined; // a newer version writes values in another way
    }
  }

  set(key: string, value: unknown) {
    const bytes = serialize(value);
    this.#ask((database) =>
      database
        .prepare(
          `INSERT INTO entries (key, value, updated_at) VALUES (?, ?, ?)
           ON CONFLICT (key) DO UPDATE SET value = excluded.value, updated_at = excluded.updated_at`,
        )
        .run(key, bytes, Date.now()),
    );
  }

  delete(key: string) {
    this.#ask((database) => database.prepare("DELETE FROM entries WHERE key = ?").run(key));
  }

  keys(): string[] {
    const rows = this.#ask((database) => database.prepare("SELECT key FROM entries").all());
    return rows.map((row) => row.key as string);
  }

  /** The next use opens the database again. */
  close() {
    this.#database?.close();
    this.#database = null;
  }

  /** All that is in here can be computed again, so a damaged file makes room for an empty one. */
  #ask<T>(question: (database: DatabaseSync) => T): T {
    try {
      return question(this.#open());
    } catch (error) {
      if (!UNUSABLE.includes((error as { errcode?: number }).errcode ?? 0)) throw error;
      this.close();
      const keptAs = `${this.#file}.damaged`;
      renameSync(this.#file, keptAs);
      for (const rest of ["-wal", "-shm"]) rmSync(`${this.#file}${rest}`, { force: true });
      scoped("cache").warn(
        `${this.#file} can't be used: it is kept as ${keptAs}, a new one begins`,
      );
      return question(this.#open());
    }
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
