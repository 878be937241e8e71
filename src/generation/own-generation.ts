/*
 * Hands a picture or video call to another agent on this computer and brings what it made into the
 * project as media. ownGeneration first settles who can't or needn't be asked, then has ownJob
 * describe a job, starts it and answers while it runs. The job prompts the agent, looks for
 * imported media or saved files, and checks their shape. Failures leave a mark in needs.failures,
 * by which the creator's next call of that kind is met with an offer of a Tavren model. Helper
 * agents get refusals in words and no offers, and they leave no marks.
 */
import { asText, inOrder } from "../agents/runtimes/loosely.ts";
import type { GenerationCheck, ToolContext } from "../agents/tool-server/tool-contract.ts";
import type { AgentId } from "../core/answers/agents.ts";
import { faultMessage } from "../core/log.ts";
import { versionOf } from "../kits/media/file-version.ts";
import { isMediaStillThere, projectRoot } from "../kits/media/landed-files.ts";
import type { LocalJobSpec } from "../kits/media/local-job-runner.ts";
import type { GenerationNeeds } from "./generation-needs.ts";
import { madeBy, madeSince } from "./made-files.ts";
import { type OwnGenerator, ownGenerator } from "./picks.ts";
import { locate, referenceFields, referencesIn } from "./references.ts";
import { checkMadeShape, ratioValue, sameShape } from "./shapes.ts";
import {
  askAgainForTavren,
  buildTavrenOffer,
  connectedFailureKey,
  connectedRefusal,
  type FailureMarks,
  freshFailure,
} from "./tavren-offer.ts";

/** A file's time may be a little coarser than the clock. */
const CLOCK_SLACK_MS = 2000;
/**
 * `again` returns this text when the agent has replied but neither imported media nor a file of
 * its own can be found.
 */
const NOT_YET =
  "Nothing has arrived yet. Wait until your generation has finished, then make the file media of this project with import_media, or save it in your working directory, and reply with its path.";

type Args = Record<string, unknown>;
/**
 * The marks outlive a call: one call sets them, and a later one reads them to decide on an offer.
 */
type Needs = GenerationNeeds & { failures: FailureMarks };
type Call = {
  tool: string;
  kind: "image" | "video";
  /** Who is to make it, by the creator's pick or the call's own model. */
  agentId: AgentId;
  args: Args;
  ctx: ToolContext;
};

/** What a call says in words or numbers. */
const wordOf = (value: unknown) =>
  typeof value === "number" && Number.isFinite(value) ? String(value) : asText(value).trim();

/** Has another agent make a picture or a video with its own generator, which costs no credits. */
export async function ownGeneration(needs: Needs, call: Call): Promise<GenerationCheck> {
  const { tool, kind, agentId, args, ctx } = call;
  const { failures } = needs;
  const what = kind === "image" ? "pictures" : "video";
  const generator = ownGenerator(agentId, kind);
  const model = generator?.name;
  const called = model ? ` (${model})` : "";
  // A helper that is itself the picked agent would be delegating to itself. It is told to use its
  // own tool, before anything is looked up.
  if (ctx.helper && ctx.agentId === agentId) {
    return connectedRefusal(
      "use_own_tool",
      `The creator set ${what} to be made with your own ${kind} generation tool${called}. Make it with that tool from the same prompt, then make the file media of this project with import_media. Nothing was charged.`,
    );
  }

  // A lookup that fails counts as not connected. The bare id then stands in for the name in the
  // messages.
  const found = await needs.ownGeneration.agent(agentId).catch(() => null);
  const who = found?.name ?? agentId;
  const asked = askedShape(call);
  const about = { ctx, what: kind, agentName: who, model, args } as const;
  if (!ctx.helper) {
    if (!found?.ready) return buildTavrenOffer(needs, { ...about, reason: "not_connected" });
    // A shape that the generator doesn't list is known before any work, so the offer comes now and
    // not after a mismatch.
    const can = shapesInstead(generator, asked);
    if (can) return buildTavrenOffer(needs, { ...about, reason: "shape", asked, can });
  }

  // One error can pass both the catch in the job's run and the catch below. The flag keeps the
  // creator from being told twice.
  let isTold = false;
  const tell = (error: string) => {
    if (!isTold) needs.ownGeneration.failed(ctx.sessionId, { agentId, what: kind, error });
    isTold = true;
  };
  if (!found?.ready) {
    tell(`agent_not_connected: ${who} is not connected on this computer`);
    return connectedRefusal(
      "agent_not_connected",
      `The creator set ${what} to be made by ${who}${called}, which is not connected on this computer. Tell the creator: they can connect ${who}, or choose another in the model panel. Nothing was charged.`,
    );
  }

  // This builds the job without starting it. The spec must exist before the check below, since its
  // key tells whether the same call is already known.
  const spec = await ownJob(needs, call, { who, called, asked, tell });
  const failure = ctx.helper ? null : freshFailure(failures, ctx, kind);
  // A known job wins over a fresh failure: asking again for a picture that was already made should
  // give that picture and not an offer.
  if (failure && !needs.jobs.has(ctx, spec)) {
    const { reason, asked, made } = failure;
    return buildTavrenOffer(needs, { ...about, reason, asked, made });
  }
  const next = `${who} is making the ${kind} with its own generation tool${called}; Tavren charges nothing for it.`;
  try {
    const job = needs.jobs.start(ctx, spec);
    // Nothing aborts this signal, and waitSec 0 asks for the job's state as it is now. The drawing
    // goes on after the answer.
    const now = new AbortController().signal;
    return { answer: await needs.jobs.reply(job, { waitSec: 0 }, now, tool, next) };
  } catch (error) {
    const why = faultMessage(error);
    // make() has already set this mark and put the advice into the message. Going on would tell
    // the creator of a failure and replace the mark's shapes with a plain "failed".
    if (freshFailure(failures, ctx, kind)?.reason === "mismatch") {
      return connectedRefusal("own_generation_mismatch", why);
    }
    tell(why);
    if (ctx.helper) return connectedRefusal("own_generation_failed", `${why} Nothing was charged.`);
    // Set here too, because start or reply can throw without the job's run having left a mark.
    failures.set(connectedFailureKey(ctx, kind), { at: performance.now(), reason: "failed" });
    return connectedRefusal("own_generation_failed", withAskAgain(why, tool));
  }
}

function withAskAgain(why: string, tool: string): string {
  const again = askAgainForTavren(tool);
  // The job's run may have added the sentence already, and the outer catch comes here with the
  // same message, so it is added once.
  return why.endsWith(again) ? why : `${why} ${again}`;
}

/** A size in pixels asks for no shape: only the product's own models go by it. */
function askedShape({ kind, args }: Call): string | undefined {
  const shape = kind === "video" ? args.aspectRatio : args.size;
  // Spaces are dropped, so that the shape reads the same in messages and marks however the call
  // wrote it.
  return ratioValue(shape) === null ? undefined : asText(shape).replace(/\s+/g, "");
}

/** What a generator makes when it can't make the asked shape. */
function shapesInstead(generator: OwnGenerator | null, asked?: string): string | undefined {
  // No asked shape or no listed ratios means no objection. A generator that lists 1:1 and 3:2,
  // asked for 9:16, gives "1:1 / 3:2".
  const { aspectRatios = [] } = generator ?? {};
  const value = ratioValue(asked);
  const makesAny = value === null || aspectRatios.length === 0;
  if (makesAny || aspectRatios.some((ratio) => sameShape(value, ratio))) return;
  return aspectRatios.join(" / ");
}

/**
 * A class of its own lets run's catch pass a mismatch on untouched. Its mark, with the asked and
 * made shapes, must not be overwritten by "failed".
 */
class MismatchError extends Error {}

type About = { who: string; called: string; asked: string | undefined; tell(error: string): void };

async function ownJob(
  needs: Needs,
  { tool, kind, agentId, args, ctx }: Call,
  { who, called, asked, tell }: About,
): Promise<LocalJobSpec> {
  const { failures } = needs;
  const failureKey = connectedFailureKey(ctx, kind);
  const references = await referencedFiles(needs, tool, args, ctx);
  // The versions go into the job's key, so a changed reference file starts a new job even when the
  // arguments, or the idempotencyKey that takes their place, are the same.
  const versions = await Promise.all(references.map(versionOf));
  const root = await projectRoot(needs, ctx);

  async function make(stop: AbortSignal) {
    // A file stamped 1.5 seconds before the start still counts as new. The same slack can let in
    // older files, so `before` notes those in the workspace for madeBy to weigh.
    const since = Date.now() - CLOCK_SLACK_MS;
    const before = ctx.workspace ? await madeSince(ctx.workspace, since, kind) : [];
    const made = async (folder: string, said: string) =>
      madeBy(said, await madeSince(folder, since, kind), before);
    const { text, media, cwd } = await needs.ownGeneration.delegate({
      agentId,
      from: ctx.sessionId,
      projectId: ctx.projectId,
      prompt: delegatedPrompt(kind, args, references),
      signal: stop,
      // Null means that something has arrived. It uses the same search as the code after the
      // delegation, so both agree on what counts as made.
      async again({ text, media, cwd }) {
        const isThere = media.length > 0 || (await made(cwd, text)).length > 0;
        return isThere ? null : NOT_YET;
      },
    });
    // Media that the agent imported itself comes first. Only without any are its saved files
    // brought in, and if that fails the rows stay empty and the error below follows.
    let rows = media as Args[];
    if (rows.length === 0) {
      const files = await made(cwd, text);
      rows = files.length > 0 ? await needs.bringIn(ctx, files).catch(() => []) : [];
    }
    if (rows.length === 0) {
      throw new Error(
        `${who} made no ${kind} that became media of this project. Its last words: ${text.trim() || "(nothing)"}`,
      );
    }
    // A helper's result isn't checked. For others, a 64×64 picture asked for as 9:16 is marked
    // with asked "9:16" and made "1:1", which the next offer then shows.
    const wrong = asked !== undefined && !ctx.helper ? checkMadeShape(rows, asked) : null;
    if (wrong) {
      const { made, width, height } = wrong;
      failures.set(failureKey, { at: performance.now(), reason: "mismatch", asked, made });
      const ids = rows.map(({ assetId }) => asText(assetId)).filter(Boolean);
      const named = ids.length > 0 ? ` (${ids.join(", ")})` : "";
      throw new MismatchError(
        `${who}${called} made the ${kind} in ${made} (${width}×${height}), not the ${asked} that was asked for. It stays in the project as it was made${named}; do not crop, scale or pad it to fit. ${askAgainForTavren(tool)}`,
      );
    }
    // A success clears the mark, so the next call goes to the agent again with no offer.
    failures.delete(failureKey);
    return { agent: agentId, media: rows, said: text };
  }

  return {
    kind: tool,
    key: JSON.stringify([agentId, wordOf(args.idempotencyKey) || inOrder(args), ...versions]),
    // An ended job answers an equal call only while its media is still in the project; a deleted
    // file has it made again.
    reuse: ({ media }) => isMediaStillThere(root, media),
    async run(_report, stop) {
      try {
        // The await matters: without it a rejection would leave this try unseen, with no mark set
        // and nobody told.
        return await make(stop);
      } catch (error) {
        if (error instanceof MismatchError) throw error;
        const why = faultMessage(error);
        tell(why);
        // A stopped job is no reason to offer another model, and helpers get no offers, so neither
        // leaves a mark.
        if (stop.aborted || ctx.helper) throw error;
        failures.set(failureKey, { at: performance.now(), reason: "failed" });
        throw new Error(withAskAgain(why, tool));
      }
    },
  };
}

/** The files of this computer that a call refers to. Its addresses are of no use to another agent. */
async function referencedFiles(
  needs: Needs,
  tool: string,
  args: Args,
  ctx: ToolContext,
): Promise<string[]> {
  // A file that is named in two fields is handed over once.
  const files = new Set<string>();
  for (const field of referenceFields(tool)) {
    for (const ref of referencesIn(args, field)) {
      // A reference that can't be located, or has no path here, is left out quietly; the call goes
      // on without it.
      const found = await locate(needs, ctx, ref, field.kinds).catch(() => null);
      if (found && "path" in found) files.add(found.path);
    }
  }
  return [...files];
}

/**
 * Blank values give an empty list and so no line at all. A video call may read "Aspect ratio:
 * 16:9, seconds: 5, sound: no sound"; sound is tested for being a boolean because false has to be
 * said as well.
 */
function delegatedPrompt(kind: "image" | "video", args: Args, references: string[]): string {
  const labelled = (label: string, value: unknown) => {
    const word = wordOf(value);
    return word ? [`${label}: ${word}`] : [];
  };
  const { sound } = args;
  const shape =
    kind === "image"
      ? labelled("Size", args.size)
      : [
          ...labelled("Aspect ratio", args.aspectRatio),
          ...labelled("resolution", args.resolution),
          ...labelled("seconds", args.durationSec),
          ...(typeof sound === "boolean"
            ? [`sound: ${sound ? "with its own sound" : "no sound"}`]
            : []),
        ];
  return [
    `Make one ${kind} with your own generation tool, not a Tavren tool.`,
    ...labelled("Prompt", args.prompt),
    ...(shape.length > 0 ? [shape.join(", ")] : []),
    ...(references.length > 0 ? ["Reference files:", ...references] : []),
    "Then make the file media of this project with import_media and reply with the path it gave. If you cannot call import_media, save the file in your working directory and reply with its path. Do nothing else.",
  ].join("\n");
}
