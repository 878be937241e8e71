import { tmpdir } from "node:os";
import { join } from "node:path";
import type { PublicMediaEntry } from "../../core/answers/media.ts";
import { type Call, handle } from "../../core/handle.ts";
import { IPC } from "../../core/ipc-table.ts";
import { STEMS } from "../../core/stems.ts";
import { send } from "../../platform/browser/ipc.ts";
import { makeFolders } from "../../platform/files/new-files.ts";
import { generatedWav, stemsInto } from "./separated-files.ts";
import {
  type SeparationState,
  type Separations,
  separationId,
  separationKeys,
} from "./separations.ts";
import { mixStems, stemSuffix } from "./stem-mix.ts";

type Needs = {
  voices: Separations;
  stems: Separations;
  findBySig(sig: string): Promise<PublicMediaEntry | null>;
  /** Makes a file known to pages. */
  register(path: string): Promise<PublicMediaEntry | null>;
  projectFolder(id: string): Promise<string | null>;
};

type Ask = { sig: string; ticket: string };

/** Answers pages that want a sound parted. */
export function registerSeparationIpc(needs: Needs) {
  const { voices, stems, findBySig, register, projectFolder } = needs;
  /** What each page waits for, by its ticket. */
  const waiting = new Map<string, { stop(): void }>();
  const keyOf = (ownerId: number, ticket: string) => `${ownerId}:${ticket}`;

  /** The separation's end; null where it can't begin. */
  async function separated(service: Separations, { sender, ownerId }: Call, { sig, ticket }: Ask) {
    const id = separationId(sig, service.kind);
    const key = keyOf(ownerId, ticket);
    let isStopped = false;
    const asked = {
      stop() {
        isStopped = true;
        service.cancel(id);
      },
    };
    waiting.set(key, asked);
    let leave = () => {};
    try {
      const source = await findBySig(sig);
      if (!source || isStopped) return null;
      const begun = await service.start({ sig, path: source.path }).catch(() => null);
      if (begun?.status !== "running") return begun;
      leave = service.watch(id, ({ progress }) => {
        send(sender, IPC.voiceSeparateProgress, { ticket, fraction: progress });
      });
      if (isStopped) service.cancel(id);
      return await service.done(id);
    } finally {
      leave();
      if (waiting.get(key) === asked) waiting.delete(key);
    }
  }

  handle(IPC.voiceSeparate, async (call, request) => {
    const state = await separated(voices, call, request);
    if (!state?.files) return whyNot(state);
    const folder = await projectFolder(request.projectId);
    const copies = folder && (await stemsInto(folder, state, request.label));
    const keys = separationKeys(request.sig, voices.kind);
    const mediumOf = (output: "voice" | "background") =>
      copies ? register(copies[output] as string) : findBySig(keys[output] as string);
    const [voice, background] = [await mediumOf("voice"), await mediumOf("background")];
    return voice && background && { voice, background };
  });

  handle(IPC.stemsSeparate, async (call, request) => {
    const state = await separated(stems, call, request);
    const { files } = state ?? {};
    if (!files) return whyNot(state);
    const keep = STEMS.filter((stem) => request.keep.includes(stem));
    const folder = (await projectFolder(request.projectId)) ?? (await folderOfNone());
    const mix = (out: string) =>
      mixStems(
        keep.map((stem) => files[stem] as string),
        out,
      );
    return register(await generatedWav(folder, request.label, stemSuffix(keep), mix));
  });

  handle(IPC.voiceSeparateCancel, ({ ownerId }, { ticket }) => {
    waiting.get(keyOf(ownerId, ticket))?.stop();
  });
}

/** For what belongs to no project's folder. */
async function folderOfNone(): Promise<string> {
  const folder = join(tmpdir(), "tavren-stems");
  await makeFolders(folder);
  return folder;
}

function whyNot(state: SeparationState | null): "no-sound" | null {
  return state?.error?.startsWith("no_sound") ? "no-sound" : null;
}
