/*
 * Runs the voice tool against a test site, with media made for the purpose, to show which calls
 * are cut and uploaded from here and which go to the site as they are. One film, one site and one
 * tool serve the tests together, so a change that a test makes to the site stays for those after
 * it. The table of refusals goes through check alone, and the other cases go through call.
 */
import assert from "node:assert/strict";
import { readdir, writeFile } from "node:fs/promises";
import { after, test } from "node:test";
import { callTool, kitNeeds, toolContext } from "../../../tests/kit-needs.ts";
import { mediaFolder } from "../../../tests/made-media.ts";
import { asStudio, startSite } from "../../../tests/site/site.ts";
import { forwardTo } from "../../agents/tool-server/forward-tool.ts";
import { createHostedUpstream } from "../../agents/tool-server/hosted-upstream.ts";
import { probeFile } from "../../models/runtime/films/probe-file.ts";
import { scratchFolder } from "../../platform/files/scratch-folder.ts";
import { manageVoices } from "./manage-voices.ts";

const media = await mediaFolder();
const site = await startSite();
// Cleared up in a hook, as the tests still run after the module's own code has ended.
after(async () => {
  await site[Symbol.asyncDispose]();
  await media[Symbol.asyncDispose]();
});

const hosted = createHostedUpstream({ endpoint: `${site.origin}/api/studio/mcp`, fetch: asStudio });
const { needs } = kitNeeds({
  site: asStudio,
  origin: site.origin,
  forward: forwardTo(hosted),
  // Scratch folders are made inside the media folder, so that a test can see whether one was left
  // behind.
  scratch: (kit, name) => scratchFolder(kit, name, media.path("")),
  editor: {
    "tavren/media": ({ ids }) => ({
      media: String(ids) === "a1" ? [{ id: "a1", kind: "video" }] : [],
    }),
  },
});
const tool = manageVoices(needs);
const call = (args: object) => callTool([tool], "manage_voices", args);

/** A film whose sound begins after 2 s; it is silent again from 20 s on. */
const talk = await media.make(
  "talk.mkv",
  ...["-f", "lavfi", "-i", "color=s=32x32:d=40", "-itsoffset", "2", "-f", "lavfi", "-i"],
  ...["sine=d=38,volume='if(gt(t,18),0,1)':eval=frame", "-c:a", "pcm_s16le"],
);
/**
 * A complete request, which the tests spread and change. The name is padded on purpose: it is
 * expected back trimmed.
 */
const ask = { action: "clone", name: " Ada ", consentConfirmed: true, path: talk };

test("a voice is cloned from a stretch of a film, of which only that leaves the computer", async () => {
  const parts = await tool.call(
    { ...ask, range: [2.5, 13], modelId: "m1" },
    toolContext(),
    new AbortController().signal,
  );
  // The first part is the site's own answer, the second the note about the kept sample that clone
  // adds.
  const [cloned, kept] = parts.map((part) => part.type === "text" && JSON.parse(part.text));
  const [file] = site.files.values();
  assert.ok(file);
  // The voice id holds the uploaded file's id, which shows that the site was handed the sample.
  assert.deepEqual(cloned.data, { voiceId: `voice_${file.id}`, name: "Ada" });
  assert.deepEqual(
    [kept.sample.from, kept.sample.to, kept.sample.audioAssetId],
    [2.5, 13, file.id],
  );
  assert.deepEqual([file.label, file.role, file.type], ["Ada sample", "voice", "audio/mpeg"]);
  await writeFile(media.path("sample.mp3"), file.bytes);
  const { durationSec, audio } = await probeFile("ffprobe", media.path("sample.mp3"));
  // 13 − 2.5 = 10.5 s. The tolerance is needed because MP3 sound comes in whole frames.
  assert.ok(Math.abs(durationSec - 10.5) < 0.1, String(durationSec));
  assert.deepEqual(audio, { channels: 1, sampleRate: 44_100 });
  // The scratch folder that was asked for under "files" went when the call ended.
  assert.ok(!(await readdir(media.path(""))).includes("files"));
});

test("what the site does with voices is the site's", async () => {
  // A path alone doesn't make a call local: the action isn't clone, so it is forwarded.
  const { receipt } = await call({ action: "list", path: talk });
  assert.deepEqual(receipt.data, { voices: [] });
  // With neither assetId nor path the clone is forwarded, and the unknown id is the site's to
  // refuse.
  await assert.rejects(
    call({ ...ask, path: undefined, audioAssetId: "gone" }),
    /^Error: .*unknown_audio_asset/,
  );
  assert.match(tool.description, /^Manages the voices .* with range: only that stretch/);
  // The fields for local files are spread after the published ones, so they come last.
  assert.deepEqual(Object.keys(tool.inputSchema.properties ?? {}).slice(-3), [
    "assetId",
    "path",
    "range",
  ]);
});

/**
 * Each row replaces fields of ask, which has no range of its own. In the 40 s film [5, 12] gives
 * 7.0 s, [41, 60] begins after the end, and [22, 35] is long enough but lies where the sound has
 * stopped. The editor lists a1 without a content signature, so no file can be found for it.
 */
const refused: [args: object, fault: RegExp][] = [
  [{ consentConfirmed: "yes" }, /^Error: voice_consent_required/],
  [{ name: " " }, /^Error: voice_name_required/],
  [{ path: " " }, /^Error: source_needed/],
  [{ path: "gone.wav" }, /^Error: not_found: Pass the path/],
  [{ path: undefined, assetId: "a2" }, /^Error: unknown_id/],
  [{ path: undefined, assetId: "a1" }, /^Error: not_on_this_computer: .* pass audioAssetId/],
  [{ range: [5, 12] }, /^Error: sample_too_short: .* 7.0 s$/],
  [{ range: [41, 60] }, /^Error: invalid_range: the source is 40.0 s long$/],
  [{ range: [10, 10] }, /^Error: invalid_range: range is/],
  [{ range: [22, 35] }, /^Error: no_speech_heard/],
];
for (const [args, fault] of refused) {
  // Were there no check, the resolved promise would make assert.rejects fail rather than pass
  // quietly.
  test(`a clone with ${JSON.stringify(args)} is refused before anybody is asked`, () =>
    assert.rejects(
      tool.check?.({ ...ask, ...args }, toolContext(), new AbortController().signal) ??
        Promise.resolve(),
      fault,
    ));
}

test("a long recording needs a range, and a refused clone names the sample to try again with", async () => {
  // Without a range the whole file counts, and 400 s is over the limit of 300 s.
  const long = await media.make("long.wav", "-f", "lavfi", "-i", "sine=d=400:r=8000");
  await assert.rejects(call({ ...ask, path: long }), /^Error: range_needed/);
  // The route stays replaced, so a test that needs the site's real answers has to stand above this
  // one.
  site.routes["POST /api/studio/mcp"] = async () => {
    const content = [{ type: "text", text: "the voice is not clear" }];
    return Response.json({ jsonrpc: "2.0", id: 1, result: { content, isError: true } });
  };
  await assert.rejects(
    call({ ...ask, range: [0, 15] }),
    /^Error: the voice is not clear \(the sample is kept .* pass audioAssetId [0-9a-f]{12} instead/,
  );
});
