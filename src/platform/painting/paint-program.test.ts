import "../../../tests/own-home.ts";
import assert from "node:assert/strict";
import { mkdirSync, rmSync, writeFileSync } from "node:fs";
import { test } from "node:test";
import { folder } from "../identity.ts";
import { startPaintProgram } from "./paint-program.ts";

test("pages are drawn again once the disk takes their folders", async () => {
  const data = folder("userData");
  rmSync(data, { recursive: true, force: true });
  writeFileSync(data, "");
  await assert.rejects(startPaintProgram([]));
  rmSync(data);
  mkdirSync(data, { recursive: true });
  const program = await startPaintProgram([]);
  await program.close();
});
