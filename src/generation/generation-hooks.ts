/*
 * Wraps the calls of the generating tools: it settles who makes the media, starts the work there
 * or refuses, and uploads the references for what is left to Tavren. For one call, resolve has to
 * come before check and prepare, because it leaves the source video it found under the call's ctx
 * and the other two read it there. A source that couldn't be had travels the same way, as a
 * receipt that stands in for the video. The cuts of source videos are shared by all calls,
 * released per call after prepare's upload and closed by end.
 */
import type {
  GenerationCheck,
  GenerationHooks,
  Receipt,
  ToolContext,
} from "../agents/tool-server/tool-contract.ts";
import type { AgentId } from "../core/answers/agents.ts";
import type { ConnectedFlights } from "./connected-account-job.ts";
import { dreaminaGeneration } from "./dreamina/dreamina-generation.ts";
import type { GenerationNeeds } from "./generation-needs.ts";
import { listedModels } from "./listed-models.ts";
import { ownGeneration } from "./own-generation.ts";
import { namesModel, pickedModel, tavrenSpeechModel, withVideoSeconds } from "./picked-models.ts";
import {
  dreaminaModelOf,
  forTavren,
  type MadeKind,
  ownGenerator,
  ownParts,
  PICK_KEYS,
  picturedBy,
} from "./picks.ts";
import { missingReference, uploadReferences } from "./reference-uploads.ts";
import { shapeRefusal } from "./shape-refusal.ts";
import { SourceCuts } from "./source-cuts.ts";
import { type SourceAsk, type SourceVideo, sourceAskOf, sourceVideo } from "./source-video.ts";
import { connectedRefusal, type FailureMarks } from "./tavren-offer.ts";

type Args = Record<string, unknown>;

/**
 * Decides for every picture, video, speech or music that is asked for who makes it, and brings the
 * files of this computer to the product's site once the creator has agreed to the price.
 */
export function generationReferences(
  needs: GenerationNeeds,
): GenerationHooks & { end(): Promise<void> } {
  // Both maps live as long as the hooks, so what one call notes in them is there for later calls.
  // What belongs to a single call is kept by its ctx instead.
  const failures: FailureMarks = new Map();
  const flights: ConnectedFlights = new Map();
  const videoSources = new SourceCuts(needs);
  /** The film that a call has changed stays what it was when the call came. */
  const sources = new WeakMap<ToolContext, SourceAsk & { found: SourceVideo | Receipt }>();

  /** What a call names as its maker, or else the creator's pick. */
  const chosenFor = (kind: MadeKind, args: Args) =>
    namesModel(args) ? args.modelId : needs.models()[PICK_KEYS[kind]];

  // Null as soon as one link is lacking: a pictured kind, an agent in the chosen model, or a
  // generator of that agent for this kind.
  function ownAgentOf(tool: string, args: Args): AgentId | null {
    const kind = picturedBy(tool);
    const agent = kind && ownParts(chosenFor(kind, args))?.agent;
    return agent && ownGenerator(agent, kind) ? (agent as AgentId) : null;
  }

  function dreaminaPickOf(tool: string, args: Args): { pick: string; what: MadeKind } | null {
    const pictured = picturedBy(tool);
    // Without a kind, generate_audio counts as music; with any kind but "music" there is no
    // account pick, and the call goes on to the hosted checks.
    const makesMusic =
      tool === "generate_audio" && [undefined, "music"].includes(args.kind as never);
    const what = pictured ?? (tool === "generate_speech" ? "speech" : makesMusic ? "music" : null);
    if (!what) return null;
    // Only pictures and video heed a modelId in the call. For speech and music the creator's pick
    // alone decides.
    const pick = dreaminaModelOf(
      pictured ? chosenFor(what, args) : needs.models()[PICK_KEYS[what]],
    );
    return pick ? { pick, what } : null;
  }

  return {
    async resolve(tool, args, ctx, signal) {
      if (tool === "generate_speech") return tavrenSpeechModel(needs, args);
      const picked = await pickedModel(needs, tool, args, signal);
      if (tool !== "generate_video") return picked;
      // A length that came with the arguments is dropped here, so the one passed on is only ever
      // the length measured below.
      const { sourceVideoSeconds: _, ...asked } = await withVideoSeconds(
        needs,
        ctx,
        picked ?? args,
      );
      const ask = sourceAskOf(asked);
      if (!ask) return asked;
      const found = await sourceVideo({ ...needs, videoSources }, ctx, ask, signal);
      // A receipt in found isn't answered yet. It is kept for check, which returns it as its
      // refusal.
      sources.set(ctx, { ...ask, found });
      return "sec" in found && found.sec ? { ...asked, sourceVideoSeconds: found.sec } : asked;
    },

    async check(tool, args, ctx, { tavren = false, signal } = {}): Promise<GenerationCheck | null> {
      // With tavren set, both picks are left out and the call goes straight to the hosted checks.
      const account = tavren ? null : dreaminaPickOf(tool, args);
      const agentId = tavren ? null : ownAgentOf(tool, args);
      const changesVideo =
        tool === "generate_video" && (args.video !== undefined || args.task !== undefined);
      // An agent is refused even when the call names it, but an account only when it comes from
      // the creator's pick. A named account model goes on to dreaminaGeneration.
      if (changesVideo && (agentId || (account && !namesModel(args)))) {
        const who = agentId ? "agent" : "Jimeng";
        return connectedRefusal(
          "video_task_unsupported",
          `The creator's ${who} pick for video cannot change or extend an existing video: pass as modelId a Tavren model whose list_models entry has edit or extend. Nothing was charged.`,
        );
      }
      const kind = picturedBy(tool);
      if (agentId && kind) {
        return ownGeneration({ ...needs, failures }, { tool, kind, agentId, args, ctx });
      }
      if (account) {
        const call = { tool, ...account, args, ctx, signal };
        const made = await dreaminaGeneration({ ...needs, failures, flights }, call);
        // Nothing made means the account leaves the call to the hosted checks below.
        if (made) return made;
      }
      const hosted = forTavren(args);
      return (
        shapeRefusal(tool, hosted) ??
        sourceRefusal(sources.get(ctx)) ??
        missingReference(needs, { tool, args: hosted, ctx })
      );
    },

    async prepare(tool, args, ctx, signal) {
      const { referenceVideoSeconds: _, sourceVideoSeconds: __, ...given } = forTavren(args);
      const found = sources.get(ctx)?.found;
      if (found && "answer" in found) return found;
      try {
        // The await matters: without it, finally would release the cuts while the upload may still
        // be reading them.
        return await uploadReferences(needs, { tool, args: given, ctx }, found, signal);
      } finally {
        await videoSources.release(ctx);
      }
    },

    answered: (tool, response, args) =>
      tool === "list_models" ? listedModels(needs, response, args) : response,

    end: () => videoSources.end(),
  };
}

/** Refuses a film that the model doesn't take, or that couldn't be had. */
function sourceRefusal(
  source: (SourceAsk & { found: SourceVideo | Receipt }) | undefined,
): Receipt | null {
  if (!source) return null;
  const { found, task, modelId, limits } = source;
  if ("answer" in found) return found;
  if (!found.sec) {
    return connectedRefusal(
      "source_video_unmeasurable",
      "video: its length could not be read from the file. Nothing was charged.",
    );
  }
  const [min, max] = limits;
  // With a limit of 10 s, 10.04 s becomes 10.0 and passes, while 10.06 s becomes 10.1 and is
  // refused.
  const sec = Number(found.sec.toFixed(1)); // a cut ends with a whole frame and may be a little longer
  if (sec >= min && sec <= max) return null;
  const does = task === "edit" ? "change" : "extend";
  return connectedRefusal(
    "source_video_length",
    `video: the span sent is ${sec.toFixed(1)} s long; ${modelId} takes ${min}-${max} s to ${does}. Pass video.range to send a part that fits. Nothing was charged.`,
  );
}
