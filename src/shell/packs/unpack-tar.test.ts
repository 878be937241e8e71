/*
 * Builds small tar archives byte by byte, compresses them and checks what unpackTarGz makes of
 * them in a temporary folder. Good archives have to leave the right files and counts. The table of
 * hostile ones pairs an archive with the start of the message it must be refused with, and the
 * error has to be a PackRefused. The last test holds the other side of that line: a full disk must
 * surface as some other error.
 */
import assert from "node:assert/strict";
import { mkdtempDisposable, readFile, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { gzipSync } from "node:zlib";
import { smallDisk } from "../../../tests/small-disk.ts";
import { PackRefused, unpackTarGz } from "./unpack-tar.ts";

type Entry = [name: string, data?: string, header?: Record<number, string>];
const END = Buffer.alloc(1024);
const LIMITS = { maxFiles: 5, maxBytes: 100, maxFileBytes: 50 };

/** An entry as `tar` writes it, with some of its bytes changed before the sum is made. */
function entry([name, data = "", changes = {}]: Entry): Buffer {
  const header = Buffer.alloc(512);
  header.write(name, 0);
  header.write("0000644\0", 100);
  // Eleven octal digits and a NUL, so the four bytes of "data" become 00000000004. The length
  // counts characters, which equals the bytes appended below as long as the data is plain ASCII.
  header.write(`${data.length.toString(8).padStart(11, "0")}\0`, 124);
  header.write(name.endsWith("/") ? "5" : "0", 156);
  header.write("ustar\x0000", 257);
  // Changes go in before the sum is made, so a changed entry still has a valid checksum and is
  // refused for the change itself. In latin1 the character 0x80 stays one byte; UTF-8 would make
  // two of it.
  for (const [offset, text] of Object.entries(changes))
    header.write(text, Number(offset), "latin1");
  header.fill(" ", 148, 156);
  const sum = header.reduce((sum, byte) => sum + byte, 0);
  header.write(`${sum.toString(8).padStart(6, "0")}\0 `, 148);
  // Fills the data up to a whole block: 4 bytes need 508 more, while 0 or 512 need none.
  const padding = Buffer.alloc(-data.length & 511);
  return Buffer.concat([header, Buffer.from(data), padding]);
}

async function unpack(archive: Buffer, folder?: string) {
  // The folder is removed when this function is left, so the files are read back before it
  // returns.
  await using temp = await mkdtempDisposable(join(tmpdir(), "unpack-"));
  const target = folder ?? temp.path;
  await writeFile(join(temp.path, ".archive"), archive);
  const done = await unpackTarGz(join(temp.path, ".archive"), target, LIMITS);
  const read = (name: string) => readFile(join(target, name), "utf8");
  return { done, a: await read("a").catch(() => ""), deep: await read("x/y/b.js").catch(() => "") };
}
const pack = (entries: Entry[], end = END) => gzipSync(Buffer.concat([...entries.map(entry), end]));

test("files and folders arrive, in whatever order their folders are named", async () => {
  // The folder x/ is named after a file inside it, and X/z reaches it in another case; neither
  // counts as a duplicate. console.txt merely begins like the reserved name con. Four files with 4
  // + 1 bytes give the expected counts.
  const entries: Entry[] = [["a", "text"], ["x/y/b.js", "b"], ["x/"], ["X/z"], ["console.txt"]];
  const more = Buffer.alloc(5000);
  assert.deepEqual(await unpack(pack(entries, more)), {
    done: { files: 4, bytes: 5 },
    a: "text",
    deep: "b",
  });
  const long: Entry = ["b.js", "b", { 345: "x/y" }];
  assert.equal((await unpack(pack([long]))).deep, "b");
});

/**
 * Several rows sit one step past a limit: 51 bytes against 50, six files against five, 267 folders
 * against 2 * 5 + 256 = 266. The long path is 155 + 1 + 100 = 256 characters; its type is forced
 * to "0" because a folder would lose the final slash and fit into 255.
 */
const HOSTILE: [what: string, archive: Buffer, refusal: string][] = [
  ["a way out", pack([["../a"]]), 'an archive entry has a name the app does not take: "../a"'],
  ["an absolute name", pack([["/a"]]), 'an archive entry has a name the app does not take: "/a"'],
  ["a dot in front", pack([["./a"]]), 'an archive entry has a name the app does not take: "./a"'],
  [
    "a device",
    pack([["x/aux.txt"]]),
    'an archive entry has a name the app does not take: "x/aux.txt"',
  ],
  [
    "a final dot",
    pack([["notes."]]),
    'an archive entry has a name the app does not take: "notes."',
  ],
  [
    "a long path",
    pack([["b/".repeat(51), "", { 345: "a".repeat(155), 156: "0" }]]),
    "an archive entry has no usable name",
  ],
  ["no name", pack([[""]]), "an archive entry has no usable name"],
  [
    "a link",
    pack([["a", "", { 156: "2" }]]),
    'an archive entry is not a file or a folder (type "2")',
  ],
  [
    "an extended header",
    pack([["a", "", { 156: "x" }]]),
    'an archive entry is not a file or a folder (type "x")',
  ],
  [
    "the GNU form",
    pack([["a", "", { 257: "ustar  " }]]),
    "an archive entry is not a plain ustar entry",
  ],
  ["a name twice", pack([["a/b"], ["A/B"]]), "an archive entry appears twice: A/B"],
  ["a file in a file", pack([["a"], ["a/b"]]), "an archive entry sits inside a file: a/b"],
  ["a folder in a file", pack([["a"], ["a/b/"]]), "an archive entry sits inside a file: a/b"],
  ["a file over a folder", pack([["a/b"], ["a"]]), "an archive file cannot be written"],
  ["a full folder", pack([["a/", "data"]]), "an archive folder carries data"],
  ["a large file", pack([["a", "x".repeat(51)]]), "the archive is larger than a pack may be"],
  [
    "a size in another form",
    pack([["a", "", { 124: "\x80" }]]),
    "a size in the archive is not a number",
  ],
  [
    "many files",
    pack([..."abcdef"].map((name) => [name])),
    "the archive has more files than a pack may",
  ],
  [
    "many folders",
    pack(Array.from({ length: 267 }, (_, n) => [`${n}/`])),
    "the archive has more entries than a pack may",
  ],
  ["no end", pack([["a"]], Buffer.alloc(0)), "the archive ends before its end marker"],
  ["half an end", pack([["a"]], Buffer.alloc(512)), "the archive ends before its end marker"],
  [
    "more after the end",
    pack([["a"]], Buffer.concat([END, Buffer.from("x")])),
    "the archive has data after its end marker",
  ],
  ["a cut file", gzipSync(entry(["a", "data"]).subarray(0, 514)), "the archive ends inside a file"],
  [
    "a changed header",
    gzipSync(Buffer.concat([entry(["a"]).fill("b", 0, 1), END])),
    "an archive entry is damaged",
  ],
  ["no archive", Buffer.from("<html>"), "the archive cannot be read"],
  ["half a stream", pack([["a", "data"]]).subarray(0, 40), "the archive"],
];
for (const [what, archive, refusal] of HOSTILE) {
  test(`refused: ${what}`, async () => {
    await assert.rejects(unpack(archive), (error: Error) => {
      // Compares the start alone, since some messages go on with the text of the underlying error.
      assert.ok(error.message.startsWith(refusal), error.message);
      return error instanceof PackRefused;
    });
  });
}

test("a full disk is no fault of the archive", async (t) => {
  await using disk = await smallDisk(64);
  if (!disk) return t.skip("no small disk can be mounted here");
  // A failed write is expected and still uses up the room. The archive itself lies in the
  // temporary folder, so the shortage hits the unpacked files alone.
  await writeFile(join(disk.path, "filler"), Buffer.alloc(64 * 1024)).catch(() => {});
  const fault = await unpack(pack([["a", "data"]]), disk.path).catch((error) => error);
  assert.ok(fault instanceof Error && !(fault instanceof PackRefused));
});
