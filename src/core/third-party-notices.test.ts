/*
 * Builds the notices from a small manifest and a temporary tools folder, and checks both the
 * cleaned entries and the list of licence texts. The sample licences cover a choice of two, a
 * repeated one, a text that isn't there and a name that isn't known.
 */
import assert from "node:assert/strict";
import { mkdir, mkdtempDisposable, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { thirdPartyNotices } from "./third-party-notices.ts";

const entry = (name: string, licence: string) => {
  const source = `https://${name}.example`;
  return { name, licence, licenceUrl: `${source}/licence`, source, authors: "", notice: "" };
};

test("every licence that something names is shown once, as far as its text is there", async () => {
  await using tools = await mkdtempDisposable(join(tmpdir(), "tavren-tools-"));
  // Only the GPL file is laid here. The LGPL text is looked for in a "media" folder that doesn't
  // exist, so that licence is missing from the expected list.
  await mkdir(join(tools.path, "licenses"));
  await writeFile(join(tools.path, "licenses", "ffmpeg-COPYING.GPLv3"), "GPL text");
  const model = { ...entry("seer", "MIT OR Apache-2.0"), revision: "r1" };
  // The licence of "own" looks like a path. It is on neither list of known texts, so no file is
  // read for it.
  const manifest = {
    models: [
      { ...model, files: {}, prefetch: 1 },
      { ...entry("other", "MIT"), revision: "" },
    ],
    libraries: [
      entry("codec", "LGPL-2.1-or-later"),
      entry("program", "GPL-3.0-or-later"),
      entry("letters", "Unicode-3.0"),
    ],
    fonts: [
      entry("serif", "OFL-1.1"),
      entry("sans", "MiSans"),
      entry("script", "Free-commercial"),
      entry("own", "../third-party-notices"),
    ],
  };

  const { licences, ...lists } = thirdPartyNotices(manifest, tools.path);
  // `files`, `prefetch` and the empty `revision` are gone from the models.
  assert.deepEqual(lists, { ...manifest, models: [model, entry("other", "MIT")] });
  // The order is that of first mention: models, libraries, fonts.
  const beginnings = licences.map(({ licence, text }) => [licence, text.slice(0, 11)]);
  assert.deepEqual(beginnings, [
    ["MIT", "MIT License"],
    ["Apache-2.0", "Apache Lice"],
    ["GPL-3.0-or-later", "GPL text"],
    ["Unicode-3.0", "UNICODE LIC"],
    ["OFL-1.1", "This Font S"],
    ["MiSans", "MiSans 字体许可"],
    ["Free-commercial", "These fonts"],
  ]);
});
