/*
 * Answers pages that ask for a sound to be parted into voice and background, for a mix of chosen
 * stems, or for such an ask to be stopped. Both kinds of work go through one function, which finds
 * the source by its signature, starts or joins a run, passes progress to the page and waits for
 * the end. The handlers then put the result into a folder and register it, so that the page gets
 * media entries and not paths. A ticket ties progress and stopping to one ask.
 */
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { PublicMediaEntry } from "../../core/answers/media.ts";
import { type Call, handle } from "../../core/handle.ts";
import { IPC } from "../../core/ipc-table.ts";
import { PAGE_LEFT, stopPageAsk, whilePageAsks } from "../../core/page-asks.ts";
import { STEMS } from "../../core/stems.ts";
import { send } from "../../platform/browser/ipc.ts";
import { keepName } from "../../platform/files/being-written.ts";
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
  /**
   * The separation's end; null where it can't begin. A page that leaves stops only its waiting: others
   * may want the same, and what comes of it is kept.
   */
  function separated(service: Separations, { sender }: Call, { sig, ticket }: Ask) {
    const id = separationId(sig, service.kind);
    return whilePageAsks(sender, askId(ticket), async (signal) => {
      const source = await findBySig(sig);
      signal.throwIfAborted();
      if (!source) return null;
      // A start that is refused, as where separation is not available, counts as null. A state
      // that is not running, such as one whose files were found, is answered at once without
      // watching.
      const begun = await service.start({ sig, path: source.path }).catch(() => null);
      if (begun?.status !== "running") return begun;
      const leave = service.watch(id, ({ progress }) => {
        send(sender, IPC.voiceSeparateProgress, { ticket, fraction: progress });
      });
      const stop = () => {
        if (signal.reason !== PAGE_LEFT) service.cancel(id);
      };
      // The signal may have aborted while the start was awaited, and a listener added after that
      // would not be called.
      if (signal.aborted) stop();
      signal.addEventListener("abort", stop);
      const state = await service.done(id);
      leave();
      signal.throwIfAborted();
      return state;
    });
  }

  handle(IPC.voiceSeparate, async (call, request) => {
    const state = await separated(voices, call, request);
    if (!state?.files) return whyNot(state);
    const folder = await projectFolder(request.projectId);
    using _ = keepName(folder);
    const copies = folder && (await stemsInto(folder, state, request.label));
    const keys = separationKeys(request.sig, voices.kind);
    // With no project folder nothing is copied, and the outputs are looked up under their own keys
    // instead.
    const mediumOf = (output: "voice" | "background") =>
      copies ? register(copies[output] as string) : findBySig(keys[output] as string);
    const [voice, background] = [await mediumOf("voice"), await mediumOf("background")];
    return voice && background && { voice, background };
  });

  handle(IPC.stemsSeparate, async (call, request) => {
    const state = await separated(stems, call, request);
    const { files } = state ?? {};
    if (!files) return whyNot(state);
    // Filtering STEMS fixes the order, so the same choice gets the same name however the page
    // lists it, and unknown names drop out.
    const keep = STEMS.filter((stem) => request.keep.includes(stem));
    const folder = (await projectFolder(request.projectId)) ?? (await folderOfNone());
    using _ = keepName(folder);
    // No kept file holds this mix, so it is written first and dropped afterwards if the same sound
    // already lies in the folder.
    const mix = (out: string) =>
      mixStems(
        keep.map((stem) => files[stem] as string),
        out,
      );
    return register(await generatedWav(folder, request.label, stemSuffix(keep), mix));
  });

  handle(IPC.voiceSeparateCancel, ({ ownerId }, { ticket }) => stopPageAsk(ownerId, askId(ticket)));
}

/** A page may use the same ticket for a scan. */
const askId = (ticket: string) => `separation:${ticket}`;

/** For what belongs to no project's folder. */
async function folderOfNone(): Promise<string> {
  const folder = join(tmpdir(), "tavren-stems");
  await makeFolders(folder);
  return folder;
}

/**
 * An error such as "no_sound: this media has no sound to separate" becomes "no-sound"; other
 * failures and a null state give null.
 */
function whyNot(state: SeparationState | null): "no-sound" | null {
  return state?.error?.startsWith("no_sound") ? "no-sound" : null;
}
