/*
 * Checks how opened paths and command line arguments become media files, and how links become
 * addresses of the app. The folder tests work on real files in a temporary folder, which `await
 * using` removes when the test ends, even after a failure. The tests of arguments and links need
 * only strings.
 */
import assert from "node:assert/strict";
import { mkdir, mkdtempDisposable, symlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { basename, dirname, join } from "node:path";
import { test } from "node:test";
import { resolveDeepLink } from "./deep-links.ts";
import { expandOpenPaths, findOpenFileArgs } from "./open-paths.ts";

/**
 * The name alone decides, so the files can be empty.
 */
const isMedia = (name: string) => name.endsWith(".mp4");

async function write(folder: string, names: string[]) {
  const paths = names.map((name) => join(folder, name));
  // The folders have to exist before the files are written, as `writeFile` creates none. The set
  // makes each parent once.
  for (const parent of new Set(paths.map(dirname))) await mkdir(parent, { recursive: true });
  await Promise.all(paths.map((path) => writeFile(path, "")));
}

test("a folder's own media come before those of its sub-folders, and some are left alone", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "open-"));
  // Two digits make the order by name the same as the order by number, with `02` before `10`.
  const many = Array.from({ length: 60 }, (_, n) => `a/${String(n).padStart(2, "0")}.mp4`);
  const hidden = [".git/x.mp4", "node_modules/x.mp4", "b.PhotosLibrary/x.mp4", "notes.txt"];
  await write(temp.path, [...many, ...hidden, "x.mp4", "y.mp4", "z.mp4"]);
  await write(temp.path, ["c/d/e/f/g/h/deep.mp4"]);
  // A link found inside a folder is left out, or `link.mp4` would be among the first names below.
  await symlink(join(temp.path, "x.mp4"), join(temp.path, "link.mp4"));

  const found = await expandOpenPaths([temp.path], isMedia);
  const own = ["x.mp4", "y.mp4", "z.mp4"];
  assert.deepEqual(
    found.slice(0, 3).map((path) => basename(path)),
    own,
  );
  assert.equal(found.length, 50);
  // Three files of the folder itself and 47 from `a`, numbered 00 to 46, make the limit of 50.
  assert.equal(found.at(-1), join(temp.path, "a/46.mp4"));

  // A link that is named itself is followed, and what it leads to comes once.
  const named = [
    join(temp.path, "link.mp4"),
    join(temp.path, "x.mp4"),
    join(temp.path, "gone.mp4"),
  ];
  // The link leads to `x.mp4`, which is also named directly, and `gone.mp4` doesn't exist, so one
  // path is left.
  assert.deepEqual(await expandOpenPaths(named, isMedia), [join(temp.path, "x.mp4")]);
  // Seen from `c`, the file lies five folders further down and isn't reached. From `c/d` it is
  // four, and it is found.
  assert.deepEqual(await expandOpenPaths([join(temp.path, "c")], isMedia), []);
  assert.equal((await expandOpenPaths([join(temp.path, "c/d")], isMedia)).length, 1);
});

test("what is looked at is limited over the whole batch", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "open-"));
  // With `z.mp4` each folder has 1501 entries. The first is read to its end but the second is not,
  // which shows that both count towards one limit.
  const notes = Array.from({ length: 1500 }, (_, n) => `${n}.txt`);
  await write(
    temp.path,
    [...notes, "z.mp4"].flatMap((name) => [`one/${name}`, `two/${name}`]),
  );
  const found = await expandOpenPaths([join(temp.path, "one"), join(temp.path, "two")], isMedia);
  assert.deepEqual(found, [join(temp.path, "one/z.mp4")]);
});

test("arguments that name files", () => {
  // Relative names are completed with the working directory. The launch script isn't taken for a
  // file although a flag stands before it, and `C:` isn't taken for the scheme of an address.
  const argv = ["node", "--inspect", "launch.ts", "a.mp4", "", ".", "..", "/b c.mp4", "C:\\d.mp4"];
  // Addresses are left out in capitals as well, and also without slashes, as with `mailto:`.
  const addresses = ["tavren://en/studio", "HTTPS://e.example", "mailto:a@b.example", "--flag"];
  assert.deepEqual(
    findOpenFileArgs([...argv, ...addresses], { isDefaultApp: true, workingDirectory: "/films" }),
    ["/films/a.mp4", "/b c.mp4", "C:\\d.mp4"],
  );
});

/**
 * Two or three slashes lead to the same place, and query and fragment are kept. A script or a web
 * address after the scheme gives null, and so does the app's own inner address.
 */
const links: [link: string, address: string | null][] = [
  ["tavren://en/studio/x?y#z", "tavren-app://app/en/studio/x?y#z"],
  ["tavren:///en/studio", "tavren-app://app/en/studio"],
  ["tavren:javascript:alert(1)", null],
  ["tavren:https://elsewhere.example/en/studio", null],
  ["tavren-app://app/en/studio", null],
  ["no link", null],
];
for (const [link, address] of links) {
  test(`the link ${link}`, () => {
    assert.equal(resolveDeepLink(link, "tavren-app://app"), address);
  });
}
