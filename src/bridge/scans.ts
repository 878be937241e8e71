/*
 * Asks for what can be found out from a film's sound and pictures. Each scan names the film by its
 * sig and may carry a ticket, under which cancelScan stops it. Several scans share a channel and
 * are told apart by op or kind, so the type of their answer is stated here by a cast.
 */
import type {
  FootageShot,
  GeometryScan,
  MouthObservation,
  PeopleFrame,
  SpeechExtract,
} from "../core/answers/scans.ts";
import { IPC } from "../core/ipc-table.ts";
import type { Sent } from "../core/payloads/payloads.ts";
import type { FootageAsset, SpeechRange } from "../core/payloads/scans.ts";
import { unpackScan } from "../core/sent-sound-scan.ts";
import { given, invoke } from "./invoke.ts";

/**
 * An answer can be null instead of a result, so callers must check it first. The casts to this
 * type are not tested at run time.
 */
type Found<Answer> = Promise<Answer | null>;
type Want = Sent<typeof IPC.soundScan>["want"][number];

/** What is found out about a whole film. Scans under one ticket can be stopped together. */
export const scans = {
  cancelScan: (ticket: string) => invoke(IPC.scanCancel, { ticket }),

  measure: {
    cuts: (sig: string, ticket?: string) =>
      invoke(IPC.measure, { sig, op: "cuts", ...given({ ticket }) }) as Found<number[]>,
    footage: (sig: string, asset: FootageAsset, perVideo: number, ticket?: string) =>
      invoke(IPC.measure, { sig, op: "footage", asset, perVideo, ...given({ ticket }) }) as Found<
        FootageShot[]
      >,
    speech: (sig: string, range?: SpeechRange, ticket?: string) =>
      invoke(IPC.measure, {
        sig,
        op: "speech",
        ...given({ range, ticket }),
      }) as Found<SpeechExtract>,
  },

  async soundScan(sig: string, want: Iterable<Want>, ticket?: string) {
    // Spreading turns a Set or a generator into a plain array before it is sent.
    const found = await invoke(IPC.soundScan, { sig, want: [...want], ...given({ ticket }) });
    // The answer arrives packed; a null one is passed on without unpacking.
    return found && unpackScan(found);
  },
};

export const frameScans = {
  mouths: (sig: string, times: Iterable<number>, ticket?: string) =>
    invoke(IPC.framesScan, {
      sig,
      kind: "mouths",
      times: [...times],
      ...given({ ticket }),
    }) as Found<MouthObservation[]>,
  people: (sig: string, times: Iterable<number>, ticket?: string) =>
    invoke(IPC.framesScan, {
      sig,
      kind: "people",
      times: [...times],
      ...given({ ticket }),
    }) as Found<PeopleFrame[]>,
  // Unlike the other two kinds, this one sends a duration and no list of times.
  geometry: (sig: string, duration: number, ticket?: string) =>
    invoke(IPC.framesScan, {
      sig,
      kind: "geometry",
      duration,
      ...given({ ticket }),
    }) as Found<GeometryScan>,
};

export const frameSearchIndex = (sig: string, step: number, maxFrames?: number, ticket?: string) =>
  invoke(IPC.framesIndex, { sig, step, ...given({ maxFrames, ticket }) });
