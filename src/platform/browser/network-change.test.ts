/*
 * Runs a script inside user and network namespaces of its own through `unshare` and judges it by
 * the lines it prints.
 */
import assert from "node:assert/strict";
import { spawnSync } from "node:child_process";
import { join } from "node:path";
import { test } from "node:test";
import { run } from "../run.ts";

const APART = ["--net", "--map-root-user"];
/**
 * A trial run decides: `skip` is false where it exits with 0, and otherwise the reason.
 */
const skip = spawnSync("unshare", [...APART, "ip", "link"]).status !== 0 && "needs a network apart";

test("pages come whole while the computer's network changes", { skip }, async () => {
  const script = join(import.meta.dirname, "fixtures", "changing-network.ts");
  const args = [...APART, process.execPath, script];
  const printed = await run("unshare", args, AbortSignal.timeout(120_000));
  assert.match(printed.toString(), /^whole$/m);
  assert.doesNotMatch(printed.toString(), /^failed/m);
});
