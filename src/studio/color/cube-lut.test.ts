/*
 * Exercises the cube parser with a loosely formatted file, with a table of faulty ones, and with
 * tables for single channels. The messages are compared literally, so they pin both the reason and
 * the line number.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { LutParseError, parseCube, stripComment } from "./cube-lut.ts";

/**
 * The eight points of a lattice of size 2 in file order, with red changing fastest. As output
 * equals input, it is an identity table.
 */
const corners = ["0 0 0", "1 0 0", "0 1 0", "1 1 0", "0 0 1", "1 0 1", "0 1 1", "1 1 1"];
const cube = (...lines: string[]) => ["LUT_3D_SIZE 2", ...lines, ...corners].join("\n");

test("a file as other programs write it", () => {
  const lut = parseCube(
    [
      "\uFEFF# Made elsewhere",
      'TITLE "Look #2" # the second one',
      "",
      "lut_3d_size\t2",
      "DOMAIN_MIN -1 0 0",
      "DOMAIN_MAX 1.0 1.0 1.0",
      "-.5\t+1e-3   0",
      ...corners.slice(1),
      "",
    ].join("\r\n"),
  );
  assert.equal(lut.title, "Look #2");
  assert.deepEqual([lut.size, lut.domainMin, lut.domainMax], [2, [-1, 0, 0], [1, 1, 1]]);
  assert.deepEqual(lut.data.slice(0, 6), Float32Array.of(-0.5, 1e-3, 0, 1, 0, 0));
});

const faults: [string, string][] = [
  ["LUT_3D_SIZE 1", "cube_size@1"],
  ["\nLUT_3D_SIZE 66", "cube_size@2"],
  ["LUT_3D_SIZE 17.5", "cube_size@1"],
  ["LUT_3D_SIZE", "cube_size@1"],
  [cube("0.5 0.5"), "cube_value@2"],
  [cube("0 0 0 0"), "cube_value@2"],
  [cube("0 0 red"), "cube_value@2"],
  [cube("e5 0 0"), "cube_keyword@2"],
  [cube("LUT_IN_VIDEO_RANGE"), "cube_keyword@2"],
  [cube("DOMAIN_MIN 0 0"), "cube_domain@2"],
  [cube("LUT_3D_INPUT_RANGE 0 1 2"), "cube_domain@2"],
  [cube("DOMAIN_MIN 0 0 0", "DOMAIN_MAX 1 0 1"), "cube_domain"],
  [cube("0 0 0"), "cube_count"],
  [corners.join("\n"), "cube_size"],
  ["# nothing\n\n", "cube_empty"],
];
for (const [text, message] of faults) {
  test(`${JSON.stringify(text.slice(0, 40))} is refused as ${message}`, () => {
    assert.throws(
      () => parseCube(text),
      (error) => {
        assert.ok(error instanceof LutParseError);
        assert.equal(error.message, message);
        return true;
      },
    );
  });
}

test("a curve for each channel becomes a lattice", () => {
  const lut = parseCube('TITLE ""\nLUT_1D_INPUT_RANGE 0 2\nLUT_1D_SIZE 2\n0 0 0\n1 1 0.5');
  // Multiplies out the position of a point in a lattice of 33, three numbers to a point.
  const at = (red: number, green: number, blue: number) =>
    [...lut.data.slice(((blue * 33 + green) * 33 + red) * 3)].slice(0, 3);
  assert.deepEqual([lut.size, lut.domainMax, lut.title], [33, [2, 2, 2], undefined]);
  // Red 16 of 32 is input 1 in the range 0 to 2, halfway up its curve: 0.5. Green 8 is input 0.5,
  // giving 0.25, and blue 32 reaches the end of its curve, 0.5.
  assert.deepEqual(at(16, 8, 32), [0.5, 0.25, 0.5]);
});

test("with both sizes it is a lattice as it stands", () => {
  assert.equal(parseCube(cube("LUT_1D_SIZE 4")).size, 2);
});

test("a comment ends a line, but not within quotes", () => {
  assert.equal(stripComment(' "a # b" c # d "e" '), '"a # b" c');
});
