import assert from "node:assert/strict";
import { mkdtempDisposable } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { downloadFile } from "./download-file.ts";

const answers: [what: string, answer: () => Response, fault: RegExp][] = [
  ["refuses", () => new Response("no", { status: 403 }), /answered 403$/],
  ["has more to say", () => new Response("x".repeat(11)), /too large$/],
  [
    "falls silent",
    () => new Response(new ReadableStream({ start: (at) => at.enqueue(Buffer.from("x")) })),
    /nothing came any more/,
  ],
];
for (const [what, answer, fault] of answers) {
  test(`a download ends when the server ${what}`, async () => {
    await using temp = await mkdtempDisposable(join(tmpdir(), "packs-"));
    const fetch = async (_url: string, { signal }: RequestInit) => {
      const response = answer();
      const { body } = response;
      // A Response built by hand knows nothing of the signal, so the body passes through a pipe
      // that the signal can break; else the silent case would hang.
      const ended = body?.pipeThrough(new TransformStream(), signal ? { signal } : {});
      return new Response(ended ?? null, response);
    };
    // The eleven-byte body carries no content-length, so it fails while its bytes are counted: 11
    // > 10.
    const limits = { maxBytes: 10, tooLarge: "too large", silenceMs: 50 };
    const download = downloadFile(fetch, "https://a.example", join(temp.path, "part"), limits);
    await assert.rejects(download, fault);
  });
}
