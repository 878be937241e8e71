import { existsSync, mkdirSync, readFileSync } from "node:fs";
import { dirname } from "node:path";
import type { z } from "zod";
import { keepDamagedNow } from "../platform/files/keep-damaged.ts";
import { writeAtomicNow } from "../platform/files/write-file.ts";

/** One small record in a JSON file: read once, checked by its schema, replaced whole on a change. */
export class JsonStore<T extends object> {
  #file: string;
  #schema: z.ZodType<T>;
  #value: T;
  /** The file holds what this version can't read, perhaps since a newer one has written it. */
  #isForeign: boolean;

  constructor(file: string, schema: z.ZodType<T>, defaults: T) {
    this.#file = file;
    this.#schema = schema;
    const found = read(file, schema, defaults);
    this.#isForeign = found === null && existsSync(file);
    this.#value = found ?? structuredClone(defaults);
  }

  get(): T {
    return this.#value;
  }

  set(value: T): T {
    this.#value = this.#schema.parse(value);
    this.#write();
    return this.#value;
  }

  update(part: Partial<T>): T {
    return this.set({ ...this.#value, ...part });
  }

  #write() {
    try {
      mkdirSync(dirname(this.#file), { recursive: true });
      if (this.#isForeign) keepDamagedNow(this.#file);
      this.#isForeign = false;
      writeAtomicNow(this.#file, JSON.stringify(this.#value, null, 2));
    } catch {
      // The file keeps what it had; the new record holds until the process ends.
    }
  }
}

function read<T extends object>(file: string, schema: z.ZodType<T>, defaults: T): T | null {
  try {
    const found: unknown = JSON.parse(readFileSync(file, "utf8"));
    if (typeof found !== "object" || found === null || Array.isArray(found)) return null;
    return schema.parse({ ...structuredClone(defaults), ...found });
  } catch {
    return null;
  }
}
