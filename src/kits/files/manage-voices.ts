/*
 * Offers the site's voice tool to agents and adds cloning from a file on this computer. Such a
 * clone has its sample cut into a scratch folder, uploaded to the creator's account and registered
 * there, and is then forwarded with the sample's id in place of the file. Other calls are
 * forwarded as they came. The check goes through the same cutting without uploading, so a sample
 * that is checked first is cut a second time in the call.
 */
import { stat } from "node:fs/promises";
import { asRecord, asText } from "../../agents/runtimes/loosely.ts";
import { answerOf, wordsOf } from "../../agents/tool-server/forward-tool.ts";
import type {
  LocalTool,
  ToolContent,
  ToolContext,
} from "../../agents/tool-server/tool-contract.ts";
import { sliceUtf16Safe } from "../../platform/files/file-names.ts";
import { describedTool } from "../../studio/described-tool.ts";
import type { KitNeeds } from "../kit.ts";
import { askAccountMedia, sendFile } from "../media/account-media.ts";
import { type VoiceSample, voiceSample, voiceSource } from "./voice-sample.ts";

const NAME = "manage_voices";
const TYPE = "audio/mpeg";
const MAX_LABEL_LENGTH = 120;
const CLONE_HERE =
  "Here clone also takes assetId or path, with range: only that stretch of sound is uploaded.";
/**
 * Spread over the published properties, so these win where names clash. The limits tell the agent
 * what to pass; voiceSample checks the range for itself.
 */
const SOURCE = {
  assetId: { type: "string", description: "clone: project audio or video." },
  path: { type: "string", description: "clone: a file on this computer." },
  range: {
    type: "array",
    items: { type: "number" },
    minItems: 2,
    maxItems: 2,
    description: "clone: [fromSec, toSec], 10–300 s of one person speaking.",
  },
};

type Args = Record<string, unknown>;
type Sent = { id: string; url: string | null };

/** The site's tool for voices, which also clones them from files of this computer. */
export function manageVoices(needs: KitNeeds): LocalTool {
  // Finds the source before making the scratch folder, so a refused source leaves nothing to clear
  // away. Whatever needs the sample's file has to be awaited inside use.
  async function withSample<T>(
    args: Args,
    ctx: ToolContext,
    signal: AbortSignal,
    use: (sample: VoiceSample) => Promise<T>,
  ): Promise<T> {
    const path = await voiceSource(needs, args, ctx);
    await using scratch = await needs.scratch("files", "voice");
    // The folder goes only when nobody needs the sample any more.
    return await use(await voiceSample(needs, path, args.range, scratch.path, signal));
  }

  // Uploads first and asks for the clone second, because the site is given the sound by its
  // account id. A failed upload throws before anything is forwarded.
  async function clone(
    args: Args,
    sample: VoiceSample,
    ctx: ToolContext,
    signal: AbortSignal,
  ): Promise<ToolContent[]> {
    const name = cloneName(args);
    const { id, url } = await uploadVoiceSample(needs, sample.file, name, signal);
    // These three fields describe the local source, so they are left out. Others, such as modelId,
    // go through; the name is sent trimmed, and an audioAssetId that was given as well is replaced
    // by the sample's.
    const { assetId: _asset, path: _path, range: _range, ...others } = args;
    const asked = { ...others, action: "clone", name, audioAssetId: id };
    const result = await needs.forward(NAME, asked, ctx, signal);
    // By now the sample is in the account. A retry with its id has neither assetId nor path, so
    // isFromHere sends it straight to the site, with no second cutting or upload.
    if (result.isError) {
      throw new Error(
        `${wordsOf(result)} (the sample is kept in the account: to try again, pass audioAssetId ${id} instead of the file)`,
      );
    }
    const { from, to } = sample;
    // A null url is left out of the note altogether.
    const kept = { sample: { from, to, audioAssetId: id, ...(url && { url }) } };
    return [...result.content, { type: "text", text: JSON.stringify(kept) }];
  }

  return describedTool(
    {
      name: NAME,
      available: () => true,
      /** What can't be used is refused before the creator is asked for credits. */
      async check(given: unknown, ctx: ToolContext, signal: AbortSignal) {
        const args = asRecord(given);
        if (args.action !== "clone") return;
        // This holds for a clone by audioAssetId too, which call forwards without looking at
        // consent or name.
        cloneName(args);
        // The sample is cut for the sake of its refusals and thrown away again.
        if (isFromHere(args)) await withSample(args, ctx, signal, async () => {});
      },
      async call(given: unknown, ctx: ToolContext, signal: AbortSignal) {
        const args = asRecord(given);
        if (!isFromHere(args)) return answerOf(await needs.forward(NAME, args, ctx, signal));
        // Refuses before any file is looked for; clone asks again to get the name.
        cloneName(args);
        return withSample(args, ctx, signal, (sample) => clone(args, sample, ctx, signal));
      },
    },
    (published) => ({
      description: `${published?.description ?? "Voices for generate_speech."} ${CLONE_HERE}`,
      inputSchema: {
        ...published?.inputSchema,
        properties: { ...asRecord(published?.inputSchema.properties), ...SOURCE },
      },
    }),
  );
}

/** Whether a call clones a voice from this computer. An account's own sound is the site's to clone. */
function isFromHere({ action, assetId, path }: Args): boolean {
  // Null counts as not given, but an empty or blank string doesn't: a path of " " is taken as
  // local, and voiceSource then refuses it with source_needed.
  return action === "clone" && (assetId ?? path ?? undefined) !== undefined;
}

/**
 * Gives the name without the spaces around it. Consent has to be the boolean true: "yes" or 1 is
 * refused.
 */
function cloneName({ consentConfirmed, name }: Args): string {
  if (consentConfirmed !== true) {
    throw new Error(
      "voice_consent_required: clone only after the creator said in this conversation that the voice is their own or that they have the speaker's permission, then pass consentConfirmed:true",
    );
  }
  const given = asText(name).trim();
  if (given) return given;
  throw new Error("voice_name_required: pass name, what the creator will see the voice called");
}

/**
 * Takes three steps that depend on each other: the account gives a url and a key for a file of
 * this size, the bytes go to the url, and the key is registered as a voice sound. The id that a
 * clone needs comes with the last, and a step that is refused ends in upload_failed.
 */
async function uploadVoiceSample(
  needs: KitNeeds,
  file: string,
  name: string,
  signal: AbortSignal,
): Promise<Sent> {
  const failed = (why: string) => new Error(`upload_failed: ${why}; nothing was charged`);
  const notSent = (why: unknown) =>
    failed(`the voice sample did not reach the creator's account (${why})`);
  const ask = async (question: { action: string; [more: string]: unknown }) => {
    const { ok, status, answer } = await askAccountMedia(needs, question, signal);
    if (!ok) throw notSent(answer.error ?? status);
    return answer;
  };

  const { size } = await stat(file);
  const ticket = await ask({ action: "put-audio-asset", size, content_type: TYPE });
  const [url, key] = [asText(ticket.url), asText(ticket.key)];
  if (!url || !key) throw failed("the account gave no place for the voice sample");
  const headers = {
    "content-type": asText(ticket.content_type) || TYPE,
    "cache-control": asText(ticket.cache_control),
  };
  const { ok, status } = await sendFile(needs, url, { path: file }, headers, signal);
  if (!ok) throw notSent(status);

  // The ending " sample" takes 7 of the 120 characters, so names of up to 113 keep it whole.
  const label = sliceUtf16Safe(`${name} sample`, MAX_LABEL_LENGTH);
  const kept = await ask({ action: "register-audio-asset", key, label, role: "voice" });
  const id = asText(kept.id);
  if (!id) throw failed("the voice sample was not kept in the creator's account");
  return { id, url: asText(kept.url) || null };
}
