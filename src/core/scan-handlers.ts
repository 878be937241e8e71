/*
 * Answers the scan requests of pages. Those about a film mostly take one path: `whilePageAsks`
 * ties the work to the page and its ticket and gives an abort signal, the signature is turned into
 * a path, and a lane does the work. Null goes back when nobody has the film. A cancel request ends
 * asks by owner and ticket, while mattes and portrait sources take no ticket and run to their end.
 * Cuts and some sound findings also go into the notes, without holding up the answer.
 */
import type { Answer } from "./answers/answers.ts";
import type {
  FootageShot,
  FrameEmbeddings,
  ObjectTracks,
  SoundScanResult,
  SpeechExtract,
} from "./answers/scans.ts";
import { handle } from "./handle.ts";
import { IPC } from "./ipc-table.ts";
import { objectMatteKey } from "./object-matte-key.ts";
import { stopPageAsk, whilePageAsks } from "./page-asks.ts";
import type { MeasureRequest, ObjectsTrack, VisionMatte } from "./payloads/scans.ts";
import { packScan } from "./sent-sound-scan.ts";

/**
 * A tuple, so that it can be spread into the parameters of each matte call; the order counts.
 */
type Frame = [rgba: Uint8Array, width: number, height: number];
/** The opacity of each point. */
type Matte = Uint8Array | null;
/**
 * The lane's own names for the scans; `laneScan` translates from those that pages use.
 */
type FrameScan =
  | { kind: "scanMouths" | "scanPeople"; times: number[] }
  | { kind: "scanGeometry"; duration: number };

/** The lane that looks through whole films. */
type ScanLane = {
  /**
   * This and the other availability flags are read at each request, not at registration, so a
   * change takes effect without registering again.
   */
  subjectAvailable: boolean;
  objectAvailable: boolean;
  matte(...frame: Frame): Promise<unknown>;
  indexFrames(
    path: string,
    step: number,
    max?: number,
    signal?: AbortSignal,
  ): Promise<FrameEmbeddings | null>;
  measure(
    path: string,
    request: MeasureRequest,
    signal: AbortSignal,
  ): Promise<number[] | FootageShot[] | SpeechExtract | null>;
  scanSound(path: string, want: string[], signal: AbortSignal): Promise<SoundScanResult | null>;
  scan(path: string, scan: FrameScan, signal: AbortSignal): Promise<Answer<typeof IPC.framesScan>>;
  trackObjects(
    path: string,
    key: string,
    job: ObjectsTrack["job"],
    signal: AbortSignal,
  ): Promise<ObjectTracks | null>;
};

/** The lane that answers while a film plays. */
type FrameLane = {
  personAvailable: boolean;
  portraitAvailable: boolean;
  personMatte(...frame: Frame): Promise<Matte>;
  portraitSource(key: string, path: string): Promise<boolean>;
};

/**
 * A medium may lack a signature; the portrait handler then answers null, as it has no key for it.
 */
type Medium = { path: string; contentSig?: string };

type Needs = {
  models: ScanLane;
  frames: FrameLane;
  /** The computer's own program for mattes gives null where there is none. */
  vision: { matte(...frame: [...Frame, mode: Mode]): Promise<Matte> };
  findBySig(sig: string): Promise<Medium | null>;
  /** The medium at an address that a page plays it from. */
  findByAddress(address: string): Promise<Medium | null>;
  /** What is found out about a medium goes into its notes. */
  notes: {
    /**
     * Handlers neither wait for a note nor report its failure: the page gets its answer either
     * way.
     */
    shots(sig: string, cutsSec: number[]): Promise<unknown>;
    sound(sig: string, scan: object): Promise<unknown>;
  };
};
type Mode = NonNullable<VisionMatte["mode"]>;

/**
 * A sound scan is noted when at least one of these was wanted. The note then holds the whole
 * result, with peaks too if they were asked for.
 */
const NOTED_SOUND = ["level", "loudness", "speech"];

/** Answers what pages ask of models and media programs, and stops what a page no longer wants. */
export function registerScanHandlers(needs: Needs) {
  const { models, notes } = needs;
  const pathOf = async (sig: string) => (await needs.findBySig(sig))?.path;

  handle(IPC.visionMatte, (_call, frame) => matteOf(frame, needs));
  handle(IPC.scanCancel, ({ ownerId }, { ticket }) => stopPageAsk(ownerId, ticket));

  handle(IPC.framesIndex, ({ sender }, { sig, step, maxFrames, ticket }) =>
    whilePageAsks(sender, ticket, async (signal) => {
      const path = await pathOf(sig);
      return path ? models.indexFrames(path, step, maxFrames, signal) : null;
    }),
  );

  // What remains after the signature and the ticket is the request that the lane gets.
  handle(IPC.measure, ({ sender }, { sig, ticket, ...request }) =>
    whilePageAsks(sender, ticket, async (signal) => {
      const path = await pathOf(sig);
      // A still image has no footage to look through, so the lane isn't asked.
      if (!path || (request.op === "footage" && request.asset.kind === "image")) return null;
      const found = await models.measure(path, request, signal);
      // An empty list counts as found, so a film without cuts is noted as such; null isn't noted.
      // Only "cuts" gives plain numbers, hence the cast.
      if (request.op === "cuts" && found) notes.shots(sig, found as number[]).catch(() => {});
      return found;
    }),
  );

  handle(IPC.soundScan, ({ sender }, { sig, want, ticket }) =>
    whilePageAsks(sender, ticket, async (signal) => {
      const path = await pathOf(sig);
      if (!path) return null;
      // Repeated parts are asked once: ["peaks", "peaks"] becomes ["peaks"].
      const found = await models.scanSound(path, [...new Set(want)], signal);
      if (found && want.some((part) => NOTED_SOUND.includes(part))) {
        notes.sound(sig, found).catch(() => {});
      }
      // Only the page's answer is packed; the note above got the records as found. Null stays
      // null.
      return found && packScan(found);
    }),
  );

  handle(IPC.framesScan, ({ sender }, { sig, ticket, ...scan }) =>
    whilePageAsks(sender, ticket, async (signal) => {
      const path = await pathOf(sig);
      return path ? models.scan(path, laneScan(scan), signal) : null;
    }),
  );

  handle(IPC.objectsTrack, ({ sender }, { sig, job, ticket }) =>
    whilePageAsks(sender, ticket, async (signal) => {
      // The flag comes first, which spares the lookup when there is no object model.
      const path = models.objectAvailable && (await pathOf(sig));
      if (!path) return null;
      // The same key goes to the lane and, beside the summary, back to the page.
      const key = objectMatteKey(sig, job);
      const summary = await models.trackObjects(path, key, job, signal);
      return summary ? { key, ...summary } : null;
    }),
  );

  handle(IPC.portraitSource, async (_call, { source, sig }) => {
    // A signature takes precedence; the address is used only without one.
    const medium = await (sig ? needs.findBySig(sig) : needs.findByAddress(source));
    if (!medium?.contentSig || !needs.frames.portraitAvailable) return null;
    const { contentSig, path } = medium;
    // The signature is the key under which the frame lane takes the source, so the page learns it
    // only when the lane accepted.
    return (await needs.frames.portraitSource(contentSig, path)) ? contentSig : null;
  });
}

/** What cuts a person or the subject out of a frame: the computer's own program, else a model. */
async function matteOf(frame: VisionMatte, { models, frames, vision }: Needs): Promise<Matte> {
  const { rgba, width, height, mode = "video" } = frame;
  // A failure of the computer's own program counts like its null: the models below get their turn.
  const own = await vision.matte(rgba, width, height, mode).catch(() => null);
  if (own) return own;
  // The subject comes from the film lane, every other mode from the frame lane. A missing model
  // throws, so the asker can tell it from a null matte.
  if (mode === "subject") {
    if (!models.subjectAvailable) throw new Error("subject cutout unavailable");
    return (await models.matte(rgba, width, height)) as Matte;
  }
  if (!frames.personAvailable) throw new Error("person matte unavailable");
  return frames.personMatte(rgba, width, height);
}

type PageScan =
  { kind: "mouths" | "people"; times: number[] } | { kind: "geometry"; duration: number };

/**
 * Builds a new object: { kind: "mouths", times: [0, 2] } becomes { kind: "scanMouths", times: [0,
 * 2] }, and other members a page may have sent are left behind.
 */
function laneScan(scan: PageScan): FrameScan {
  if (scan.kind === "geometry") return { kind: "scanGeometry", duration: scan.duration };
  return { kind: scan.kind === "mouths" ? "scanMouths" : "scanPeople", times: scan.times };
}
