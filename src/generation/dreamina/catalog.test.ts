/*
 * Checks how loosely typed rows become models, an account and an order of preference. A table
 * feeds one test per model row, and two further tests cover sound models with account facts, and
 * the sorting. Expected models are spread from one bare model, so each case shows just what
 * differs from it.
 */
import assert from "node:assert/strict";
import test from "node:test";
import {
  dreaminaAccount,
  dreaminaAudioModel,
  dreaminaModel,
  orderDreaminaModels,
} from "./catalog.ts";

const flag = (name: string, more: object) => ({ flag: `--${name}`, ...more });
const row = (...modes: object[]) => ({ model: "m", modes });
const plain = { id: "m", name: "m", modes: [], ratios: [], resolutions: [] };
const vipResolutions = ["4k"];
/**
 * The capital letter and the repeated "2k" check that flag names ignore case and that sizes are
 * listed once.
 */
const sizes = flag("Resolution", { values: ["2k", "4k", "2k"] });

/**
 * An undefined isMember means that the membership isn't known. In the last case 2000 and 800 give
 * the smaller text limit, 5 to 10 and 4 to 8 widen to 4 to 10, and one mode for members among two
 * doesn't close the model.
 */
const models: [what: string, row: object, isMember: boolean | undefined, expected: object][] = [
  ["that says nothing", { model: "m" }, false, plain],
  [
    "with sizes for members, to others",
    row({ vipResolutions, flags: [sizes] }),
    false,
    { ...plain, resolutions: ["2k"] },
  ],
  [
    "with sizes for members, to nobody known",
    row({ vipResolutions, flags: [sizes] }),
    undefined,
    { ...plain, resolutions: ["2k", "4k"] },
  ],
  [
    "with sizes for members alone",
    row({ vipResolutions: ["2k", "4k"], flags: [sizes] }),
    false,
    { ...plain, vip: true, resolutions: ["2k", "4k"] },
  ],
  [
    "whose modes differ",
    row(
      {
        name: "t2v",
        vipRequired: true,
        flags: [flag("prompt", { maxLength: "2000" }), flag("duration", { values: [5, "10"] })],
      },
      {
        name: "t2v",
        flags: [
          flag("prompt", { maxLength: 800 }),
          flag("duration", { min: 4, max: 8, step: 0 }),
          flag("count", { min: 1, max: 4, step: 1 }),
        ],
      },
    ),
    false,
    {
      ...plain,
      modes: ["t2v", "t2v"],
      textMax: 800,
      durations: { min: 4, max: 10 },
      counts: { min: 1, max: 4 },
    },
  ],
];
for (const [what, given, isMember, expected] of models) {
  test(`a model ${what}`, () => {
    assert.deepEqual(dreaminaModel(given as Record<string, unknown>, isMember), expected);
  });
}

test("sound models speak before they make music, and the account's facts may have any type", () => {
  const speaks = dreaminaAudioModel(
    row({ name: "music" }, { name: "tts", flags: [flag("voice-id", {})] }),
  );
  assert.deepEqual(speaks, { ...plain, modes: ["tts"], audio: "speech", voices: true });
  // Singing is neither plain speech nor text reading, and there is no music mode to fall back on.
  assert.equal(dreaminaAudioModel(row({ name: "tts", scenario: "singing" })), null);
  const facts = {
    userId: 0,
    isVip: "yes",
    credits: { available: 5 },
    availableCredits: 7,
    displayName: "",
  };
  // "yes" is no boolean and is dropped, the numeric 5 is passed over for availableCredits, and the
  // id 0 survives as "0".
  assert.deepEqual(dreaminaAccount(facts), { account: { credits: "7" }, userId: "0" });
});

test("the models that the account may use come first, then the best", () => {
  const listed = [
    { ...plain, id: "a" },
    { ...plain, id: "b", name: "Seedance", vip: true as const },
    { ...plain, id: "happywan" },
  ];
  const order = (isMember: boolean | undefined) =>
    orderDreaminaModels(listed, isMember).map(({ id }) => id);
  // For a known non-member "b" goes last in spite of its family. With membership unknown nothing
  // is closed, and the family decides.
  assert.deepEqual(
    [order(false), order(undefined)],
    [
      ["happywan", "a", "b"],
      ["b", "happywan", "a"],
    ],
  );
});
