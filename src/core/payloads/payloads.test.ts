/*
 * Checks the payload schemas of the IPC channels through the PAYLOADS table, without starting the
 * application. Small valid payloads are built first, and the table of cases spreads them and
 * spoils one or two fields at a time. Each row names a channel, a payload and the place of the
 * first fault, and becomes a test of its own. The last two tests look at what parsing returns:
 * dropped extras, filled defaults, and open records that keep every member.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { IPC } from "../ipc-table.ts";
import { type Invocation, PAYLOADS } from "./payloads.ts";

// Keys of the table can't repeat but its values can; two entries with the same channel name would
// leave the set smaller than the list.
test("no two channels have one name", () => {
  const channels = Object.values(IPC);
  assert.equal(new Set(channels).size, channels.length);
});

/**
 * Success needs a word of its own, because "" already stands for a fault in the payload as a
 * whole.
 */
const PASSES = "passes";

/** Where the first fault of a payload lies; "" when it is the payload itself. */
function verdict(channel: Invocation, payload: unknown): string {
  // safeParse returns a refusal instead of throwing it, so passing and failing rows can share one
  // comparison.
  const result = PAYLOADS[channel].safeParse(payload);
  // Only the first issue counts, so a row with several faults also fixes the order in which they
  // are found. The path ["parts", 0] becomes "parts.0", and an empty path becomes "".
  return result.success ? PASSES : (result.error.issues[0]?.path.join(".") ?? "");
}

const hex = (digits: number) => "a".repeat(digits);
const exportId = hex(24);
/**
 * Mixes upper and lower case on purpose: the uuid pattern ignores case, while the pattern of a
 * content signature does not.
 */
const uuid = "0F8FAD5B-d9cb-469f-a165-70867728950e";
const sig = `tavren2:${hex(32)}:3`;
/**
 * Shows that limits count UTF-16 units. 127 of these are 254 units and fit the 255 of a suggested
 * name; 128 are 256 units and are refused, though they are just 128 code points.
 */
const grin = "\u{1F600}"; // one character, two units
/**
 * In an object literal, "__proto__" would set the prototype instead of adding a member, and the
 * rows about it would test nothing.
 */
const own = (text: string) => JSON.parse(text); // makes "__proto__" an own member

/**
 * The width of 2 and the height of 8192 are the two ends of pictureSide, so the plain passing row
 * covers both.
 */
const open = { suggestedName: "a", format: "h264", width: 2, height: 8192, fps: 30 };
const parts = {
  exportId,
  projectId: "..",
  document: {},
  render: { res: 720, fps: 30, format: "h264" },
};
const stage = { projectId: "p", entry: "edit/a.html" };
/**
 * Holds the lowest values that still pass: empty texts, a time of 0 and a size of null.
 */
const keep = { sig: "gen:1", name: "", type: "", lastModified: 0, expectedSize: null };
const point = { x: 0, y: 1, keep: true };
/**
 * The first object is sound and only the second takes the given prompts, so a fault must be
 * reported at index 1, as in "job.objects.1.prompts.0". With to set to 0 the range from 0 is
 * empty, and the fault lies at "job".
 */
const track = (prompts: object[], to = 1) => ({
  sig,
  job: { from: 0, to, objects: [{ prompts: [{ t: 0, points: [point] }] }, { prompts }] },
});
/**
 * Its from lies after its to, and the row that uses it expects a pass, because the schema checks
 * the two separately.
 */
const improve = { sig, projectId: "p", label: "", mode: "denoise", from: 5, to: 1, ticket: "t" };
const tab = { tabId: "t", webContentsId: null, url: "", title: "", active: true };
const tabs = (list: object[]) => ({ projectId: "p", tabs: list, shown: true });
/**
 * The negative srcStart is deliberate: times in a mix plan may lie before zero.
 */
const seg = { srcStart: -1, srcEnd: 1, timelineStart: 0, timelineEnd: 1, key: "k", gain: 1 };
const plan = { totalSec: 1, segs: [seg], sources: {}, clips: [], tones: [] };

/**
 * A row is a channel, a payload and the expected verdict. An unknown key in a strict object is a
 * fault of that object, hence "" or "tabs.1", but a faulty field is reported before it, as with
 * the session id "x". Checks across fields run only once the fields themselves pass: 7 bytes for a
 * 1 by 2 picture give "", while a height of 0 gives "height". Spreading Array(32).fill(0) makes a
 * record of 32 members, so the next row, with 33, is one too many.
 */
const cases: [Invocation, unknown, string][] = [
  // Nothing, null and records.
  [IPC.projectsList, undefined, PASSES],
  [IPC.projectsList, null, PASSES],
  [IPC.projectsList, {}, PASSES],
  [IPC.projectsList, { id: "p" }, ""],
  [IPC.mediaPick, undefined, PASSES],
  [IPC.mediaPick, null, ""],
  [IPC.mediaPick, { kinds: [] }, "kinds"],
  [IPC.agentsList, null, ""],
  [IPC.themesList, null, PASSES],
  [IPC.themesList, { fresh: true, old: true }, ""],
  [IPC.projectsRead, undefined, ""],

  // Numbers, texts and bytes.
  [IPC.nativeExportOpen, { ...open, extra: 1 }, PASSES],
  [IPC.nativeExportOpen, { ...open, width: Number.POSITIVE_INFINITY, fps: 0 }, "width"],
  [IPC.nativeExportOpen, { ...open, fps: 2.5 }, "fps"],
  [IPC.nativeExportOpen, { ...open, bitrate: null }, "bitrate"],
  [IPC.nativeExportOpen, { ...open, suggestedName: grin.repeat(127) }, PASSES],
  [IPC.nativeExportOpen, { ...open, suggestedName: grin.repeat(128) }, "suggestedName"],
  [IPC.nativeExportWrite, { exportId, position: 2 ** 53, data: Buffer.from("a") }, "position"],
  [IPC.nativeExportWrite, { exportId, position: 0, data: Buffer.from("a") }, PASSES],
  [IPC.nativeExportWrite, { exportId, position: 0, data: new Uint8Array() }, "data"],
  [IPC.nativeExportWrite, { exportId, position: 0, data: new Int16Array(1) }, "data"],
  [IPC.nativeExportWrite, { exportId, position: 0, data: new ArrayBuffer(1) }, "data"],
  [IPC.hostVideoFrame, { source: exportId, time: Number.NaN, ticket: "t" }, "time"],
  [IPC.mediaKeepWrite, { id: hex(32), chunk: new Uint8Array(2 ** 24) }, PASSES],
  [IPC.mediaKeepWrite, { id: hex(32), chunk: new Uint8Array(2 ** 24 + 1) }, "chunk"],

  // Exports and stages.
  [IPC.nativeExportParts, { ...parts, parts: [{ startFrame: 0, endFrame: 1 }] }, PASSES],
  [IPC.nativeExportParts, { ...parts, parts: [{ startFrame: 1, endFrame: 1 }] }, "parts.0"],
  [IPC.nativeExportParts, { ...parts, document: [], parts: [] }, "document"],
  [IPC.codeStageResolve, { ...stage, entry: " edit/a b.HTM " }, PASSES],
  [IPC.codeStageResolve, { ...stage, entry: "edit/../../a.html" }, "entry"],
  [IPC.codeStageResolve, { ...stage, entry: "/a.html" }, "entry"],
  [IPC.codeStageResolve, { ...stage, entry: "edit\\a.html" }, "entry"],
  [IPC.codeStageResolve, { ...stage, entry: "a.html?x" }, "entry"],
  [IPC.codeStageResolve, { ...stage, entry: "a\n.html" }, "entry"],
  [IPC.codeStageResolve, { ...stage, entry: "a.js" }, "entry"],
  [IPC.codeStageWatch, { projectId: "..." }, "projectId"],
  [IPC.overlayCaptureClose, { sessionId: exportId, extra: 1 }, ""],
  [IPC.overlayCaptureClose, { sessionId: "x", extra: 1 }, "sessionId"],

  // Scans.
  [IPC.visionMatte, { rgba: new Uint8Array(8), width: 1, height: 2 }, PASSES],
  [IPC.visionMatte, { rgba: new Uint8Array(7), width: 1, height: 2 }, ""],
  [IPC.visionMatte, { rgba: new Uint8Array(7), width: 1, height: 0 }, "height"],
  [IPC.framesScan, { sig, kind: "people", times: [0, -1] }, "times.1"],
  [IPC.framesScan, { sig, kind: "geometry", times: [] }, "duration"],
  [IPC.framesScan, { sig, kind: "faces", times: [] }, "kind"],
  [IPC.measure, { sig: sig.toUpperCase(), op: "cuts" }, "sig"],
  [IPC.objectsTrack, track([{ t: 0, points: [point] }]), PASSES],
  [IPC.objectsTrack, track([{ t: 0, points: [] }]), "job.objects.1.prompts.0"],
  [IPC.objectsTrack, track([{ t: 0, points: [point] }], 0), "job"],
  [IPC.videoImprove, improve, PASSES],

  // Agents and skills.
  [IPC.agentPrompt, { sessionId: uuid, text: "" }, ""],
  [IPC.agentPrompt, { sessionId: uuid, text: "", skills: ["cut"] }, PASSES],
  [IPC.agentPrompt, { sessionId: uuid, text: "", skills: ["cut", ".."] }, "skills.1"],
  [IPC.agentClose, { sessionId: "00000000-0000-0000-0000-000000000000" }, "sessionId"],
  [IPC.agentClose, { sessionId: "ffffffff-ffff-ffff-ffff-ffffffffffff" }, "sessionId"],
  [IPC.agentApprove, { sessionId: uuid, approvalId: uuid }, "optionId"],
  [IPC.agentApprove, { sessionId: uuid, approvalId: uuid, optionId: null }, PASSES],
  [IPC.agentToolAnswer, { callId: uuid, handled: false, response: 5 }, PASSES],
  [IPC.agentToolAnswer, { callId: uuid, handled: true }, "response"],
  [IPC.agentToolAnswer, { callId: uuid, handled: true, response: { id: 1 } }, "response.jsonrpc"],
  [IPC.agentToolAnswer, { callId: "x", handled: true, response: null }, "callId"],
  [IPC.agentToolAnswer, { callId: uuid, handled: "no" }, "handled"],
  [IPC.skillsAdopt, { id: "creative-style" }, PASSES],
  [IPC.skillsAdopt, { id: "creative-style-noir" }, "id"],
  [IPC.skillsAdopt, { id: "a-b-c-d-e-f-g-h-i-j" }, "id"],
  [IPC.skillsInspectExternal, { source: " " }, ""],
  [IPC.skillsInspectExternal, { source: " ", localArchivePath: "/a.zip" }, PASSES],

  // Projects and media.
  [IPC.projectsRead, { id: "p".repeat(101), part: "none" }, "id"],
  [IPC.peopleList, { projectId: "p".repeat(101), sources: [] }, PASSES],
  [IPC.projectsReadLut, { id: "p", file: "luts/../a.cube" }, "file"],
  [IPC.projectDocumentsWrite, { id: "p", path: "a", text: "" }, "base"],
  [IPC.projectDocumentsWrite, { id: "p", path: "a", text: "", base: null }, PASSES],
  [IPC.mediaKeepOpen, { ...keep, source: "https://a" }, PASSES],
  [IPC.mediaKeepOpen, { ...keep, source: "ftp://a" }, "source"],
  [IPC.cacheSet, { key: "k" }, "value"],
  [IPC.cacheSet, { key: "k", value: undefined }, PASSES],
  [IPC.nativeExportMix, { exportId, plan }, PASSES],
  [
    IPC.nativeExportMix,
    { exportId, plan: { ...plan, segs: [seg, { ...seg, audioFx: { lowCutHz: 100 } }] } },
    "plan.segs.1.audioFx.lowCutHz",
  ],
  [
    IPC.nativeExportMix,
    { exportId, plan: { ...plan, sources: own('{"a": "gen:1", "__proto__": ""}') } },
    "plan.sources.__proto__",
  ],
  [
    IPC.nativeExportMix,
    { exportId, plan: { ...plan, clips: [{ clip: {}, source: "gen:1" }] } },
    "plan.clips.0.clip.id",
  ],

  // Browser, connectors and telemetry.
  [IPC.browserTabs, tabs(Array(50).fill(tab)), PASSES],
  [IPC.browserTabs, tabs(Array(51).fill(tab)), "tabs"],
  [IPC.browserTabs, tabs([tab, { ...tab, extra: 1 }]), "tabs.1"],
  [IPC.browserNavigated, { requestId: "r", result: { tabId: "t", webContentsId: 1 } }, PASSES],
  [
    IPC.browserNavigated,
    { requestId: "r", result: { tabId: "t", webContentsId: 0 } },
    "result.webContentsId",
  ],
  [IPC.browserNavigated, { requestId: "r", result: { error: "failed" } }, PASSES],
  [IPC.browserNavigated, { requestId: "r", result: { error: "lost" } }, "result.error"],
  [IPC.browserNavigated, { requestId: "r", result: { error: "failed", tabId: "t" } }, "result"],
  [IPC.connectorsConnect, { platform: "a", transport: "chrome-cdp" }, "platform"],
  [IPC.telemetryTrack, { event: "page_viewed" }, "event"],
  [IPC.telemetryTrack, { event: "feature_used", properties: { ...Array(32).fill(0) } }, PASSES],
  [
    IPC.telemetryTrack,
    { event: "feature_used", properties: { ...Array(33).fill(0) } },
    "properties",
  ],
];

// One test per row lets the others run on when one fails. The index in its name is the row's
// position from 0, so adding a row renumbers those after it.
for (const [index, [channel, payload, expected]] of cases.entries()) {
  test(`payload ${index} on ${channel}: ${expected || "refused as a whole"}`, () => {
    assert.equal(verdict(channel, payload), expected);
  });
}

// Handlers work with the parsed value, not with the one sent, so the schemas must drop extras and
// fill gaps: the extra field vanishes, null becomes {}, and a removal without inUse gets an empty
// list.
test("a handler gets what its schema declares", () => {
  // parse throws on a refused payload, so a sample that no longer passes fails the test at this
  // call.
  const get = (channel: Invocation, payload: unknown) => PAYLOADS[channel].parse(payload);
  assert.deepEqual(get(IPC.nativeExportOpen, { ...open, extra: 1 }), open);
  assert.deepEqual(get(IPC.nativeExportWorkers, null), {});
  const removal = { id: "p", paths: ["a.b"] };
  assert.deepEqual(get(IPC.projectsRemoveFiles, removal), { ...removal, inUse: [] });
});

// Covers the schemas whose records pass through whole. A rebuilt copy could lose a member named
// "__proto__", so each sample carries one in the places where any member is allowed.
test("open records keep every member they are given", () => {
  // A piece of JSON text rather than an object, so that it can be set into larger texts and parsed
  // there into own members.
  const odd = '"__proto__": {"polluted": true}, "constructor": 1';
  const range = own(`{"start": 0, "end": 1, ${odd}}`);
  const sources = own('{"__proto__": "gen:1"}');
  // One clip puts two open records to the test, the clip itself and a range in its masks, at
  // different depths of the same plan.
  const clips = [{ clip: own(`{"id": "c", ${odd}}`), source: "gen:1", masks: [range] }];
  const kept: [Invocation, object][] = [
    [IPC.nativeExportMix, { exportId, plan: { ...plan, sources, clips } }],
    [IPC.cacheSet, { key: "k", value: own(`{${odd}}`) }],
    [IPC.telemetryTrack, { event: "feature_used", properties: own(`{${odd}}`) }],
    [
      IPC.agentToolAnswer,
      { callId: uuid, handled: true, response: own(`{"jsonrpc": "2.0", "id": null, ${odd}}`) },
    ],
  ];
  for (const [channel, payload] of kept) {
    // Comparing the JSON texts covers own members at every depth and their order. Had a copy
    // turned "__proto__" into a prototype, the member would be missing from the first text.
    assert.equal(JSON.stringify(PAYLOADS[channel].parse(payload)), JSON.stringify(payload));
  }
});
