/*
 * Both tests work the studio as a creator would, then read the exported files with ffmpeg instead
 * of relying on what the page says. The first puts several kinds of media on the timeline, among
 * them some whose picture can't be shown, and checks length, colours and tone. The second swaps a
 * film's file for another after it was placed, and later cuts it short, to see what the export
 * makes of it.
 */
import assert from "node:assert/strict";
import { existsSync } from "node:fs";
import { rename, stat, truncate, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { test } from "node:test";
import { run } from "../src/platform/run.ts";
import { toneOf } from "../tests/counting-frames.ts";
import { hands, makeProject } from "../tests/hands.ts";
import { mediaFolder } from "../tests/made-media.ts";
import { home } from "../tests/own-home.ts";
import { until } from "../tests/processes.ts";
import { Studio } from "../tests/studio.ts";

test("a creator puts media on the timeline, plays it and exports it", async () => {
  await using media = await mediaFolder();
  const signal = AbortSignal.timeout(60_000);
  // Its picture begins later than its sound.
  const red = ["-itsoffset", "0.6", "-f", "lavfi", "-i", "color=red:s=64x36:d=0.4"];
  const beep = ["-f", "lavfi", "-i", "sine=880:d=1", "-c:a", "flac"];
  const film = await media.make("red.mkv", ...red, ...beep);
  const blue = ["-f", "lavfi", "-i", "color=blue:s=64x36", "-frames:v", "1"];
  const photo = media.path("blue.heic"); // as phones take them
  await run("vips", ["copy", await media.make("blue.png", ...blue), photo], signal);
  const logo = media.path("logo.svg"); // as drawing programs write it, without a size
  const area = '<rect width="16" height="9" fill="red"/>';
  await writeFile(logo, `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 16 9">${area}</svg>`);
  const voice = await media.make("voice.webm", "-f", "lavfi", "-i", "sine=880:d=1"); // without a picture
  await using studio = new Studio(home);
  const { click, shows } = hands(studio, "main");
  const { type, press, shows: says } = hands(studio, ".export");
  await makeProject(studio, "Harbour");
  await press("Export the project");
  await says("output", "Put media on the timeline first.");

  studio.choose(film, photo, logo, voice);
  await click("[name=add]");
  for (const name of ["red.mkv", "blue.heic", "logo.svg", "voice.webm"]) {
    await click(`li[title="media/${name}"] button`);
    // These two events are what a double click sends. The length of 11 seconds below holds only if
    // the second one places nothing more.
    await studio.run(`for (const detail of [1, 2]) document.querySelector("[name=place]")
      .dispatchEvent(new MouseEvent("click", { detail, bubbles: true }))`);
    await shows(".tracks", name);
  }
  await click("[value=play]");
  // The film takes 1 second and the photo and the logo 5 each, which makes 11. The voice adds
  // nothing, as it sounds beside them and not after them.
  await studio.until("document.querySelector('.film video').duration > 10.9");

  const path = join(home, "Harbour.mp4");
  // Only a folder is chosen here, and the file in it gets the project's name.
  studio.choose(`${home}/`);
  await type("size", "320x180");
  await press("Export the project");
  await says("output", `${path} is there`);
  // Each second becomes a single pixel of three bytes, which is six hex digits in the match below.
  const picture = ["-vf", "fps=1,scale=1:1", "-f", "rawvideo", "-pix_fmt", "rgb24", "-"];
  const colours = await run(
    "ffmpeg",
    ["-v", "error", "-i", path, ...picture],
    AbortSignal.timeout(60_000),
  );
  // The first digit decides: "fe0000" is red and "0000fe" is blue. Black counts as blue too, so
  // the red expected first also shows that the late start of the film's picture leaves no black
  // there.
  const seen = colours
    .toString("hex")
    .match(/.{6}/g)
    ?.map((rgb) => (rgb < "8" ? "blue" : "red"));
  assert.deepEqual(seen, ["red", ...Array(5).fill("blue"), ...Array(5).fill("red")]);
  const { seconds, hertz } = await toneOf(path);
  assert.equal(Math.round(seconds), 11);
  // One second of 880 Hz in 11 makes 80 on average, and 80 * 11 / 10 is 88. Dividing by ten before
  // rounding lets the count of waves lie anywhere from 875 to just under 885.
  assert.equal(Math.round((hertz * seconds) / 10), 88); // only the first second sounds

  const sound = join(home, "cut.wav");
  studio.choose(sound);
  await type("format", "wav");
  await press("Export the project");
  await says("output", `${sound} is there`);
  assert.equal(Math.round((await toneOf(sound)).seconds), 11);
  // The format stays as it was last set, and the next export has to need pictures again.
  await type("format", "h264");

  const take = ["-f", "lavfi", "-i", "color=red:s=64x36:d=2", "-f", "lavfi", "-i", "sine=d=2"];
  const phone = await media.make(
    "phone.mov",
    ...take,
    "-c:v",
    "libx265",
    "-x265-params",
    "log-level=error",
  );
  const tape = await media.make("tape.avi", ...take);
  studio.choose(phone, tape);
  await click("[name=add]");
  // Such media are still added, and can be placed below. The notice tells of the picture only.
  await shows(".media-panel output", "phone.mov, tape.avi: can't be shown here");
  for (const name of ["phone.mov", "tape.avi"]) {
    await click(`li[title="media/${name}"] button`);
    await click("[name=place]");
    await shows(".media-panel output", `${name}: can't be shown here`);
  }
  studio.choose(path);
  await press("Export the project");
  // Exporting pictures stops at the first clip that can't be shown, while the WAV after it needs
  // only the sound.
  await says("output", "“phone.mov” can't be shown here");
  studio.choose(sound);
  await type("format", "wav");
  await press("Export the project");
  await says("output", `${sound} is there`);
  // The two takes of 2 seconds each follow the 11 that were there.
  assert.equal(Math.round((await toneOf(sound)).seconds), 15);
});

test("a film that another program makes anew under its name is the one that is exported", async () => {
  await using media = await mediaFolder();
  // With `+faststart` the index stands at the front of the file, so a film that loses its second
  // half can still be opened and fails only while it is being read.
  const made = (colour: string, ...sound: string[]) => [
    ...["-f", "lavfi", "-i", `color=${colour}:s=128x72:d=7,noise=alls=20:allf=t`], // so that it has many bytes
    ...sound,
    ...["-c:v", "libx264", "-pix_fmt", "yuv420p", "-movflags", "+faststart"],
  ];
  const film = await media.make("take.mp4", ...made("red", "-f", "lavfi", "-i", "sine=d=7"));
  const better = await media.make("better.mp4", ...made("blue"));
  await using studio = new Studio(home);
  const { click, shows } = hands(studio, "main");
  const { type, press, shows: says } = hands(studio, ".export");
  await makeProject(studio, "Lake");
  studio.choose(film);
  await click("[name=add]");
  await click('li[title="media/take.mp4"] button');
  await click("[name=place]");
  await shows(".tracks", "take.mp4");

  const path = join(home, "lake.mp4");
  studio.choose(path);
  await type("size", "320x180");
  // The new film takes the place of the old one after it was put on the timeline, so what the
  // studio knows of the file no longer fits.
  await rename(better, film);
  await press("Export the project");
  await says("output", "the file of “take.mp4” is away or has changed");
  // The export is tried again until the studio has taken in the new file. Nothing was at this path
  // before, so a file there means that an export came through.
  await until(async () => {
    await press("Export the project");
    await studio.until(
      "/is there|failed/.test(document.querySelector('.export output').textContent)",
    );
    return existsSync(path);
  });
  const one = ["-frames:v", "1", "-vf", "scale=1:1", "-f", "rawvideo", "-pix_fmt", "rgb24", "-"];
  const args = ["-v", "error", "-i", path, ...one];
  // The one pixel gives red, green and blue, and green is passed over. If ffmpeg wrote nothing,
  // blue would be 0 and the check would fail.
  const [r = 0, , b = 0] = await run("ffmpeg", args, AbortSignal.timeout(60_000));
  assert.ok(b > 200 && r < 50, `${r}, ${b}`);

  await truncate(film, Math.round((await stat(film)).size / 2));
  const text = "document.querySelector('.export output').textContent";
  await until(async () => {
    await press("Export the project");
    await studio.until(`/is there|failed/.test(${text})`);
    // The file of the earlier export is still at the path, so here the message has to tell how it
    // went.
    return studio.run(`${text}.includes("“take.mp4” can't be read on")`);
  });
});
