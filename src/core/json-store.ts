import { mkdirSync, readFileSync } from "node:fs";
import { dirname } from "node:path";
import type { z } from "zod";
import { writeFileWholeNow } from "../platform/files/write-file.ts";

/** One small record in a JSON file: read once, checked by its schema, replaced whole on a change. */
export class JsonStore<T extends object> {
  #file: string;
  #schema: z.ZodType<T>;
  #value: T;

  constructor(file: string, schema: z.ZodType<T>, defaults: T) {
    this.#file = file;
    this.#schema = schema;
    this.#value = read(file, schema, defaults) ?? structuredClone(defaults);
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
      writeFileWholeNow(this.#file, JSON.stringify(this.#value, null, 2));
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
