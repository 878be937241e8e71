import { readFile, writeFile } from "node:fs/promises";
import { basename, dirname } from "node:path";
import { isRecord } from "../../core/payloads/fields.ts";
import { AnsweringThread } from "../../platform/answering-thread.ts";
import { makeFolders, makeUnderFreeName, moveToNew } from "../../platform/files/new-files.ts";
import { parse } from "../../platform/files/read-files.ts";
import { buildFile, writeAtomic } from "../../platform/files/write-file.ts";
import {
  finalizePointerSidecar,
  type PointerSummary,
  type PointerTrace,
  summarizePointerSidecar,
  TRACE_FORMAT,
} from "./pointer-trace.ts";

export type UnfinishedTrace = {
  /** As the recorder wrote it. */
  rawPath: string;
  /** What stands for it where it wrote none. */
  fallback: PointerTrace;
  assetId: string;
  /** Where the film's trace belongs, unless an earlier film's is there. */
  besideFilm: string | null;
  /** For the agent: the trace, and the script that draws it. */
  forAgent: { json: string; script: string; rig: string } | null;
};
type FinishedTrace = {
  /** Names the file of the trace, without its folder. */
  summary: PointerSummary;
  moveSampleCount: number;
};

const FINISHING_THREAD = new URL("./finish-trace-thread.ts", import.meta.url);

/** The same without holding up the windows, as a long trace would. */
export async function finishInThread(trace: UnfinishedTrace): Promise<FinishedTrace> {
  await using thread = new AnsweringThread<UnfinishedTrace, FinishedTrace>(FINISHING_THREAD);
  return await thread.ask(trace);
}

/** Makes a recording's trace final and writes it wherever it is wanted. */
export async function finishTrace(trace: UnfinishedTrace): Promise<FinishedTrace> {
  const { rawPath, fallback, assetId, besideFilm, forAgent } = trace;
  const raw = parse(await readFile(rawPath, "utf8").catch(() => null));
  const isTrace = isRecord(raw) && raw.format === TRACE_FORMAT;
  const final = finalizePointerSidecar(isTrace ? raw : fallback, { assetId });
  const text = besideFilm || forAgent ? `${JSON.stringify(final, null, 2)}\n` : "";
  let name = "";
  if (besideFilm) {
    await makeFolders(dirname(besideFilm));
    name = await makeUnderFreeName(dirname(besideFilm), basename(besideFilm), async (free) => {
      await buildFile(free, (part) => writeFile(part, text), moveToNew);
      return basename(free);
    });
  }
  if (forAgent) {
    await makeFolders(dirname(forAgent.json));
    await writeAtomic(forAgent.json, text);
    await writeAtomic(forAgent.script, emitWorkspacePointerScript(forAgent.rig, assetId, final));
  }
  return { summary: summarizePointerSidecar(name, final), moveSampleCount: final.moves.length };
}

/** A script that gives a page the trace, and what draws the pointer by it. */
function emitWorkspacePointerScript(rig: string, assetId: string, trace: PointerTrace) {
  const own = JSON.stringify({ ...trace, assetId });
  return `${rig}\nglobalThis.TAVREN_POINTERS[${JSON.stringify(assetId)}] = ${own};\n`;
}
