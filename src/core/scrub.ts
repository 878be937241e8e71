import { homedir } from "node:os";
import { pathToFileURL } from "node:url";
import { fromBrowserText } from "../platform/addresses.ts";
import { MEDIA_HOST, MEDIA_SCHEME, WORK_SCHEME } from "./schemes.ts";

const WORK_TOKEN = new RegExp(`${WORK_SCHEME}://[0-9a-f]{32}`, "gi");
const MEDIA_HANDLE = new RegExp(`${MEDIA_SCHEME}://${MEDIA_HOST}/[0-9a-f]{32}`, "gi");
const BEARER_TOKEN = /bearer [\w.~+/=-]+/gi;

/** A text without what belongs to the user or would let a reader in. */
function scrub(text: string, home: string): string {
  const clean = fromBrowserText(text)
    .replace(WORK_TOKEN, `${WORK_SCHEME}://<token>`)
    .replace(MEDIA_HANDLE, `${MEDIA_SCHEME}://${MEDIA_HOST}/<handle>`);
  // An error's stack has it as a part of an address.
  const homes = home.length > 1 ? [home, pathToFileURL(home).pathname] : [];
  const homeless = homes.reduce((left, path) => left.replaceAll(path, "~"), clean);
  return homeless.replace(BEARER_TOKEN, "Bearer <token>");
}

/** A copy of a value in which every text is scrubbed, the names of members too. */
export function scrubDeep<T>(value: T, home = homedir()): T {
  const copies = new Map<object, unknown>();

  function walk(item: unknown): unknown {
    if (typeof item === "string") return scrub(item, home);
    if (typeof item !== "object" || item === null) return item;
    if (!copies.has(item)) copyOf(item);
    return copies.get(item);
  }

  /** The copy is known before its members are walked: they may lead back to it. */
  function copyOf(item: object) {
    if (item instanceof Date) {
      copies.set(item, new Date(item));
    } else if (item instanceof RegExp) {
      const pattern = item.source.replaceAll("\\/", "/");
      copies.set(item, `/${scrub(pattern, home)}/${item.flags}`);
    } else if (Array.isArray(item)) {
      const copy: unknown[] = [];
      copies.set(item, copy);
      for (const element of item) copy.push(walk(element));
    } else {
      const copy = {};
      copies.set(item, copy);
      const own = Object.entries(item);
      for (const [name, member] of item instanceof Error ? [...wordsOf(item), ...own] : own) {
        if (member === undefined) continue;
        const described = { value: walk(member), enumerable: true, configurable: true };
        Object.defineProperty(copy, scrub(name, home), { ...described, writable: true });
      }
    }
  }

  return walk(value) as T;
}

/** What an error says, which its own members don't list. */
function wordsOf({ name, message, stack, cause }: Error): [string, unknown][] {
  const texts = Object.entries({ name, message, stack });
  return [...texts.filter(([, text]) => typeof text === "string"), ["cause", cause]];
}

/** A report that says of the user only which account it is. */
export function accountOnly<Report extends { user?: { id?: unknown } }>(report: Report): Report {
  const { user, ...rest } = report;
  const id = user?.id;
  return (typeof id === "string" && id ? { ...rest, user: { id } } : rest) as Report;
}
