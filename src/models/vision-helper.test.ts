import assert from "node:assert/strict";
import { mkdtempDisposable, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { programsFor, until } from "../../tests/processes.ts";
import { installVisionProgram } from "../../tests/vision-program.ts";
import { VisionHelper } from "./vision-helper.ts";

test("answers find who asked, in whatever order and pieces they come", async (t) => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-vision-"));
  const vision = new VisionHelper(installVisionProgram(temp.path));
  t.after(() => vision.close());
  // Each point holds the bytes side, 7, 3, 4, so the expected mattes tell both the frame and the
  // mode apart: 200 or 2 for video, 7 for photo, 3 for subject.
  const frame = (side: number) => Buffer.alloc(side * side * 4, Buffer.from([side, 7, 3, 4]));
  const [large, small, green] = await Promise.all([
    vision.matte(frame(200), 200, 200, "video"),
    vision.matte(frame(2), 2, 2, "video"),
    vision.matte(frame(2), 2, 2, "photo"),
  ]);
  assert.deepEqual(large, Buffer.alloc(200 * 200, 200));
  assert.deepEqual([...(small ?? [])], [2, 2, 2, 2]);
  assert.deepEqual([...(green ?? [])], [7, 7, 7, 7]);
  // It leaves who sends another frame than said.
  await assert.rejects(vision.matte(frame(2), 3, 3), { message: "vision: helper exited (1)" });

  // The call runs up to its wait without a pause, so the request is already pending when close()
  // comes.
  const waiting = vision.matte(frame(2), 2, 2);
  vision.close();
  await assert.rejects(waiting, { message: "vision: helper closed" });
  assert.deepEqual((await vision.matte(frame(2), 2, 2, "subject"))?.[0], 3); // it starts again
});

test("a program that nobody asks for two minutes is ended", async (t) => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-vision-"));
  const program = join(temp.path, "program");
  // Sizes are four bytes, lowest first: octal 010 is 8, the length of {"id":1}, and 001 is the
  // single byte "a". The id fits because a new helper counts from 1.
  const answer = `printf '\\010\\000\\000\\000{"id":1}\\001\\000\\000\\000a'`;
  await writeFile(program, `#!/bin/sh\n${answer}; cat\n`, { mode: 0o755 });
  // The clock must be replaced before the request, as the idle timer is set when its answer
  // arrives.
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const vision = new VisionHelper(program);
  assert.equal(String(await vision.matte(Buffer.alloc(4), 1, 1)), "a");
  t.mock.timers.tick(2 * 60_000 - 1);
  assert.equal(programsFor(temp.path).length, 1);
  t.mock.timers.tick(1);
  t.mock.timers.reset();
  await until(() => programsFor(temp.path).length === 0);
});

/**
 * Plain text fails by its size: "read", the first four bytes of "ready", makes 1,684,104,562, far
 * above the limit of 268,435,456.
 */
const programs: [what: string, program: string, message: string | RegExp][] = [
  // It may have gone before it is asked.
  ["ends", "exit 3", /^vision: helper (exited \(3\)|write failed: write EPIPE)$/],
  [
    "writes something else",
    "printf '\\002\\000\\000\\000{]\\000\\000\\000\\000'; cat",
    "vision: helper closed",
  ],
  ["talks", "echo 'ready to cut out'; cat", "vision: helper closed"],
  [
    "gives another size",
    "printf '\\010\\000\\000\\000{\"id\":1}\\002\\000\\000\\000ab'; cat",
    "vision: matte has the wrong size",
  ],
  [
    "answers nobody",
    "printf '\\010\\000\\000\\000{\"id\":7}\\000\\000\\000\\000'; cat",
    "vision: helper closed",
  ],
];
for (const [what, script, message] of programs) {
  test(`a program that ${what} fails who waits for it`, async () => {
    await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-vision-"));
    const program = join(temp.path, "program");
    await writeFile(program, `#!/bin/sh\n${script}\n`, { mode: 0o755 });
    const vision = new VisionHelper(program);
    await assert.rejects(vision.matte(Buffer.alloc(4), 1, 1), { message });
    // After a matte of the wrong size the program is still running, and only this ends it.
    vision.close();
  });
}
