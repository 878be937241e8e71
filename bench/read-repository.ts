/*
 * Packs 1,999 JSON files and one SKILL.md into a zip on disk, then times the way from archive to
 * chosen skill: read, extract, strip the common top folder, select by name. The baseline unpacks
 * every file too, but selects nothing.
 */
import { mkdtempDisposable, readFile, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { run } from "../src/platform/run.ts";
import { extractSafeZip } from "../src/skills/outside/safe-archives.ts";
import { selectSkillFromFiles, stripCommonTopDir } from "../src/skills/outside/select-skill.ts";
import { mediansMs } from "../tests/medians.ts";
import { packedRepo } from "../tests/skill-web.ts";

const FILES = 2000;
const FILE_BYTES = 14_000;
const ROUNDS = 9;
/**
 * The file limit is met exactly: 1,999 texts and the skill. The 30 MiB are 31,457,280 bytes,
 * somewhat above the 28 million that the texts can reach.
 */
const LIMITS = { maxTotalBytes: 30 * 1024 * 1024, maxFiles: FILES };

/** Finding a skill in a repository of 2,000 files, together 28 MB, against `unzip -p`. */
export default async function readRepository(): Promise<string[]> {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-bench-"));
  const archive = join(temp.path, "repo.zip");
  const script = await readFile(new URL("../package-lock.json", import.meta.url), "utf8");
  // File 120 goes to `src/20/120.json` and starts 840 characters into the lockfile, so neighbours
  // are alike but not equal.
  const texts = Array.from({ length: FILES - 1 }, (_, at): [string, string] => [
    `src/${at % 50}/${at}.json`,
    script.slice(at * 7, at * 7 + FILE_BYTES),
  ]);
  const skill = "---\nname: grain\n---\nAdd grain.";
  const files = Object.fromEntries([...texts, ["skills/grain/SKILL.md", skill]]);
  await writeFile(archive, packedRepo(files));

  // One signal for all rounds: its ten minutes run from here, not from each unzip.
  const signal = AbortSignal.timeout(600_000);
  const asked = { skillSelector: "grain", source: "", canonicalUrl: "" };
  const [ownMs = 0, unzipMs = 0] = await mediansMs(
    ROUNDS,
    async () => {
      // Read within the timed part, since unzip must also fetch the archive from disk.
      const zip = await readFile(archive);
      selectSkillFromFiles(stripCommonTopDir(extractSafeZip(zip, LIMITS)), asked);
    },
    // Into nothing: else most of its time would be ours, to read what it prints.
    () => run("sh", ["-c", 'unzip -p "$1" > /dev/null', "sh", archive], signal),
  );
  return [
    `reading 2,000 files: ${ownMs.toFixed(0)} ms`,
    `unzip -p: ${unzipMs.toFixed(0)} ms`,
    `ratio: ${(ownMs / unzipMs).toFixed(2)}`,
  ];
}
