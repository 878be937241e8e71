/*
 * Makes a ten-minute film and reads it once through the read_footage tool and once through four
 * shell commands. Those commands take the stills, tile them into a sheet, look for shot changes
 * and measure the sound. They run one after another, as the sheet needs the stills. Grid, times,
 * colours and shot filter come from the modules under src, so a change there moves the baseline
 * too.
 */
import { execFileSync } from "node:child_process";
import { dirname } from "node:path";
import { footageTools } from "../src/kits/footage/footage-tools.ts";
import { SHOT_FILTER } from "../src/kits/footage/shot-changes.ts";
import { sheetGrid, sheetTimes } from "../src/kits/media/picture-sheet.ts";
import { JPEG_COLOURS } from "../src/models/runtime/films/page-colours.ts";
import { callTool, kitNeeds } from "../tests/kit-needs.ts";
import { mediaFolder } from "../tests/made-media.ts";
import { mediansMs } from "../tests/medians.ts";

const LENGTH_SEC = 600;
const PICTURES = 16;

/** Looking at ten minutes of film and listening to them, against the same ffmpeg commands alone. */
export default async function readTenMinutes(): Promise<string[]> {
  await using media = await mediaFolder();
  const sources = ["-f", "lavfi", "-i", "testsrc2=s=640x360:r=25:d=60", "-f", "lavfi", "-i"];
  const minute = await media.make("minute.mp4", ...sources, "sine=d=60", "-preset", "veryfast");
  // `-stream_loop 9` adds nine repeats to the first pass: ten times 60 seconds are the 600 of
  // LENGTH_SEC. Copying the streams spares encoding them again.
  const film = await media.make("film.mp4", "-stream_loop", "9", "-i", minute, "-c", "copy");
  const tools = footageTools(kitNeeds().needs, {
    available: false,
    // Speech is marked as not available; a read all the same fails the run instead of adding to
    // its time.
    read: () => Promise.reject(new Error("nobody asks for speech")),
  });
  const ours = async () => {
    const { receipt, images } = await callTool(tools, "read_footage", { paths: [film] });
    // A result with fewer cells, or without its one sheet, would be measured as fast, so it ends
    // the run.
    if (receipt.cells.length !== PICTURES || images.length !== 1)
      throw new Error("a part is missing");
  };

  const { cols, rows, cellWidth } = sheetGrid(PICTURES, 640, 360);
  const scaled = `scale=${cellWidth}:-2:${JPEG_COLOURS}`;
  // With `-ss` before `-i`, ffmpeg seeks to the time rather than decoding everything up to it. The
  // -2 in the scale keeps the shape and makes the height even.
  const picture = `ffmpeg -v error -y -ss {} -i "$0" -frames:v 1 -vf ${scaled} -q:v 4 at{}.jpg`;
  const tiled = `tile=${cols}x${rows}:padding=4:color=black`;
  const commands = [
    `printf '%s\\n' ${sheetTimes(0, LENGTH_SEC, PICTURES).join(" ")} | xargs -P 4 -I {} ${picture}`,
    `ffmpeg -v error -y -framerate 1 -pattern_type glob -i 'at*.jpg' -vf ${tiled} -frames:v 1 -q:v 4 sheet.jpg`,
    `ffmpeg -nostats -i "$0" -an -vf "${SHOT_FILTER}" -f null - 2> shots.txt`,
    `ffmpeg -nostats -i "$0" -vn -af ebur128=peak=true,silencedetect=noise=-35dB:d=0.5 -f null - 2> sound.txt`,
  ];
  const plainly = async () => {
    for (const command of commands) {
      // Within xargs, "$0" would be another shell's.
      const whole = command.replaceAll('"$0"', `'${film}'`);
      // The stills and text files have relative names, so every command must run in the film's own
      // folder.
      execFileSync("sh", ["-c", whole], { cwd: dirname(film) });
    }
  };
  const [read = 0, plain = 0] = await mediansMs(5, ours, plainly);
  return [
    `ten minutes read: ${read.toFixed(0)} ms, by ffmpeg alone ${plain.toFixed(0)} ms`,
    `ratio: ${(read / plain).toFixed(2)} (at most 1.2)`,
  ];
}
