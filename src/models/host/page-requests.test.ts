/*
 * Checks which messages from a page are let through: an admitted one comes back with its own
 * fields, any other listed here as null.
 */
import assert from "node:assert/strict";
import test from "node:test";
import { admitPageRequest } from "./page-requests.ts";

const key = "0123456789abcdef".repeat(2);
const rgba = new Uint8Array(2 * 3 * 4);
const picture = { kind: "person", id: 1, rgba, width: 2, height: 3 };
const speech = {
  kind: "denoise",
  id: 1,
  erb: new Float32Array(320),
  spec: new Float32Array(1920),
  frames: 10,
};

/**
 * Some cases are wrong in one respect only. A width of 1.5 and a height of 4 still need 1.5 * 4 *
 * 4 = 24 bytes, as the picture has, so the fraction alone must be refused. Speech has 32 and 192
 * values a frame, which fit 10 frames but not 11. Word numbers end at 49407.
 */
const requests: [what: string, request: object, isAdmitted: boolean][] = [
  ["a picture", picture, true],
  ["a picture one byte short", { ...picture, rgba: rgba.subarray(1) }, false],
  ["a picture half a point wide", { ...picture, width: 1.5, height: 4 }, false],
  ["a picture for a portrait without a word on the face", { ...picture, kind: "portrait" }, false],
  ["a request without a number", { ...picture, id: "1" }, false],
  ["77 words", { kind: "clipText", id: 1, tokens: new Int32Array(77) }, true],
  ["78 words", { kind: "clipText", id: 1, tokens: new Int32Array(78) }, false],
  ["a word that there isn't", { kind: "clipText", id: 1, tokens: Int32Array.of(49408) }, false],
  ["a video's portrait", { kind: "portraitAt", id: 1, key: "tavren2:0a:1", t: 0 }, true],
  ["a key that leads elsewhere", { kind: "portraitAt", id: 1, key: "../a", t: 0 }, false],
  ["an object", { kind: "objectMatte", id: 1, key, t: 0.5 }, true],
  ["an object's key in capitals", { kind: "objectState", id: 1, key: key.toUpperCase() }, false],
  ["speech", speech, true],
  ["speech of another length", { ...speech, frames: 11 }, false],
  ["a job", { kind: "scanSound", id: 1, path: "/etc/passwd", want: [] }, false],
];
for (const [what, request, isAdmitted] of requests) {
  test(`a page may ${isAdmitted ? "" : "not "}send ${what}`, () => {
    // A path is added to each request, and the result is compared with the request as listed. An
    // admitted one must therefore have lost the path.
    const admitted = admitPageRequest({ ...request, path: "/etc/passwd" });
    assert.deepEqual(admitted, isAdmitted ? request : null);
  });
}
