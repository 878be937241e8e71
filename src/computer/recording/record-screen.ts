/*
 * Gives agents one tool with three actions: list what can be filmed, begin a recording and end it.
 * `check` refuses a start that names no source, `confirmDetail` has the trust gate build the
 * confirmation for the resolved target, and `call` does the work through the recorder service and
 * the sources. A start returns as soon as filming has begun, so the recording goes on between two
 * calls; the service holds its state, and this tool keeps none. Each receipt carries a `next` text
 * that tells the agent which step follows.
 */
import { asRecord, asText } from "../../agents/runtimes/loosely.ts";
import { receiptContent } from "../../agents/tool-server/receipts.ts";
import type { LocalTool } from "../../agents/tool-server/tool-contract.ts";
import { waitSecSchema } from "../../kits/media/job-arguments.ts";
import { say } from "../../studio/tool-schemas/builders.ts";
import { CodedError } from "../fault.ts";
import type { ComputerTrustGate } from "../trust/trust-gate.ts";
import type { RecorderService, RecordingReceipt, RecordingWishes } from "./recorder-service.ts";
import type { RecordingSources } from "./recording-sources.ts";

const DESCRIPTION = say(
  "Record a native 30/60 fps H.264 MP4 of an application window or display, paired with a frame-synced pointer & window trajectory trace (never keystrokes) for cursor redrawing, click ripples, and smart auto-zoom keyframes.",
  '1) Call `action: "sources"` to list `window:<id>` and `display:<index>` targets.',
  '2) Call `action: "start"` (default `cursor: "hide"` keeps the recorded MP4 free of the OS cursor while logging exact pointer moves/clicks in the trace; returns immediately so you can drive the app with `computer_act` / `computer_pointer`, or pass the returned `jobId` to `wait_jobs` when waiting for the creator to demonstrate).',
  '3) Call `action: "stop"` to finalize and automatically import the MP4 (`assetId` in project `generated/`) plus its deterministic pointer rig (`edit/recordings/<assetId>.pointer.js` & `suggestedZooms`).',
);

const PICK =
  'Pick a `window:<id>` (recommended) or `display:<index>` and call `record_screen` with `action: "start"`.';
const LIVE =
  'Recording is live. Perform the demonstration steps with `computer_act` / `computer_pointer` (or wait on `jobId` with `wait_jobs` if the creator is demonstrating), then call `record_screen({ action: "stop" })` to finalize and import.';

/**
 * Only `action` is required here. That a start also needs `sourceId` is a rule between two fields,
 * which `check` enforces.
 */
const SCHEMA = {
  type: "object",
  properties: {
    action: { type: "string", enum: ["sources", "start", "stop"] },
    sourceId: {
      type: "string",
      description:
        'For `start`: `"window:<id>"` (recommended: captures just that window cleanly) or `"display:<index>"` from `sources`.',
    },
    recordingId: {
      type: "string",
      description:
        "For `stop`: active `rec_...` ID returned by `start` (defaults to this session's active recording).",
    },
    fps: { type: "integer", enum: [30, 60], description: "For `start`: frame rate (default: 60)." },
    maxDurationSec: {
      type: "integer",
      minimum: 3,
      maximum: 600,
      description: "For `start`: automatic stop ceiling in seconds (default: 180).",
    },
    cursor: {
      type: "string",
      enum: ["hide", "show"],
      description:
        'For `start`: `"hide"` (default) omits the raw OS cursor from the MP4 so Vistrel / Zevu Vevu Zareru can render a smooth custom cursor & zoom from the pointer trace; `"show"` burns the native OS cursor into the MP4.',
    },
    label: {
      type: "string",
      maxLength: 80,
      description:
        'Optional base name for the imported project media file (e.g. "Figma prototype walkthrough").',
    },
    waitSec: waitSecSchema,
  },
  required: ["action"],
  additionalProperties: false,
};

type Needs = {
  recorder: RecorderService;
  sources: RecordingSources;
  trustGate: ComputerTrustGate;
};

/** Lets agents film a window or display. */
export function recorderTools({ recorder, sources, trustGate }: Needs): LocalTool[] {
  const recordScreen: LocalTool = {
    name: "record_screen",
    description: DESCRIPTION,
    inputSchema: SCHEMA,
    available: () => true,

    async check(given) {
      const { action, sourceId } = asRecord(given);
      // A `sourceId` of nothing but spaces counts as missing. The other two actions pass without
      // one.
      if (action !== "start" || asText(sourceId).trim()) return;
      const why =
        '`sourceId` is required when `action` is "start" (call `action: "sources"` first).';
      throw new CodedError("INVALID_SOURCE", why);
    },

    async confirmDetail(given, ctx) {
      const { action, sourceId } = asRecord(given);
      // Listing and stopping film nothing new, so only a start asks for confirmation.
      if (action !== "start") return { skipConfirm: true };
      // `call` resolves the same id again, since nothing is carried over from here. An id that
      // can't be resolved fails before a confirmation is built.
      const { target } = await sources.resolveSourceTarget(asText(sourceId));
      const about = { action: "record_screen" };
      return trustGate.buildConfirmDetail(ctx, target, "record_screen", about);
    },

    async call(given, ctx, signal, option) {
      const args = asRecord(given);
      if (args.action === "sources") {
        const { permissions, displays, windows } = await sources.listSources();
        return receiptContent({ ok: true, permissions, displays, windows, next: PICK });
      }
      if (args.action === "start") {
        const wishes = wishesOf(args);
        const { target } = await sources.resolveSourceTarget(wishes.sourceId);
        // Comes before the start, with the target resolved just above, so the approval is noted
        // even where the recorder then fails to begin.
        trustGate.recordApproval(ctx.sessionId, target, "record_screen", option);
        // Resolves when the recorder has begun, not when it has ended. What it returns includes
        // the `jobId` that LIVE tells the agent to wait on.
        const started = await recorder.startRecording(ctx, wishes, signal);
        return receiptContent({ ok: true, status: "recording", ...started, next: LIVE });
      }
      if (args.action === "stop") {
        // A blank id becomes `undefined`, which makes the service take the recording that is
        // active now. An empty text must not reach it as if it were an id.
        const id = asText(args.recordingId).trim();
        const receipt = await recorder.stopRecording(ctx, id || undefined);
        return receiptContent({ ok: true, status: "done", ...receipt, next: nextFor(receipt) });
      }
      const unknown = `unsupported record_screen action "${asText(args.action)}".`;
      throw new CodedError("UNKNOWN_ACTION", unknown);
    },
  };
  return [recordScreen];
}

/**
 * Copies only values of the expected kind and leaves the key out otherwise, so that the service's
 * own default applies. An `fps` of 25 is dropped and the film gets 60. `maxDurationSec` is checked
 * for its type alone: 1000 passes here and the service cuts it to 600.
 */
function wishesOf(args: Record<string, unknown>): RecordingWishes {
  const { sourceId, fps, maxDurationSec, cursor, label } = args;
  return {
    sourceId: asText(sourceId),
    ...((fps === 30 || fps === 60) && { fps }),
    ...(typeof maxDurationSec === "number" && { maxDurationSec }),
    ...((cursor === "show" || cursor === "hide") && { cursor }),
    ...(typeof label === "string" && { label }),
  };
}

/** What an agent can do with a recording. */
function nextFor({ assetId, cursorInVideo, pointer }: RecordingReceipt): string {
  const { workspaceScript } = pointer;
  // A drawn pointer is suggested only where the film has none of its own, or two would be seen. It
  // also needs the script that draws it; without one the advice is the plain placing below.
  if (cursorInVideo === "hidden" && workspaceScript) {
    return `Place ${assetId} with add_clips, apply pointer.suggestedZooms keyframes, or include "${workspaceScript}" in a transparent Vistrel stage (mount_code_stage({ opaque: false })) via TavrenCursorRig.create(TAVREN_POINTERS["${assetId}"]).`;
  }
  return `Place ${assetId} on the timeline with add_clips and optionally apply pointer.suggestedZooms keyframes.`;
}
