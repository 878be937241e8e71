/*
 * Holds the studio's tool schemas against the tool table and against sample calls. Each schema is
 * compiled once while the module loads, and the tests share those validators. Some tests look at
 * the published form that agents receive, while the sample calls run against the fuller schemas
 * behind it. A schema that Ajv cannot compile stops the file before a single test is registered.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { Ajv } from "ajv";
import { describedTool } from "./described-tool.ts";
import { CHARGE_MARKER } from "./tool-schemas/builders.ts";
import { publishedToolSchema, V3_TOOL_SCHEMAS } from "./tool-schemas.ts";
import { V3_TOOL_IDS, V3_TOOLS } from "./tool-table.ts";

/**
 * Strict mode makes Ajv throw on a keyword it does not know, so legacyEnum has to be added before
 * anything is compiled. It is declared without a check of its own: it must hold an array, but
 * refuses no arguments.
 */
const ajv = new Ajv({ strict: true });
ajv.addKeyword({ keyword: "legacyEnum", schemaType: "array" });
const checks = new Map(
  Object.entries(V3_TOOL_SCHEMAS).map(([id, { inputSchema }]) => [id, ajv.compile(inputSchema)]),
);

test("every studio tool is described, and says when it charges", () => {
  // Compared as sets, so order does not matter, but a schema without a row in the table fails just
  // as a row without a schema does.
  assert.deepEqual(new Set(checks.keys()), V3_TOOL_IDS);
  // A row that says nothing of charges counts as free, and then the marker must be absent from its
  // description.
  for (const { id, charges = false } of V3_TOOLS) {
    const { description = "" } = publishedToolSchema(id) ?? {};
    assert.equal(description.includes(CHARGE_MARKER), charges, id);
    // A missing value or an object put into a template string reads as "undefined" or "[object
    // Object]"; two full stops in a row are caught as well.
    assert.doesNotMatch(description, /undefined|\[object|\.\./, id);
  }
});

test("a tool is published once, and only as a tool", () => {
  const tool = publishedToolSchema("set_clip_properties");
  // Strict equality of objects means the very same record, so this fails if the second call builds
  // a new one instead of finding the first in the map.
  assert.equal(publishedToolSchema("set_clip_properties"), tool);
  assert.deepEqual(Object.keys(tool ?? {}), ["description", "inputSchema"]);
  // Plain objects inherit this name, so a bare lookup would find a function; the own-property
  // check turns it away.
  assert.equal(publishedToolSchema("constructor"), undefined);
  // Published schemas leave these out, which is why the validators above are compiled from the
  // unpublished ones.
  assert.doesNotMatch(JSON.stringify(tool), /legacyEnum|additionalProperties|"required":\[\]/);
});

test("a tool that runs on this computer is told of in the same words", () => {
  // The name is taken off first because the published record has none; what is left must match it
  // field for field.
  const { name, ...described } = describedTool({ name: "list_skills" });
  assert.deepEqual(described, publishedToolSchema(name));
});

/**
 * Wraps fields in a batch of one clip, the shape that the clip tools with an items list take.
 */
const clip = (fields: object) => ({ items: [{ clipId: "c1", ...fields }] });
const point = { x: 0.5, y: 0.5 };
const box = { ...point, w: 0.2, h: 0.2 };
/**
 * Repeats one value, not copies of it, to stand right on a limit and just past it: 12 frames are
 * taken, 13 refused.
 */
const many = <T>(count: number, one: T) => Array.from({ length: count }, () => one);

/** What each tool takes, and what it refuses. */
const calls: Record<string, [taken: object[], refused: object[]]> = {
  // state
  get_state: [
    [{}, { window: { fromFrame: 0 } }],
    [{ window: { fromFrame: -1 } }, { all: true }],
  ],
  inspect_timeline: [
    [{ frames: many(12, 1) }, { measure: true }, { measure: { regions: many(8, box) } }],
    [
      { frames: [] },
      { frames: many(13, 1) },
      { outline: many(5, "c1") },
      { measure: { scopes: many(5, "parade") } },
      { measure: { regions: many(9, box) } },
    ],
  ],
  get_beat_grid: [
    [{ bpm: 30 }, { bpm: 300, subdivision: 4 }],
    [{ bpm: 29 }, { subdivision: 3 }],
  ],
  manage_project: [[{ action: "switch", position: 1 }], [{ action: "switch", position: 0 }, {}]],
  // assets
  register_media: [
    [{}, { stock: { query: "sea", kind: "image", page: 1, limit: 5, assetId: "a" } }],
    [
      { stock: { query: "sea", kind: "image", page: 1, limit: 5 } },
      { stock: { query: "sea", kind: "audio", page: 1, limit: 5, assetId: "a" } },
    ],
  ],
  // clips
  add_clips: [
    [{}, { targetDurationFrames: 0 }, { clips: [{ volumeDb: -60, speed: 0.25 }] }],
    [{ targetDurationFrames: -1 }, { clips: [{ words: [] }] }],
  ],
  insert_clips: [[{ clips: [{ assetId: "a" }] }], [{}, { clips: [] }]],
  plan_montage: [
    [{ action: "apply", picks: [{ beats: [0, 2], assetId: "a", source: [1, 4] }] }],
    [
      { action: "apply", picks: [{ beats: [0], assetId: "a", source: [1, 4] }] },
      { action: "outline", targetSec: 0.5 },
    ],
  ],
  set_clip_properties: [
    [clip({}), clip({ speed: 4, volumeDb: 20 }), clip({ props: [{ key: "size", value: 2 }] })],
    [
      { items: [{}] },
      clip({ volume: 1 }),
      clip({ startFrame: 1 }),
      clip({ speed: 0.2 }),
      clip({ props: [] }),
      clip({ texts: many(25, { key: "title", value: "" }) }),
    ],
  ],
  select_objects: [
    [{ clipId: "c1" }, { clipId: "c1", objects: [{ points: many(16, point) }] }],
    [
      { clipId: "c1", objects: [{ points: many(17, point) }] },
      { clipId: "c1", objects: [{ box: { ...box, x: 1.1 } }] },
    ],
  ],
  set_clip_color: [[clip({ lift: [0, 0, 0.1], gamma: 1 })], [clip({ lift: [0, 0] })]],
  set_clip_effects: [
    [clip({ effects: [] }), clip({ effects: [{ id: "blur", regions: many(4, box) }] })],
    [
      clip({}),
      clip({ effects: [{ strength: 1 }] }),
      clip({ effects: [{ id: "blur", regions: [] }] }),
      clip({ effects: [{ id: "blur", regions: many(5, box) }] }),
      clip({ effects: [{ id: "blur", regions: [{ ...box, w: 0.001 }] }] }),
    ],
  ],
  set_clip_framing: [
    [clip({ crop: null, radius: null }), clip({ zoom: { preset: "punch", scale: 1.02 } })],
    [clip({ zoom: { preset: "punch", scale: 1.01 } }), clip({ zoom: { scale: 2 } })],
  ],
  set_keyframes: [
    [{ clipId: "c1", property: "opacity", keyframes: [{ frame: 1.5, value: 0 }] }],
    [{ clipId: "c1", property: "scale" }],
  ],
  set_canvas: [[{ preset: "portrait", width: 240 }], [{ preset: "16:9" }, { width: 239 }]],
  // speech
  mask_words: [[{ wordIds: ["w1"], audio: "mute" }], [{}, { wordIds: [] }]],
  // components
  set_look: [
    [{ look: {} }],
    [
      {},
      { look: { pieces: many(13, { id: "card", source: "f" }) } },
      { look: { pieces: [{ id: "card" }] } },
    ],
  ],
  place_graphics: [
    [{ items: [{ box: point, data: '{"size":2}' }] }, { items: [{ fonts: ["web:anton"] }] }],
    [{ items: [{ on: { index: 1 } }] }, { items: [{ fonts: many(9, "sans") }] }],
  ],
  mount_code_stage: [[{ startFrame: 0 }], [{ durationFrames: 0 }]],
  apply_component: [[{}], [{ durationFrames: 0 }]],
  set_texts: [
    [{ items: [{ look: "beast" }] }, { items: [{ look: { text: { weight: 950 } } }] }],
    [{ items: [{ look: "podcast" }] }, { items: [{ look: { speakers: null } }] }],
  ],
  set_captions: [
    [
      { look: "podcast", preset: "art-beast", textWeight: 1000 },
      { look: { speakers: null, text: { fill: { type: "none" } } } },
      { speakers: { slots: many(8, {}) }, stack: null },
    ],
    [
      { preset: "em-yellow" },
      { wPct: 5 },
      { speakerNames: many(17, { speaker: "0", name: "Ana" }) },
      { template: "kinetic" },
      { textGradient: [{ at: 0, color: "#fff" }] },
      { look: { text: { fill: { type: "gradient", stops: many(2, { at: 0 }) } } } },
      { look: { text: { size: 11 } } },
      { speakers: { badge: "pill" } },
    ],
  ],
  read_brand: [[{}], [{ id: "b1" }]],
  // generation
  wait_jobs: [
    [{ ids: many(20, "j1"), waitSec: 0 }],
    [{ ids: many(21, "j1") }, { ids: [] }, { ids: ["j1"], waitSec: 51 }],
  ],
  generate_speech: [
    [{ voiceId: "v1", language: "yue", lines: many(100, { text: "Hello." }) }],
    [
      { lines: [{ text: "Hello.", voiceId: "v1" }] },
      { voiceId: "v1", lines: many(101, { text: "Hello." }) },
      { voiceId: "v1", language: "xx" },
    ],
  ],
  generate_image: [
    [{ prompt: "a boat", animation: { frames: 12 }, place: { startFrame: 0 } }],
    [
      { prompt: "a boat", animation: { frames: 65 } },
      { prompt: "a boat", place: {} },
    ],
  ],
  generate_video: [
    [{ prompt: "a boat", durationSec: 45, firstFrame: { frame: 3 } }],
    [
      { prompt: "a boat", durationSec: 1 },
      { prompt: "a boat", referenceImages: many(10, "a") },
      { prompt: "a boat", video: { range: [0, 1, 2] } },
    ],
  ],
  generate_audio: [[{ prompt: "calm", durationSec: 10 }], [{ prompt: "calm", kind: "sfx" }]],
  // session
  set_confirm_list: [[{ items: [] }], [{}]],
  save_user_skill: [
    [{ title: "t".repeat(80), description: "d", body: "b" }],
    [
      { title: "t".repeat(81), description: "d", body: "b" },
      { title: "t", description: "d" },
    ],
  ],
  undo: [[{}], [{ steps: 2 }]],
  ask_user: [[{}], [{ options: many(7, "yes") }]],
  finish_edit: [
    [{ cover: { status: "skipped", reason: "none wanted" } }],
    [{ cover: { status: "skipped" } }],
  ],
};
// Only tools with a row here are tried with arguments; the others are merely compiled.
for (const [id, [taken, refused]] of Object.entries(calls)) {
  test(`what ${id} takes`, () => {
    const check = checks.get(id);
    for (const args of taken) {
      // A name without a validator gives undefined and fails here. The errors are read straight
      // after the call, since Ajv replaces them on the next one.
      assert.ok(check?.(args), `${JSON.stringify(args)}: ${JSON.stringify(check?.errors)}`);
    }
    // This also holds when there is no validator, so each row needs at least one call that is
    // taken. A refusal does not tell its reason either: give a refused call a single fault, or a
    // limit that has gone may stay hidden behind the other one.
    for (const args of refused) assert.ok(!check?.(args), `it takes ${JSON.stringify(args)}`);
  });
}
