import { readdirSync, readFileSync, readlinkSync, statSync } from "node:fs";
import { basename, join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import type { Studio } from "../../tests/studio.ts";

/** How much there is of each thing. */
export type Held = Record<string, number>;

const MIB = 1024 ** 2;
/** Browsers of closed pages, and windows that agents worked in, stay a little. */
const RESTS_MS = 8000;
const WARM_UP_ROUNDS = 2;
/** Where it becomes a little more or less by itself. */
const SLACK: Record<string, number> = { MB: 1, "%": 2 };
const LISTENING = "0A";

/** What a studio holds once it has come to rest. */
export async function heldBy(
  studio: Studio,
  { home, temp }: { home: string; temp: string },
): Promise<Held> {
  await wait(RESTS_MS);
  const held: Held = {};
  const busy = new Map([...programsUnder(home)].map((pid) => [pid, secondsOf(pid)]));
  await wait(RESTS_MS);
  const add = (name: string, count: number) => {
    held[name] = (held[name] ?? 0) + count;
  };
  const { memory, resources, page } = await studio.held();
  add("main process: heap, MB", memory.heapUsed / MIB);
  add("main process: outside of the heap, MB", memory.external / MIB);
  for (const [kind, count] of Object.entries(resources)) add(`main process: ${kind}`, count);
  for (const [kind, count] of Object.entries(page)) add(`editor's page: ${kind}`, count);

  const sockets = new Set<string>();
  for (const pid of programsUnder(home)) {
    const name = pid === studio.process.pid ? "main process" : nameOf(about(pid, "cmdline"));
    const files = tried(() => readdirSync(`/proc/${pid}/fd`), []);
    add(`${name}: processes`, 1);
    const busySeconds = secondsOf(pid) - (busy.get(pid) ?? 0);
    add(`${name}: busy at rest, %`, (100 * busySeconds) / (RESTS_MS / 1000));
    add(`${name}: MB`, numberIn(about(pid, "smaps_rollup"), "Pss") / 1024);
    add(`${name}: threads`, numberIn(about(pid, "status"), "Threads"));
    add(`${name}: open files`, files.length);
    for (const one of files) sockets.add(tried(() => readlinkSync(`/proc/${pid}/fd/${one}`), ""));
  }
  for (const line of about("self", "net/tcp").split("\n").slice(1, -1)) {
    const [, , , state, , , , , , inode] = line.trim().split(/\s+/);
    if (!sockets.has(`socket:[${inode}]`)) continue;
    add(state === LISTENING ? "ports" : "connections", 1);
  }

  for (const [folder, name] of [
    [temp, () => "temporary files"],
    [join(home, "Tavren"), (place: string) => `kept files: ${place}`],
  ] as const) {
    for (const path of tried(() => readdirSync(folder, { recursive: true }) as string[], [])) {
      const found = tried(() => statSync(join(folder, path)), null);
      if (!found?.isFile()) continue;
      const place = name(path.split("/")[0] ?? "");
      add(place, 1);
      add(`${place}, MB`, found.size / MIB);
    }
  }
  return held;
}

/**
 * A row for all that still became more after the first rounds, with what there was after each. What was
 * read of films stays on purpose: the next start of a studio tidies it up.
 */
export function grown(rounds: Held[]): string[] {
  const warm = rounds.slice(WARM_UP_ROUNDS);
  const half = Math.floor(warm.length / 2);
  const names = [...new Set(rounds.flatMap(Object.keys))].sort();
  const rows = names.flatMap((name) => {
    const [unit = ""] = /(MB|%)$/.exec(name) ?? [];
    const counts = rounds.map((held) => held[name] ?? 0);
    const later = counts.slice(WARM_UP_ROUNDS);
    const most = Math.max(...later.slice(0, half));
    const least = Math.min(...later.slice(half));
    const isMore = least > most * 1.02 && least - most > (SLACK[unit] ?? 0);
    if (half === 0 || !isMore) return [];
    const digits = unit in SLACK ? 1 : 0;
    return [`${name.padEnd(44)}${counts.map((one) => one.toFixed(digits).padStart(8)).join("")}`];
  });
  return [`grew after ${WARM_UP_ROUNDS} rounds: ${rows.length} of ${names.length}`, ...rows];
}

function tried<T>(read: () => T, otherwise: T): T {
  try {
    return read();
  } catch {
    return otherwise; // it has gone meanwhile
  }
}

const about = (pid: number | "self", what: string) =>
  tried(() => readFileSync(`/proc/${pid}/${what}`, "utf8"), "");
const numberIn = (text: string, name: string) =>
  Number(new RegExp(`^${name}:\\s+(\\d+)`, "m").exec(text)?.[1] ?? 0);

/** How long a process has kept a processor busy. */
function secondsOf(pid: number): number {
  const [, numbers = ""] = about(pid, "stat").split(") ");
  const [user, system] = numbers.split(" ").slice(11, 13);
  return (Number(user) + Number(system)) / 100 || 0;
}

/** All programs that were started with a home, and those below them: pages forget their environment. */
function programsUnder(home: string): Set<number> {
  const all = readdirSync("/proc").map(Number).filter(Boolean);
  const found = new Set(all.filter((pid) => about(pid, "environ").includes(home)));
  found.delete(process.pid);
  const parents = all.map((pid) => [pid, numberIn(about(pid, "status"), "PPid")] as const);
  for (let before = 0; before < found.size; ) {
    before = found.size;
    for (const [pid, parent] of parents) if (found.has(parent)) found.add(pid);
  }
  return found;
}

function nameOf(command: string): string {
  if (!command.includes("chromium")) return basename(command.split(/[\0 ]/)[0] ?? "");
  return command.includes("--type=renderer") ? "pages" : "browsers";
}
