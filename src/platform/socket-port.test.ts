/*
 * Checks the size limit of sent values: 301 MiB throws before any `send`, and a small value
 * without arrays then makes exactly one message.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { sendValue } from "./socket-port.ts";

test("a value that is too large is refused before any of it is sent", () => {
  const sent: unknown[] = [];
  const socket = { send: (data: unknown) => sent.push(data) };
  const large = new Uint8Array(301 * 1024 * 1024);
  assert.throws(() => sendValue(socket, { large }), /300 MiB at most/);
  sendValue(socket, { small: 1 });
  assert.equal(sent.length, 1);
});
