import { asList } from "../../agents/runtimes/loosely.ts";
import type { JobRow, ModelGate } from "../../agents/tool-server/tool-contract.ts";
import type { ModelPackageState } from "../../core/answers/models.ts";
import type { Feature } from "../../models/features.ts";
import type { ModelStore } from "../../models/store/model-store.ts";
import { withinPatience } from "../../platform/within-patience.ts";
import { waitMsOf } from "./job-arguments.ts";
import type { LocalJobSource } from "./job-sources.ts";

const MODEL_JOB_PREFIX = "model_";
const KIND = "model_download";
const HOLD_MS = 20_000;
const MB = 1_000_000;
/** Only packages that are all here are at 1. */
const ALMOST_DONE = 0.99;

const WHY = {
  offline: "there is no internet connection",
  unavailable: "the download is not available right now",
  damaged: "the download arrived damaged twice",
  disk: "there is no room for it on this computer, or its folder cannot be written",
  cancelled: "the creator stopped the download",
};

type Args = Record<string, unknown>;
type Rows = ModelPackageState[];

const isPicked = (list: unknown) => asList(list).length > 0;
const always =
  (...features: Feature[]) =>
  () =>
    features;

/** The features whose models a call needs. */
const TOOL_MODELS: Record<string, (args: Args) => Feature[]> = {
  read_footage: ({ speech }) => (speech === true ? ["speech"] : []),
  separate_voice: always("separation"),
  separate_stems: always("stems"),
  detect_beats: always("beats"),
  get_beat_grid: always("beats"),
  manage_people: ({ action }) => (action === "scan" ? ["faceId"] : []),
  read_body: always("body"),
  detect_faces: always("face"),
  clean_voice: ({ quality }) => [quality === "best" ? "enhance" : "denoise"],
  find_frames: always("clipText", "clipImage"),
  cut_out({ subject, objects, people }) {
    const cutsOther = subject === true || isPicked(objects);
    return [
      ...(subject === true ? (["subject"] as const) : []),
      ...(isPicked(objects) ? (["object"] as const) : []),
      ...(people === true || (people !== false && !cutsOther) ? (["person"] as const) : []),
    ];
  },
  follow_objects: ({ objects }) => (isPicked(objects) ? ["box", "object"] : []),
  select_objects: always("object"),
  portrait_video: always("portrait"),
  improve_video({ mode }) {
    if (mode === "denoise") return ["videoDenoise"];
    if (mode === "upscale") return ["upscale"];
    return mode === "slow_motion" || mode === "frame_rate" ? ["interpolate"] : [];
  },
};

/**
 * Holds a call for a while whose models are still on their way. What then isn't there is a job that
 * agents wait for like any other, and the call is to be made again.
 */
export function modelGate(
  store: Pick<ModelStore, "list" | "ready" | "offered" | "start" | "ensure">,
  models: { modelsFor(feature: Feature): string[] },
): ModelGate & { jobs: LocalJobSource } {
  const rowsOf = (ids: string[]) => store.list().filter(({ id }) => ids.includes(id));

  function missingFor(tool: string, args: Args): string[] {
    if (args.cancel === true || !Object.hasOwn(TOOL_MODELS, tool)) return [];
    const features = TOOL_MODELS[tool]?.(args) ?? [];
    const ids = new Set(features.flatMap((feature) => models.modelsFor(feature)));
    return [...ids].filter((id) => !store.ready([id]));
  }

  async function gate(tool: string, args: Args, signal: AbortSignal) {
    const ids = missingFor(tool, args);
    if (ids.length === 0 || !store.offered(ids)) return null;
    const begunAt = performance.now();
    store.start(ids);
    const waitMs = waitMsOf(args.waitSec);
    const over = new AbortController();
    const arrived = store.ensure(ids, over.signal).catch(() => {}); // its rows say what went wrong
    await withinPatience(arrived, { waitMs: Math.min(HOLD_MS, waitMs), signal });
    over.abort(); // only the waiting
    if (store.ready(ids)) {
      const leftMs = waitMs - (performance.now() - begunAt);
      return { waitSec: Math.max(0, Math.floor(leftMs / 1000)) };
    }
    const rows = rowsOf(ids);
    const broken = rows.find(isBroken);
    return broken ? failed(tool, broken) : downloading(tool, ids, rows);
  }

  function read(id: string): JobRow {
    const ids = idsIn(id);
    const rows = rowsOf(ids);
    if (ids.length === 0 || ids.some((one) => rows.every((row) => row.id !== one))) {
      const error = "Not a model download: pass the jobId the tool returned.";
      return { id, status: "not_found", error };
    }
    if (store.ready(ids)) {
      const next =
        "The model is on this computer now; call the tool again with the same arguments.";
      return { id, kind: KIND, status: "succeeded", next };
    }
    const broken = rows.find(isBroken);
    const isStopped = rows.every(({ state }) => state === "missing");
    if (!broken && !isStopped) {
      return { id, kind: KIND, status: "running", progress: fractionOf(rows) };
    }
    const why = broken ? (broken.failure ?? "offline") : "cancelled";
    const error = `The model could not be downloaded: ${WHY[why]}.`;
    return { id, kind: KIND, status: why === "cancelled" ? "cancelled" : "failed", error };
  }

  return {
    gate,
    jobs: {
      prefix: MODEL_JOB_PREFIX,
      read,
      // Whoever only waits doesn't begin a download that the creator has stopped.
      settled: (id, _ctx, signal) =>
        store.ensure(idsIn(id), signal, { waiting: true }).catch(() => {}),
    },
  };
}

const idsIn = (jobId: string) => jobId.slice(MODEL_JOB_PREFIX.length).split(".").filter(Boolean);

const isBroken = ({ state, failure }: ModelPackageState) =>
  state === "failed" || (state === "missing" && failure !== undefined);

function failed(tool: string, { failure = "offline" }: ModelPackageState) {
  const error = `model_unavailable: ${tool} needs a model this computer downloads once, and it could not be downloaded: ${WHY[failure]}. Tell the creator; call ${tool} again when that is fixed.`;
  return { answer: { ok: false, status: "model_unavailable", error }, isError: true };
}

function downloading(tool: string, ids: string[], rows: Rows) {
  const bytes = rows.reduce((sum, row) => sum + row.bytes, 0);
  const sizeMB = Math.max(1, Math.round(bytes / MB));
  const next = `${tool} needs a model this computer downloads once (${sizeMB} MB); it is downloading now and the creator sees its progress. Wait for it with wait_jobs on this jobId, then call ${tool} again with the same arguments.`;
  const jobId = MODEL_JOB_PREFIX + ids.join(".");
  const about = { status: "model_downloading", jobId, progress: fractionOf(rows), sizeMB };
  return { answer: { ok: true, ...about, next } };
}

function fractionOf(rows: Rows): number {
  const here = ({ state, bytes, received = 0 }: ModelPackageState) =>
    state === "shipped" || state === "installed" ? bytes : received;
  const [all, come] = [
    rows.reduce((sum, { bytes }) => sum + bytes, 0),
    rows.reduce((sum, row) => sum + here(row), 0),
  ];
  return all > 0 ? Math.round(Math.min(ALMOST_DONE, come / all) * 100) / 100 : 0;
}
