import { existsSync, readFileSync, rmSync, statSync } from "node:fs";
import { mkdir } from "node:fs/promises";
import { join } from "node:path";
import { z } from "zod";
import { keepDamaged } from "../../platform/files/keep-damaged.ts";
import { parse, readText } from "../../platform/files/read-files.ts";
import { writeAtomic, writeAtomicNow } from "../../platform/files/write-file.ts";

const Person = z.object({
  id: z.string().regex(/^p\d+$/),
  name: z.string().optional(),
  /** The tracks of this person's face: a medium's signature, "#" and the track's number. */
  members: z.array(z.string()),
});
export type Person = z.infer<typeof Person>;

const PeopleFile = z.object({
  format: z.literal("tavren-people"),
  version: z.number().catch(1),
  /** The number of the next person. */
  next: z.int().min(1).catch(1),
  people: z.array(Person),
  updatedAt: z.number().catch(0),
});
export type PeopleFile = z.infer<typeof PeopleFile>;
/** One damaged person doesn't take the others along. */
const StoredPeople = PeopleFile.extend({ people: z.array(Person.nullable().catch(null)) });

const numberOf = ({ id }: Person) => Number(id.slice(1));

export const memberKey = (sig: string, track: number) => `${sig}#${track}`;
/** The signature of the medium that a member is seen in. */
export const mediumOf = (member: string) => member.slice(0, member.lastIndexOf("#"));

export function addPerson(file: PeopleFile, members: string[]): Person {
  const person = { id: `p${file.next++}`, members };
  file.people.push(person);
  return person;
}

/**
 * Finds the file of a project's people: in the folder of what is kept about the project, or in `loose`
 * for one that wasn't stored yet. When it is stored, its people come along.
 */
export async function placePeople(
  id: string,
  dataDirOf: (id: string) => Promise<string | null>,
  loose: string,
): Promise<string> {
  const before = join(loose, `${id.replace(/[^\w-]/g, "_")}.json`);
  const data = await dataDirOf(id);
  if (data === null) {
    await mkdir(loose, { recursive: true });
    return before;
  }
  const path = join(data, "people.json");
  // At once, so that nobody looks for the file while it is in neither place. It may be on another disk.
  if (existsSync(before) && !statSync(path, { throwIfNoEntry: false })) {
    writeAtomicNow(path, readFileSync(before, "utf8"));
    rmSync(before);
  }
  return path;
}

/** Who is in a project's media, as far as that can be understood. */
export async function readPeople(path: string): Promise<{ file: PeopleFile; isDamaged: boolean }> {
  const text = await readText(path);
  const { data } = StoredPeople.safeParse(parse(text));
  const people = data?.people.filter((person) => person !== null) ?? [];
  const file = { ...(data ?? EMPTY), people };
  file.next = Math.max(file.next, ...people.map((person) => numberOf(person) + 1));
  return { file, isDamaged: text !== null && people.length !== data?.people.length };
}

const EMPTY = { format: "tavren-people", version: 1, next: 1, updatedAt: 0 } as const;

/**
 * Lets `change` change the file, which is written unless that gives null. A damaged one is copied aside
 * before: it stays in its place should the disk be full.
 */
export async function changePeople<T>(
  path: string,
  now: () => number,
  change: (file: PeopleFile) => T | Promise<T>,
): Promise<T> {
  const { file, isDamaged } = await readPeople(path);
  const result = await change(file);
  if (result === null) return result;
  if (isDamaged) await keepDamaged(path, now());
  file.updatedAt = now();
  await writeAtomic(path, `${JSON.stringify(file, null, 2)}\n`);
  return result;
}
