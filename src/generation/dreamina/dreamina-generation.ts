/*
 * Takes a tool call for an image, a video, music or speech as far as a job on the creator's
 * connected account. The account's state and model list are read first, then the arguments become
 * takes, their references are located, and the job runner gets everything with an adapter over the
 * account's operations. Each step can end the call early: with an offer to make it elsewhere, with
 * a refusal that tells the agent what to change, or with null. The failure marks link one call to
 * the next: the adapter sets one when a take fails, and a later call looks for it before it starts
 * new work.
 */
import type {
  GenerationCheck,
  Receipt,
  ToolContext,
} from "../../agents/tool-server/tool-contract.ts";
import type { DreaminaKind, DreaminaModel, DreaminaRegion } from "../../core/answers/dreamina.ts";
import { faultMessage } from "../../core/log.ts";
import { versionOf } from "../../kits/media/file-version.ts";
import { checkOf } from "../../storage/media/read-unchanged.ts";
import {
  type ConnectedFlights,
  isKnownJob,
  runConnectedAccountJob,
} from "../connected-account-job.ts";
import { type ConnectedMaker, ConnectedTold } from "../connected-work.ts";
import type { GenerationNeeds } from "../generation-needs.ts";
import { isExternalAccountModel, type MadeKind } from "../picks.ts";
import { locate } from "../references.ts";
import {
  askAgainForMade,
  askAgainForTavren,
  buildTavrenOffer,
  connectedFailureKey,
  connectedRefusal,
  type FailureMarks,
  freshFailure,
  type Offer,
} from "../tavren-offer.ts";
import { DreaminaFailure, DreaminaSignInRequired } from "./faults.ts";
import {
  type AcceptedTake,
  type DreaminaCanvas,
  type DreaminaOperations,
  type DreaminaReference,
  dreaminaName,
  type PendingTake,
} from "./operations.ts";
import { type PlannedReference, type PlanRefusal, plan, type ShapeMismatch } from "./plan.ts";
import {
  type DreaminaTake,
  type DreaminaWork,
  musicWork,
  speechWork,
  wordsIn,
} from "./sound-work.ts";

type Args = Record<string, unknown>;
/**
 * `failures` has to be the same object from call to call: `classifyError` writes to it and
 * `dreaminaGeneration` reads it on a later call.
 */
type Needs = GenerationNeeds & { failures: FailureMarks; flights: ConnectedFlights };
type Call = {
  tool: string;
  what: MadeKind;
  /** The model's id at the service. */
  pick: string;
  args: Args;
  ctx: ToolContext;
  signal?: AbortSignal;
};
/** What a call comes to, once it is clear who makes it. */
type About = Call & {
  dreamina: DreaminaOperations;
  region: DreaminaRegion;
  maker: string;
  model: DreaminaModel;
  kind: DreaminaKind;
};

/**
 * Makes media on the creator's own Dreamina or Jimeng account. Null leaves the call to the product's
 * site; where the account can't be used, the creator is asked whether that shall make it.
 */
export async function dreaminaGeneration(
  needs: Needs,
  call: Call,
): Promise<GenerationCheck | null> {
  const { dreamina } = needs;
  const { tool, what, pick, args, ctx } = call;
  // A state that can't be read counts as no account, so the call ends in the "not_connected" offer
  // and not in an error.
  const state = (await dreamina?.state().catch(() => null)) ?? null;
  // The fallback only serves to give `maker` a name for the offer; past the connected check the
  // region is the account's own.
  const region = state?.region ?? "cn";
  const maker = dreaminaName(region);
  // `about` is spread last, so what a caller of `offer` passes wins over the values filled in
  // here.
  const offer = (about: Pick<Offer, "reason"> & Partial<Offer>) =>
    buildTavrenOffer(needs, { ctx, what, agentName: maker, args, ...about });
  if (!dreamina || state?.status !== "connected") return offer({ reason: "not_connected" });

  // Music and speech share the "audio" list of models; `model.audio` tells them apart below.
  const kind: DreaminaKind = what === "image" || what === "video" ? what : "audio";
  // A list that fails to load is an empty list: the pick is then not found, and the creator gets
  // the "not_connected" offer.
  const models = await dreamina.models(kind).catch(() => []);
  const model = models.find(({ id }) => id === pick);
  if (!model) return offer({ reason: "not_connected" });
  // With `what` "speech" and a model whose `audio` is "music", the call is left to the product's
  // site without asking.
  if (kind === "audio" && model.audio !== what) return null;
  // Only an explicit false stops the call. Where membership is unknown it goes on, and a refusal
  // by the service comes back as "entitlement" in `classifyError`.
  if (model.vip && state.account?.vip === false) return membersOnly(call, maker, model);

  const about = { ...call, dreamina, region, maker, model, kind };
  // A lost sign-in becomes null and so an offer; another error becomes a refusal, since asking
  // again may help. Neither reaches the caller as an exception.
  const work = await workOf(needs, about).catch((error) => {
    if (error instanceof DreaminaSignInRequired) return null;
    const fix = `${maker} did not list the voices of ${model.name}: ${faultMessage(error)}. Call ${tool} again in a moment. Nothing was charged.`;
    return { refusal: { error: "dreamina_failed", fix } };
  });
  if (!work) return offer({ reason: "not_connected", model: model.name });
  if ("refusal" in work) return connectedRefusal(work.refusal.error, work.refusal.fix);
  // The model can't make the shape that was asked for. That is a choice for the creator, so it
  // becomes an offer naming both what was asked and what the model can do.
  if ("shape" in work) {
    const { asked, can } = work.shape;
    return offer({ reason: "shape", model: model.name, asked, can: can.join(" / ") });
  }

  const { planned = [], ratio: expectedRatio, ...making } = work;
  // References are located before the failure check because the job is compared with their paths
  // and versions in it. A refusal found here is held back until after that check.
  const found = await pictureRefs(needs, ctx, planned, maker);
  const refs = "refs" in found ? found.refs : [];
  // References by URL have no file, so they get no version.
  const paths = refs.flatMap((ref) => ("path" in ref ? [ref.path] : []));
  const job = {
    maker: makerFor(needs, about),
    what,
    tool,
    args,
    ctx,
    ...making,
    expectedRatio,
    takes: making.takes.map((take) => ({ ...take, refs })),
    versions: await Promise.all(paths.map(versionOf)),
  };
  // After a fresh failure a new job is not started; the creator is asked instead. A job that
  // `isKnownJob` recognises still goes to the runner, so repeating a call can pick up work begun
  // earlier.
  const failure = freshFailure(needs.failures, ctx, what);
  if (failure && !(await isKnownJob(needs, job))) {
    const { reason, asked, made } = failure;
    return offer({ reason, model: model.name, asked, made });
  }
  if ("refusal" in found) return connectedRefusal(found.refusal.error, found.refusal.fix);
  // `spending` is set after the spread, so the account's own replaces one that `needs` might
  // carry.
  return runConnectedAccountJob({ ...needs, spending: dreamina.spending }, job, call.signal);
}

/**
 * Who can help depends on where the model came from: if `modelId` names an external account model,
 * the agent can pass another; otherwise the creator has to choose in the panel.
 */
function membersOnly({ args }: Call, maker: string, { name }: DreaminaModel): Receipt {
  const advice = isExternalAccountModel(args.modelId)
    ? `Pass as modelId a ${maker} model list_models does not mark membersOnly, or leave modelId out.`
    : `Tell the creator: they can choose another ${maker} model in the model panel, or become a member on ${maker}.`;
  return connectedRefusal(
    "dreamina_members_only",
    `${name} is for ${maker} members, and the creator's ${maker} account is not a member. ${advice} Nothing was charged.`,
  );
}

/** What the model is to make, if it can. References are still to be found. */
async function workOf(
  needs: Needs,
  { what, args, model, maker, dreamina }: About,
): Promise<DreaminaWork | PlanRefusal | ShapeMismatch> {
  if (what === "music") return musicWork(model, maker, args);
  if (what === "speech") {
    const usualVoice = needs.models().speechVoiceId;
    return speechWork(model, maker, args, { voicesOf: dreamina.voices, usualVoice });
  }
  const planned = plan(what, args, model, maker);
  // Only a finished plan has `mode`; a refusal or a shape mismatch goes back as it is for the
  // caller to sort out.
  if (!("mode" in planned)) return planned;
  const { refs, ratio, ...rest } = planned;
  // `refs` starts empty here and is filled in by `dreaminaGeneration` once the files are located.
  const take: DreaminaTake = { plan: rest, prompt: wordsIn(args.prompt), refs: [] };
  return { takes: [take], planned: refs, ...(ratio && { ratio }) };
}

/** Where the references are that go to the account. */
async function pictureRefs(
  needs: Needs,
  ctx: ToolContext,
  planned: PlannedReference[],
  maker: string,
): Promise<{ refs: DreaminaReference[] } | PlanRefusal> {
  // Keeps the order of `planned` and stops at the first reference that can't be used, so one
  // refusal names one field.
  const refs: DreaminaReference[] = [];
  for (const { field, ref, kind } of planned) {
    const found = await locate(needs, ctx, ref, [kind]);
    if ("path" in found) {
      refs.push({ path: found.path });
    } else if ("missing" in found) {
      const article = kind === "video" ? "a" : "an";
      const fix = `${field}: "${ref}" is not ${article} ${kind} file on this computer, nor a URL. Nothing was charged.`;
      return { refusal: { error: "reference_not_found", fix } };
    } else if (kind === "image" && /^https:/i.test(ref)) {
      // The text of the reference decides, in either case of letters: an image at "HTTPS:" goes on
      // as a URL, while one at "http:", or a video at a URL, ends in the refusal below.
      refs.push({ url: ref });
    } else {
      const urls = kind === "image" ? " and https image URLs" : "";
      const fix = `${field}: "${ref}" cannot go to ${maker}: it takes files on this computer${urls}. Pass the path of a file, or the asset id of media of this project. Nothing was charged.`;
      return { refusal: { error: "reference_not_usable", fix } };
    }
  }
  return { refs };
}

/**
 * Adapts the account's operations to what the job runner calls: open a canvas, submit a take for
 * its price, approve it, find out whether it started, fetch the result. Errors from these steps
 * are put into words by `classifyError`.
 */
function makerFor(
  { failures }: Needs,
  { dreamina, region, maker, model, kind, what, tool, ctx }: About,
): ConnectedMaker<DreaminaCanvas, DreaminaTake, PendingTake, AcceptedTake> {
  return {
    id: "dreamina",
    makerLabel: maker,
    region,
    modelId: model.id,
    modelName: model.name,
    workspaceNoun: "canvas",
    openWorkspace: dreamina.canvas,
    async submitTake(canvas, { plan, prompt, refs }) {
      // Has to come before `submit`, which uploads the files: the later check compares against
      // what was there at this moment.
      const check = await checkOf(refs.filter((ref) => "path" in ref));
      const checkFiles = () =>
        check().catch((error) => {
          // Half of the old file and half of the new one would be paid for.
          throw new ConnectedTold(
            "reference_changed",
            `${faultMessage(error)}. Nothing was charged.`,
          );
        });
      const asked = dreamina.submit({ region, kind, canvas, plan, prompt, refs });
      // If the check rejects, its error replaces the result or the error of `submit`. No approval
      // is returned then, so a take with a changed file can't be run.
      const { approval } = await asked.finally(checkFiles); // also where the account found no file
      return { pending: approval, credits: approval.credits };
    },
    approveTake: dreamina.approve,
    started: dreamina.started,
    finishTake: dreamina.finish,
    workspaceReceiptFields: ({ webUrl }) => ({ canvas: webUrl }),
    // The order matters: the special reasons return first and leave no failure mark. Errors other
    // than `DreaminaFailure` count as "failed".
    classifyError(error, { webUrl = "", hasBegun, isMaking, missing }) {
      const message = faultMessage(error);
      const reason = error instanceof DreaminaFailure ? error.reason : "failed";
      if (reason === "sign-in" || error instanceof DreaminaSignInRequired) {
        dreamina.signInLost(region);
        // `isMaking` separates work that is already paid for, which may turn up on the canvas,
        // from work that never began.
        const missed = isMaking
          ? `hand over the ${what}. It is paid for and may still finish on the creator's ${maker} canvas: ${webUrl}`
          : `make the ${what}.`;
        return new ConnectedTold(
          "dreamina_signed_out",
          `The creator's ${maker} sign-in has ended, so ${maker} did not ${missed} Tell the creator to sign in to ${maker} again in the model panel.`,
          { canGoOn: true },
        );
      }
      if (reason === "entitlement") {
        return new ConnectedTold(
          "dreamina_entitlement",
          `${message} This is a limit of the creator's own ${maker} account (its membership or permissions), not of Tavren: tell the creator.`,
        );
      }
      if (reason === "unpriced") {
        return new ConnectedTold(
          "dreamina_unpriced",
          `${maker} could not price this ${what}, so it was not made. Tell the creator they can run it on their ${maker} canvas: ${webUrl}. Nothing was charged.`,
        );
      }
      if (reason === "unfetched") {
        const told = `${message} ${askAgainForMade(tool)}`;
        return new ConnectedTold("dreamina_failed", told, { canGoOn: true });
      }
      // The general case, where "stopped" ends up too. The mark makes the next new call for the
      // same `what` ask the creator first. Its time comes from `performance.now()`, so it can't be
      // compared with `Date.now()`.
      failures.set(connectedFailureKey(ctx, what), { at: performance.now(), reason: "failed" });
      return new ConnectedTold(
        "dreamina_failed",
        `${message} ${askAgainForTavren(tool, { hasBegun, missing })}`,
      );
    },
    mismatchCode: "dreamina_mismatch",
    fallbackFailureCode: "dreamina_failed",
  };
}
