import { rm } from "node:fs/promises";
import { handle } from "../core/handle.ts";
import { IPC } from "../core/ipc-table.ts";
import { stopPageWork, whilePageWorks } from "../core/page-asks.ts";
import type { VoiceClean } from "../core/payloads/analysis.ts";
import { send } from "../platform/browser/ipc.ts";
import { readUnchanged } from "./media/read-unchanged.ts";
import type { Storage } from "./storage.ts";

/** The process that can clean voices. */
export type VoiceLane = {
  readonly denoiseAvailable: boolean;
  /** Writes WAV files. Null when the source has no sound. */
  cleanVoice(
    job: {
      /** The source. */
      path: string;
      /** From 0, the voice as it was, to 1. */
      strength: number;
      /** The voice as an earlier job cleaned it. */
      wet: string | null;
      /** Where the fully cleaned voice goes. */
      wetOut: string | null;
      mixOut: string;
    },
    progress: (fraction: number) => void,
    signal: AbortSignal,
  ): Promise<{ samples: number; wetMade: boolean } | null>;
};

/** Answers pages that want the voice of a medium cleaned. The results lie in the media keep. */
export function answerVoices(storage: Storage, lane?: VoiceLane) {
  handle(IPC.voiceClean, ({ sender }, request) => {
    const { ticket } = request;
    const tell = (fraction: number) => send(sender, IPC.voiceCleanProgress, { ticket, fraction });
    return whilePageWorks(sender, "voice", ticket, (signal) =>
      cleanVoice(storage, lane, request, tell, signal),
    );
  });
  handle(IPC.voiceCleanCancel, ({ ownerId }, { ticket }) => stopPageWork(ownerId, "voice", ticket));
}

async function cleanVoice(
  { media, registry }: Storage,
  lane: VoiceLane | undefined,
  { sig, strength, wetKey, mixKey }: VoiceClean,
  progress: (fraction: number) => void,
  signal: AbortSignal,
): Promise<"done" | "no-sound" | null> {
  if (await media.find(mixKey)) return "done";
  if (!lane) throw new Error("this version of the studio can't clean voices yet");
  if (!lane.denoiseAvailable) return null;
  const source = await registry.resolveBySig(sig);
  if (!source) return null;
  const wet = (await media.find(wetKey))?.path ?? null;
  const mixOut = await media.reserve(mixKey);
  const wetOut = wet === null ? await media.reserve(wetKey) : null;
  try {
    signal.throwIfAborted();
    const job = { path: source.path, strength, wet, wetOut, mixOut };
    const made = await readUnchanged([{ sig, path: source.path }], () =>
      lane.cleanVoice(job, progress, signal),
    );
    if (!made) return "no-sound";
    const wav = { type: "audio/wav", lastModified: Date.now() };
    if (wetOut !== null && made.wetMade) {
      await media.place(wetOut, { sig: wetKey, name: "wet.wav", ...wav });
    }
    await media.place(mixOut, { sig: mixKey, name: "denoised.wav", ...wav });
    return "done";
  } finally {
    for (const part of [wetOut, mixOut]) if (part !== null) await rm(part, { force: true });
  }
}
