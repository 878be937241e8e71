/*
 * Measures two costs of keeping documents in a temporary folder. The first part writes many small
 * files and counts what the watch reports. The second gives one document a long history and
 * compares writing it with writing files that have none. They run one after the other, so the
 * watch is closed before the second part starts.
 */
import { mkdir, mkdtempDisposable, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { shortHash } from "../src/storage/documents/document-files.ts";
import { ProjectDocuments } from "../src/storage/documents/project-documents.ts";
import { ProjectWatch } from "../src/storage/documents/project-watch.ts";
import { mediansMs } from "../tests/medians.ts";

const CHANGES = 1000;
const LAST_NOTICE_MS = 10_300;
const VERSIONS = 200;
const ROUNDS = 41;
const PAGE = 1;

/** What a burst of changes sets off, and what a long history costs whoever writes on. */
export default async function documentChanges(): Promise<string[]> {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-bench-"));
  await mkdir(join(temp.path, "docs"));
  return [await burst(temp.path), await longHistory(temp.path)];
}

/**
 * The counts go up inside the watch's callbacks, so they are read only after the wait and the
 * close.
 */
async function burst(folder: string): Promise<string> {
  let notices = 0;
  let batches = 0;
  const watch = new ProjectWatch({
    folderOf: async () => folder,
    changed: () => notices++,
    documents: () => batches++,
    started() {},
    stopped() {},
    log: console.warn,
  });
  await watch.add("film", PAGE);
  const startedAt = performance.now();
  // The 1000 writes go round 50 files, 20 for each, one after the other.
  for (let i = 0; i < CHANGES; i++) await writeFile(join(folder, "docs", `${i % 50}.md`), `${i}`);
  const burstMs = performance.now() - startedAt;
  // Notices may still arrive long after the last write. Closing sooner would lose them from the
  // count.
  await wait(LAST_NOTICE_MS + 1000);
  watch.close();
  const time = `in ${burstMs.toFixed(0)} ms`;
  return `${CHANGES} changes ${time}: ${notices} notices, ${batches} batches of documents`;
}

async function longHistory(folder: string): Promise<string> {
  // A clock of its own, handed to the documents, lets hours pass between versions without waiting.
  let now = Date.now();
  const documents = new ProjectDocuments({
    inPlace: (_id, job) => job(folder, join(folder, "state")),
    trash: async () => {},
    log: console.warn,
    now: () => now,
  });
  // 37 bytes a line times 28,000 lines are 1,036,000 bytes, just under 1 MiB.
  const page = "and then we went down to the harbour\n".repeat(28_000);
  let number = 0;
  /** Writes on, always late enough for a version of its own. */
  async function write(path: string, text: string, base: string | null) {
    // The clock moves on by an hour, and the running number makes each text differ from the one
    // before. The version returned is the base for the next write to the same path.
    now += 3_600_000;
    const written = await documents.write("film", path, `${++number} ${text}`, base);
    if (!written.ok) throw new Error("the document was not written");
    return written.version;
  }

  let base: string | null = null;
  for (let i = 0; i < VERSIONS; i++) base = await write("docs/old.md", "a line", base);
  // Brings the old document to full size before timing, so both sides replace a page of the same
  // length.
  base = await write("docs/old.md", page, base);
  // Written by another program, so without a history.
  const fresh = Array.from({ length: ROUNDS }, (_, i) => `docs/new ${i}.md`);
  for (const path of fresh) await writeFile(join(folder, path), page);
  // Each timed write of a new document takes a path off the list, since a second write to one
  // would find a history. Its base is the hash of the text on disk, as no earlier write returned a
  // version.
  const [oldMs = 0, newMs = 0] = await mediansMs(
    ROUNDS,
    async () => {
      base = await write("docs/old.md", page, base);
    },
    () => write(fresh.pop() ?? "", page, shortHash(page)),
  );
  const ratio = `${(oldMs / newMs).toFixed(2)} times as long as after none`;
  const times = `${oldMs.toFixed(1)} ms against ${newMs.toFixed(1)} ms`;
  return `writing 1 MiB after ${VERSIONS} versions: ${ratio} (${times})`;
}
