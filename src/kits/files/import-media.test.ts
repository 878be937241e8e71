import assert from "node:assert/strict";
import { readdirSync, writeFileSync } from "node:fs";
import {
  appendFile,
  copyFile,
  mkdir,
  mkdtempDisposable,
  readdir,
  readFile,
  realpath,
  rename,
  stat,
  symlink,
  truncate,
  utimes,
  writeFile,
} from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import test from "node:test";
import { callTool, kitNeeds, toolContext } from "../../../tests/kit-needs.ts";
import { mediaFolder } from "../../../tests/made-media.ts";
import { noteTurned } from "../../../tests/turned-photo.ts";
import { registerPaths } from "../../render/public-media.ts";
import { contentSigForFile } from "../../storage/media/content-signature.ts";
import { LocalMediaRegistry } from "../../storage/media/media-registry.ts";
import { ProjectFolders } from "../../storage/project-folders.ts";
import { discover } from "../../storage/project-media/media-walk.ts";
import type { KitNeeds } from "../kit.ts";
import { fileTools } from "./file-tools.ts";

const ctx = toolContext();

/** A project and an editor that takes what it is told of, as the real one does. */
async function project({ hasFolder = true, onRegistered = () => {} } = {}) {
  const temp = await mkdtempDisposable(join(tmpdir(), "tavren-import-"));
  // The temp folder may itself be reached through a link. The tool resolves the paths it compares,
  // so the expected ones have to be resolved too.
  const root = await realpath(temp.path);
  const place = (...names: string[]) => join(root, ...names);
  const [folder, scratch] = [place("film"), place("scratch")];
  for (const path of [folder, scratch, place("own")]) await mkdir(path);
  const registry = new LocalMediaRegistry(place("registry.json"));
  const told: Record<string, unknown>[] = [];
  /** What lay in the folder as the editor opened the project. */
  let found: string[] | undefined;
  const imported: unknown[][] = [];
  const { needs, asked } = kitNeeds({
    projectFolder: async () => (hasFolder ? folder : null),
    folderlessMediaDir: (id) => place("media", id),
    async registerMedia(paths) {
      // A path with "locked" in it gets no entry from registration, as if the file couldn't be
      // read at that point. The tool must then report it as unreadable.
      const readable = paths.filter((path) => !path.includes("locked"));
      const found = await registerPaths(registry, readable);
      // This runs after a file was registered and before the tool reads the project's list for the
      // second time, which lets a test change the project just in between.
      onRegistered();
      return found;
    },
    imported: (_session, media) => void imported.push(media),
    forwardToSite: async (name, args) => ({
      content: [{ type: "text", text: JSON.stringify({ name, args }) }],
    }),
    editor: {
      register_media({ assets }) {
        told.push(...(assets as typeof told));
        return { ok: true };
      },
      "tavren/media"() {
        // Only the first listing is kept, so later requests can't hide what lay there at the
        // start.
        found ??= readdirSync(folder);
      },
      "tavren/release": () => ({}),
      "tavren/lut": ({ name }) =>
        name === "full.cube"
          ? { error: "no room" }
          : { ref: "lut:1", label: "Look", size: 2, file: `luts/${name}` },
    },
  });
  // Only `scratch` is passed as a scratch root. `own` therefore counts as the creator's folder,
  // though both lie in the temp folder.
  const tools = fileTools(needs, [scratch]);
  return {
    place,
    folder,
    told,
    found: () => found,
    asked,
    imported,
    needs,
    tools,
    async bring(...paths: string[]) {
      return (await callTool(tools, "import_media", { paths }, { ctx })).receipt;
    },
    // The registry keeps its file in this folder, so its writes have to be done before the folder
    // goes.
    async [Symbol.asyncDispose]() {
      await registry.flush();
      await temp.remove();
    },
  };
}

/**
 * One second of a 64 by 36 test picture with a tone. With `-frames:v 1` added, the same input
 * gives a still.
 */
const film = ["-f", "lavfi", "-i", "testsrc=s=64x36:d=1", "-f", "lavfi", "-i", "sine=d=1"];

test("a project that is opened for a film doesn't find it there before", async () => {
  await using at = await project();
  await using media = await mediaFolder();
  const made = at.place("scratch", "made.mp4");
  await copyFile(await media.make("made.mp4", ...film), made);
  assert.equal((await at.bring(made)).media[0].placed, "copied");
  // The list is empty only if the editor was asked before the copy was placed.
  assert.deepEqual(at.found(), []);
});

test("a file comes into the project by where it lies", async () => {
  await using at = await project();
  await using media = await mediaFolder();
  const made = await media.make("made.mp4", ...film);
  const lie = async (...names: string[]) => {
    const path = at.place(...names);
    await mkdir(dirname(path), { recursive: true });
    await copyFile(made, path);
    return path;
  };
  // `own`, `kept` and `loose` have the same bytes in different places, so only the place can
  // explain why one is linked, one stays and one is copied.
  const own = await lie("own", "talk.mp4");
  const kept = await lie("film", "media", "Interviews", "talk.mp4");
  const loose = await lie("film", "docs", "cut.mp4");
  const scratch = await lie("scratch", "cut.mp4");
  await appendFile(scratch, "\0\0\0\bfree"); // another film than the one of this name
  const locked = await lie("own", "locked", "talk.mp4");
  const broken = await lie("scratch", "broken.mp4"); // by a program that was ended
  await truncate(broken, 2000);
  const page = at.place("scratch", "photo.jpg"); // what a site answered instead
  await writeFile(page, "<html>Not found</html>");
  const given = [own, kept, loose, scratch, broken, page, locked];
  const { ok, media: rows, failed, next } = await at.bring(...given);
  assert.deepEqual(
    rows.map(({ path, placed, label }: Record<string, string>) => [path, placed, label]),
    [
      [own, "linked", "talk.mp4"],
      [kept, "kept", "talk.mp4"],
      [loose, "copied", "cut.mp4"],
      [scratch, "copied", "cut 2.mp4"],
    ],
  );
  // `loose` took the name first as the files are handled in the given order, so the other film
  // became "cut 2.mp4".
  assert.deepEqual((await readdir(join(at.folder, "generated"))).sort(), ["cut 2.mp4", "cut.mp4"]);
  const fix = "The file could not be read; check it opens on this computer.";
  // `broken` and `page` fail when their picture is probed, before anything is placed. `locked`
  // passes that and fails only at registration, in a later loop, so it would come last wherever it
  // stood in the call.
  assert.deepEqual(
    failed,
    [broken, page, locked].map((path) => ({ path, error: "unreadable", fix })),
  );
  assert.deepEqual([ok, next], [true, "Place them with add_clips by assetId."]);
  // The call reports its media once, with all rows together, not once per file.
  assert.deepEqual(at.imported, [rows]);
  assert.equal(new Set(at.told.map(({ id }) => id)).size, 2); // the same bytes have the same id
  const [{ id, localSig, ...told } = {}] = at.told;
  const facts = { width: 64, height: 36, durationSec: 1 };
  assert.deepEqual(told, { kind: "video", label: "talk.mp4", ...facts, hasAudio: true });
  // The id is `file_` and the first 12 hex digits of a hash of the signature, so equal content
  // leads to an equal id without any lookup.
  assert.match(`${id} ${localSig}`, /^file_[0-9a-f]{12} tavren2:/);

  // Two calls at once for a film that was copied before: both must come back to the same copy and
  // give the same row, and no third file may appear.
  const again = await Promise.all([at.bring(scratch), at.bring(scratch)]);
  assert.deepEqual(
    again.map(({ media: [row] }) => row),
    [rows[3], rows[3]],
  );
  assert.equal((await readdir(join(at.folder, "generated"))).length, 2);
});

test("of a film that was cut off no half comes in", async () => {
  await using at = await project();
  await using media = await mediaFolder();
  const cut = at.place("scratch", "cut.mp4");
  // With `+faststart` the index of the film stands at its front and survives the cut, so a probe
  // alone could still tell size and length. The missing 1000 bytes at the end have to be noticed
  // separately.
  await rename(await media.make("cut.mp4", ...film, "-movflags", "+faststart"), cut);
  await truncate(cut, (await stat(cut)).size - 1000);
  await assert.rejects(at.bring(cut), /cut\.mp4","error":"unreadable"/);
  // Facts are checked before a file is placed, so a refused film leaves not even a `generated`
  // folder behind.
  assert.deepEqual(await readdir(at.folder), []);
});

test("a file also comes in while its project gets a new title", async () => {
  await using at = await project();
  await using media = await mediaFolder();
  const made = at.place("scratch", "made.mp4");
  await rename(await media.make("made.mp4", ...film), made);
  const root = at.place("Videos");
  const places = { root, dataRoot: at.place("projects") };
  // `assert.fail` stands in for `trash` and `log`, so the test fails as soon as either is used.
  const projects = new ProjectFolders({ ...places, trash: assert.fail, log: assert.fail });
  const entitle = (title: string) => projects.write("p1", "project", JSON.stringify({ title }));
  await entitle("Trip");
  const needs: KitNeeds = {
    ...at.needs,
    projectFolder: (id) => projects.folderOf(id),
    async registerMedia(paths) {
      // The title changes after the copy was placed and before its path is registered. That path
      // must stay valid until the call is done; afterwards the folder has the new name and the
      // copy lies in it.
      await entitle("Voyage");
      return at.needs.registerMedia(paths);
    },
  };
  const tools = fileTools(needs, [at.place("scratch")]);
  const { receipt } = await callTool(tools, "import_media", { paths: [made] }, { ctx });
  assert.equal(receipt.media?.[0].label, "made.mp4");
  assert.equal(await projects.folderOf("p1"), join(root, "Voyage"));
  assert.deepEqual(await readdir(join(root, "Voyage", "generated")), ["made.mp4"]);
});

test("what a phone took upright is told as it is shown, and as the project knows it", async () => {
  await using at = await project();
  await using media = await mediaFolder();
  const lying = await media.make("lying.mp4", ...film);
  const upright = at.place("film", "media", "phone.mp4");
  await mkdir(dirname(upright));
  // The stream is copied as it is and only marked as turned by 90 degrees: stored as 64 by 36, it
  // is shown as 36 by 64.
  await rename(
    await media.make("phone.mp4", "-i", lying, "-c", "copy", "-metadata:s:v", "rotate=90"),
    upright,
  );
  const sig = await contentSigForFile(upright);
  // The entry names another path than the one where the film lies, so it can only be found by its
  // signature. `inProject` then repeats the path of the entry.
  const kept = { assetId: "a1", sig, kind: "file", path: "media/Town/phone.mp4", name: "phone" };
  const manifest = { format: "tavren-project", version: 1, id: "p1", media: [kept] };
  await writeFile(join(at.folder, "project.json"), JSON.stringify(manifest));
  const photo = at.place("film", "media", "50%3d.jpg"); // to ffmpeg, many photos
  await rename(await media.make("photo.jpg", ...film, "-frames:v", "1"), photo);
  await noteTurned(photo);
  const { media: rows } = await at.bring(upright, photo);
  const [{ width, height, inProject, file, assetId }] = rows;
  assert.equal(assetId, "a1"); // with another id it would be listed twice
  assert.deepEqual([width, height, inProject, file], [36, 64, "media/Town/phone.mp4", undefined]);
  // The photo has no entry in the manifest, so its row gives the absolute `file` instead of
  // `inProject`.
  assert.deepEqual([rows[1].width, rows[1].height, rows[1].file], [36, 64, photo]);
});

test("what the project finds by itself while it is brought in is listed once", async () => {
  let find = () => {};
  // The callback is wrapped because `find` gets its real body only further down, once the
  // signature is known.
  await using at = await project({ onRegistered: () => find() });
  await using media = await mediaFolder();
  const path = at.place("film", "generated", "made.mp4");
  await mkdir(dirname(path));
  await rename(await media.make("made.mp4", ...film), path);
  const sig = await contentSigForFile(path);
  const entry = { assetId: "a1", sig, kind: "generated", path: "generated/made.mp4", name: "made" };
  const manifest = { format: "tavren-project", version: 1, id: "p1", media: [entry] };
  // The entry appears during registration, when the first list has been read already. Only the
  // second reading can find it; without that the film would get an id made from its signature
  // beside "a1".
  find = () => writeFileSync(join(at.folder, "project.json"), JSON.stringify(manifest));
  assert.equal((await at.bring(path)).media[0].assetId, "a1");
});

test("the project doesn't find by itself what it is just being told of, however long that took", async () => {
  await using at = await project();
  await using media = await mediaFolder();
  const made = at.place("scratch", "made.mp4");
  await copyFile(await media.make("made.mp4", ...film), made);
  await at.bring(made);
  const copy = join(at.folder, "generated", "made.mp4");
  const minuteAgo = Date.now() / 1000 - 60;
  await utimes(copy, minuteAgo, minuteAgo); // as if many more had been copied since
  const finds = async () =>
    (await discover(at.folder, { media: [], removed: [] }, Date.now())).length;
  // This shows that a copy of that age is picked up by the project's own search. Otherwise the
  // zero below would prove nothing.
  assert.equal(await finds(), 1);
  assert.equal((await at.bring(made)).media[0].placed, "copied");
  // Bringing the film in again set the time of the copy to now, which keeps the search off it
  // while the editor is being told.
  assert.equal(await finds(), 0);
});

test("a sound in which one sentence was said anew comes in beside the former one", async () => {
  await using at = await project();
  await using media = await mediaFolder();
  // Twenty seconds of silence but for a tone between seconds 7 and 8. Two such sounds differ only
  // in that second, as narrations do in which one sentence changed.
  const said = (pitch: number) =>
    media.make(
      `${pitch}.wav`,
      ...["-f", "lavfi", "-i", `aevalsrc='between(t,7,8)*sin(${pitch}*t)':s=48000:d=20`],
    );
  const former = at.place("film", "generated", "narration.wav");
  await mkdir(dirname(former));
  await rename(await said(900), former);
  const sig = await contentSigForFile(former);
  const path = "generated/narration.wav";
  const entry = { assetId: "a1", sig, kind: "generated", path, name: "narration" };
  const manifest = { format: "tavren-project", version: 1, id: "p1", media: [entry] };
  await writeFile(join(at.folder, "project.json"), JSON.stringify(manifest));

  const anew = at.place("scratch", "narration.wav");
  await copyFile(former, anew);
  // A copy with the very same bytes is the file that the project has, so it gets that id and no
  // mark.
  assert.equal((await at.bring(anew)).media[0].assetId, "a1");
  await rename(await said(2000), anew);
  // The case depends on this: both sounds have one signature although their samples differ. If the
  // signature told them apart, the steps below would no longer test the comparison of bytes.
  assert.equal(await contentSigForFile(anew), sig);
  const [row] = (await at.bring(anew)).media;
  assert.notEqual(row.assetId, "a1");
  assert.equal(row.label, "narration 2.wav");
  // The mark is written into the metadata of the WAV file, so whole files would differ. Only the
  // raw samples are compared, which must be untouched.
  const heard = ["-f", "s16le", "-c", "copy", "-y"];
  const [wanted, got] = await Promise.all([
    media.make("wanted.raw", "-i", anew, ...heard),
    media.make("got.raw", "-i", row.file, ...heard),
  ]);
  assert.ok((await readFile(wanted)).equals(await readFile(got)));
  // The mark is a hash of the sound's content, so the same sound gives the same marked copy again
  // and no "narration 3.wav".
  assert.deepEqual((await at.bring(anew)).media[0], row);

  const beside = at.place("film", "generated", "narration, final.wav");
  // A sound that lies in `generated` already is marked where it is, hence "kept". Its content
  // equals that of `anew`, so it gets the same mark and with it the same id.
  await copyFile(anew, beside);
  const [kept] = (await at.bring(beside)).media;
  assert.deepEqual([kept.placed, kept.assetId], ["kept", row.assetId]);
  assert.notEqual(await contentSigForFile(beside), sig); // the project finds it there, too
});

test("each speaker of a round comes in who is silent while others talk", async () => {
  await using at = await project();
  await using media = await mediaFolder();
  const tracks = await Promise.all(
    [3, 7, 13].map(async (second) => {
      const track = `aevalsrc='between(t,${second},${second}+1)*sin(900*t)':s=48000:d=20`;
      const path = at.place("own", `speaker ${second}.wav`);
      await rename(await media.make(`${second}.wav`, "-f", "lavfi", "-i", track), path);
      return path;
    }),
  );
  // All three tracks share one signature, since each is silent except for one second at 3, 7 or
  // 13. Without marks they would become a single asset.
  assert.equal(new Set(await Promise.all(tracks.map(contentSigForFile))).size, 1);
  const { media: rows } = await at.bring(...tracks);
  // The first track goes in unmarked. The other two are found to differ from it in their bytes and
  // come in as marked copies.
  assert.equal(new Set(rows.map(({ assetId }: { assetId: string }) => assetId)).size, 3);
});

test("a stopped call brings no further file in", async () => {
  await using at = await project();
  await using media = await mediaFolder();
  const made = await media.make("made.mp4", ...film);
  const paths = [1, 2].map((take) => at.place("scratch", `${take}.mp4`));
  for (const path of paths) await copyFile(made, path);
  const stop = new AbortController();
  const coming = callTool(at.tools, "import_media", { paths }, { ctx, signal: stop.signal });
  // The abort follows at once, before the call has placed anything, so the editor must hear of
  // nothing and no copy may appear.
  stop.abort();
  await assert.rejects(coming, { name: "AbortError" });
  assert.deepEqual(at.told, []);
  assert.ok(!(await readdir(at.folder)).includes("generated"));
});

test("an agent learns how long a recording is that doesn't say so itself, as those of browsers", async () => {
  await using at = await project();
  await using media = await mediaFolder();
  const file = await media.make("call.webm", ...film, "-c:v", "libvpx", "-live", "1");
  const { media: rows } = await at.bring(file);
  // The container states no length, so it has to be found another way, and a tenth of a second of
  // tolerance allows for that.
  assert.ok(Math.abs(rows[0].durationSec - 1) < 0.1, `${rows[0].durationSec}`);
  assert.equal(at.told[0]?.durationSec, rows[0].durationSec);
});

for (const kind of ["file", "link"]) {
  test(`what the project has already as a ${kind} is neither copied nor renamed when it comes from elsewhere`, async () => {
    await using at = await project();
    await using media = await mediaFolder();
    const made = await media.make("made.mp4", ...film);
    const [own, original] = [at.place("film", "media", "Beach.mp4"), at.place("own", "Beach.mp4")];
    await mkdir(dirname(own));
    // For a link the film lies in `own` and `media/Beach.mp4` points to it. For a file it lies in
    // the project itself.
    await copyFile(made, kind === "file" ? own : original);
    if (kind === "link") await symlink(original, own);
    const sig = await contentSigForFile(own);
    const listed = {
      assetId: "a1",
      sig,
      kind,
      path: "media/Beach.mp4",
      name: "Beach.mp4",
      original,
    };
    const book = { format: "tavren-project", version: 1, id: "p1", media: [listed] };
    await writeFile(join(at.folder, "project.json"), JSON.stringify(book));
    // The first place would normally lead to a link, the second to a copy. Neither may happen, as
    // the project has the content already.
    for (const name of ["own/DSC0001.mp4", "scratch/DSC0001.mp4"]) {
      await copyFile(made, at.place(name));
      const { media: rows } = await at.bring(at.place(name));
      const { assetId, label, inProject } = rows[0];
      assert.deepEqual([assetId, label, inProject], ["a1", "Beach.mp4", "media/Beach.mp4"]);
      assert.equal(at.told.at(-1)?.label, "Beach.mp4"); // another label would rename the file
    }
    // No `generated` folder means that nothing was copied, and the listed name in `media` was
    // checked above.
    assert.deepEqual((await readdir(at.folder)).sort(), ["media", "project.json"]);
  });
}

test("a project without a folder has its media in one of its own", async () => {
  await using at = await project({ hasFolder: false });
  await using media = await mediaFolder();
  const still = at.place("scratch", "still.png");
  await rename(await media.make("still.png", ...film, "-frames:v", "1"), still);
  const { media: rows } = await at.bring(still);
  // Without a project folder the copy goes to the folder for the id "p1". Nothing is listed inside
  // a project, so the row has `file`.
  assert.equal(rows[0].file, at.place("media", "p1", "still.png"));
});

test("what was made for a project whose disk is away isn't lost", async () => {
  await using at = await project();
  await using media = await mediaFolder();
  const made = at.place("scratch", "made.mp4");
  await rename(await media.make("made.mp4", ...film), made);
  // The project still names its folder, but nothing lies at that path now. The copy must go to the
  // folder outside the project instead of failing.
  await rename(at.folder, `${at.folder} away`);
  const { media: rows } = await at.bring(made);
  assert.equal(rows[0].file, at.place("media", "p1", "made.mp4"));
  assert.equal(at.told.length, 1);
});

test("colour looks join the project's", async () => {
  await using at = await project();
  const cube = `LUT_1D_SIZE 2\n0 0 0\n1 1 1\n`;
  const looks = { "LOOK.CUBE": cube, "full.cube": cube, "none.cube": "0 0 0" };
  for (const [name, text] of Object.entries(looks)) await writeFile(at.place("own", name), text);
  await truncate(at.place("own", "none.cube"), 5);
  const big = at.place("own", "big.cube");
  await writeFile(big, "");
  // Sets the length to 17 MB without writing that much, just over the limit of 16 MB.
  await truncate(big, 17 * 2 ** 20);
  const names = [...Object.keys(looks), "big.cube"].map((name) => at.place("own", name));
  const { media, luts, failed, next } = await at.bring(...names);
  const lut = { kind: "lut", lut: "lut:1", label: "Look", size: 2, inProject: "luts/LOOK.CUBE" };
  // With looks alone the receipt has no `media` key at all, not an empty list.
  assert.deepEqual([media, luts], [undefined, [{ path: names[0], ...lut }]]);
  const errors = failed.map(({ error }: { error: string }) => error);
  // `full.cube` was named before the last two but comes last here: the editor is asked only after
  // all files were read, and it is the editor that refuses this one.
  assert.deepEqual(errors, ["not_a_lut", "lut_too_large", "lut_not_kept"]);
  assert.match(failed[0].fix, /\(cube_size\)/);
  assert.match(failed[2].fix, /\(no room\)/);
  assert.match(next, /^Grade with set_clip_color: lut:"lut:<id>"/);
});

test("without a file the site is asked for a token, and nothing brought in is a fault", async () => {
  await using at = await project();
  // No arguments, null and an empty list all count as asking for the token, and the site gets an
  // empty object for each.
  for (const args of [{}, { paths: null }, { paths: [] }]) {
    const { receipt } = await callTool(at.tools, "import_media", args);
    assert.deepEqual(receipt, { name: "import_media", args: {} });
  }
  // A blank path is no request for a token, yet it names no file either, so it gets an error of
  // its own.
  await assert.rejects(at.bring(" "), /^Error: `paths` must name at least one file/);
  await assert.rejects(
    at.bring("gone.mp4"),
    /^Error: nothing was brought in: \[\{"path":"gone.mp4"/,
  );
});
