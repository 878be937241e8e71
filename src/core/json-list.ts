import { mkdir } from "node:fs/promises";
import { dirname } from "node:path";
import type { z } from "zod";
import { parse, readText } from "../platform/files/read-files.ts";
import { writeAtomic } from "../platform/files/write-file.ts";

/** A list in a JSON file, of what has to be found again when the application has ended in between. */
export class JsonList<T> {
  #file: string;
  #row: z.ZodType<T>;
  #failed: (error: unknown) => void;
  #saved: Promise<void> = Promise.resolve();

  constructor(file: string, row: z.ZodType<T>, failed: (error: unknown) => void) {
    this.#file = file;
    this.#row = row;
    this.#failed = failed;
  }

  /** The rows that are as they should be. */
  async read(): Promise<T[]> {
    const rows = parse(await readText(this.#file).catch(() => null));
    if (!Array.isArray(rows)) return [];
    return rows.flatMap((row) => {
      const { data } = this.#row.safeParse(row);
      return data === undefined ? [] : [data];
    });
  }

  /** Replaces the list. What is saved last stays, and a failure ends nothing. */
  save(rows: T[]): Promise<void> {
    const text = JSON.stringify(rows);
    this.#saved = this.#saved.then(async () => {
      try {
        await mkdir(dirname(this.#file), { recursive: true });
        await writeAtomic(this.#file, text);
      } catch (error) {
        this.#failed(error);
      }
    });
    return this.#saved;
  }
}
