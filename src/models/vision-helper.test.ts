import assert from "node:assert/strict";
import { mkdtempDisposable, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { installVisionProgram } from "../../tests/vision-program.ts";
import { VisionHelper } from "./vision-helper.ts";

test("answers find who asked, in whatever order and pieces they come", async (t) => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-vision-"));
  const vision = new VisionHelper(installVisionProgram(temp.path));
  t.after(() => vision.close());
  const frame = (side: number) => Buffer.alloc(side * side * 4, Buffer.from([side, 7, 3, 4]));
  const [large, small, green] = await Promise.all([
    vision.matte(frame(200), 200, 200, "video"),
    vision.matte(frame(2), 2, 2, "video"),
    vision.matte(frame(2), 2, 2, "photo"),
  ]);
  assert.deepEqual(large, Buffer.alloc(200 * 200, 200));
  assert.deepEqual([...(small ?? [])], [2, 2, 2, 2]);
  assert.deepEqual([...(green ?? [])], [7, 7, 7, 7]);
  const wrongSize = { message: "vision: matte has the wrong size" };
  await assert.rejects(vision.matte(frame(2), 3, 3, "subject"), wrongSize);

  const waiting = vision.matte(frame(2), 2, 2);
  vision.close();
  await assert.rejects(waiting, { message: "vision: helper closed" });
  assert.deepEqual((await vision.matte(frame(2), 2, 2, "subject"))?.[0], 3); // it starts again
});

const programs: [what: string, program: string, message: string | RegExp][] = [
  // It may have gone before it is asked.
  ["ends", "exit 3", /^vision: helper (exited \(3\)|write failed: write EPIPE)$/],
  [
    "writes something else",
    "printf '\\002\\000\\000\\000{]\\000\\000\\000\\000'; cat",
    "vision: helper closed",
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
    await assert.rejects(new VisionHelper(program).matte(Buffer.alloc(4), 1, 1), { message });
  });
}
