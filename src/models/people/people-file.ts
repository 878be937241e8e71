import { rename } from "node:fs/promises";
import { dirname, join, parse as partsOf } from "node:path";
import { z } from "zod";
import { parse, readText } from "../../platform/files/read-files.ts";
import { writeFileWhole } from "../../platform/files/write-file.ts";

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

const numberOf = ({ id }: Person) => Number(id.slice(1));

export const memberKey = (sig: string, track: number) => `${sig}#${track}`;

export function addPerson(file: PeopleFile, members: string[]): Person {
  const person = { id: `p${file.next++}`, members };
  file.people.push(person);
  return person;
}

/** Who is in a project's media. What can't be understood is laid aside, and nobody is known. */
export async function readPeople(path: string): Promise<{ file: PeopleFile; isDamaged: boolean }> {
  const text = await readText(path);
  const { data } = PeopleFile.safeParse(parse(text));
  const file = data ?? { ...EMPTY, people: [] };
  file.next = Math.max(file.next, ...file.people.map((person) => numberOf(person) + 1));
  return { file, isDamaged: text !== null && !data };
}

const EMPTY = { format: "tavren-people", version: 1, next: 1, updatedAt: 0 } as const;

/** Lets `change` change the file, which is written unless that gives null. */
export async function changePeople<T>(
  path: string,
  now: () => number,
  change: (file: PeopleFile) => T | Promise<T>,
): Promise<T> {
  const { file, isDamaged } = await readPeople(path);
  const result = await change(file);
  if (result === null) return result;
  if (isDamaged) {
    const { name, ext } = partsOf(path);
    await rename(path, join(dirname(path), `${name}.unreadable-${now()}${ext}`));
  }
  file.updatedAt = now();
  await writeFileWhole(path, `${JSON.stringify(file, null, 2)}\n`);
  return result;
}
