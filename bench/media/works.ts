/*
 * Lists pieces of work for agents' media tools, each with the film, photo or sound it needs. An
 * entry of `WORKS` names a tool, its arguments and a `Make` function that writes the medium and
 * gives its path. Every maker has two variants, chosen by `isOther`, that differ in what the tool
 * is to find, so a result that belongs to the wrong variant shows. The media are drawn or
 * generated, so no recordings are needed.
 */
import { type Drawn, drawPeople, writeDrawnFilm } from "../../tests/drawn-people.ts";
import { filmHidingThing, placeOfThing, pointOnThing } from "../../tests/hiding-thing.ts";
import type { mediaFolder } from "../../tests/made-media.ts";

type Media = Awaited<ReturnType<typeof mediaFolder>>;
/** Makes one of two films, of which all is different that is asked about them. */
type Make = (media: Media, name: string, isOther: boolean) => Promise<string>;
type Work = { make: Make; tool: string; args?: object; isListed?: true };

/**
 * Two sources become `-f lavfi -i first -f lavfi -i second`, because ffmpeg wants the format
 * before each input.
 */
const lavfi = (...sources: string[]) => sources.flatMap((source) => ["-f", "lavfi", "-i", source]);

/**
 * The variants differ in length, 20 frames or 24, and in whether the thing comes back.
 */
const things: Make = async (media, name, isOther) =>
  filmHidingThing(media.path(`${name}.mp4`), {
    frames: isOther ? 24 : 20,
    returns: !isOther,
  });

const faces: Make = (media, name, isOther) => {
  const face: Drawn = isOther
    ? { x: 200, y: 170, size: 90, skin: "dark" }
    : { x: 320, y: 170, size: 120 };
  // The face moves 5 pixels to the right in each of eight scenes, from x 320 to 355, or from 200
  // to 235 in the other film.
  const scenes = Array.from({ length: 8 }, (_, step) => [{ ...face, x: face.x + 5 * step }]);
  return writeDrawnFilm(media.path(`${name}.mp4`), scenes, 2);
};

const photo: Make = async (media, name, isOther) => {
  const path = media.path(`${name}.png`);
  await drawPeople(640, 360, [{ x: isOther ? 200 : 400, y: 170, size: 120 }]).toFile(path);
  return path;
};

const pictures =
  (size: string, seconds: number): Make =>
  (media, name, isOther) => {
    // Picture and tone take the same length, so neither stream outlasts the other: with `seconds`
    // 2 both last 2 s, or 3 s in the other film.
    const length = `d=${isOther ? seconds + 1 : seconds}`;
    const picture = `${isOther ? "testsrc2" : "testsrc"}=s=${size}:r=10:${length}`;
    return media.make(`${name}.mp4`, ...lavfi(picture, `sine=f=${isOther ? 500 : 300}:${length}`));
  };

const sound: Make = (media, name, isOther) => {
  // The variants differ in both tones, in the rhythm and in the length.
  const [low, high, every, seconds] = isOther ? [320, 4000, 1.3, 24] : [220, 3000, 2, 20];
  const tones = `0.4*sin(2*PI*${low}*t)+0.2*sin(2*PI*${high}*t)`;
  // `gt` gives 0 or 1, so every 2 s the tones are faint at 0.05 for 0.7 s and then loud at 1.05
  // for 1.3 s. The peak is at most 0.6 × 1.05 = 0.63, so nothing clips. The expression stands in
  // quotes below because a bare comma would end the filter.
  const wave = `(${tones})*(0.05+gt(mod(t,${every}),0.7))`;
  return media.make(`${name}.wav`, ...lavfi(`aevalsrc='${wave}':d=${seconds}:s=44100`));
};

/**
 * The time is given twice and has to agree: the position is worked out for the same moment, 0.1 s,
 * at which the tool is told to look.
 */
const point = { t: 0.1, points: [pointOnThing(0.1)] };
const box = { t: 0.1, box: placeOfThing(0.1) };

/** What agents have done with films, photos and sounds on this computer. */
export const WORKS: Record<string, Work> = {
  "follow a point": { make: things, tool: "follow_objects", args: { objects: [point] } },
  "follow a box": { make: things, tool: "follow_objects", args: { objects: [box] } },
  "cut out things": { make: things, tool: "cut_out", args: { objects: [point] } },
  "cut out people": { make: faces, tool: "cut_out" },
  "cut out a photo": { make: photo, tool: "cut_out", args: { output: "matte" } },
  "find faces": { make: faces, tool: "detect_faces" },
  "find people": { make: faces, tool: "manage_people", args: { action: "scan" }, isListed: true },
  "read bodies": { make: faces, tool: "read_body" },
  "portrait video": { make: faces, tool: "portrait_video", args: { output: "depth" } },
  "improve a video": {
    make: pictures("64x48", 2),
    tool: "improve_video",
    args: { mode: "slow_motion" },
  },
  "measure colours": { make: pictures("320x180", 10), tool: "measure_color", args: { count: 12 } },
  "find frames": {
    make: pictures("320x180", 10),
    tool: "find_frames",
    args: { query: "red", sheet: false },
  },
  "read footage": {
    make: pictures("320x180", 10),
    tool: "read_footage",
    args: { speech: true, shots: true },
    isListed: true,
  },
  "read a sound": { make: sound, tool: "read_sound", isListed: true },
  "find beats": { make: sound, tool: "detect_beats" },
  "separate a voice": { make: sound, tool: "separate_voice" },
  "separate stems": { make: sound, tool: "separate_stems" },
  "clean a voice": { make: sound, tool: "clean_voice" },
  "stretch a sound": { make: sound, tool: "stretch_audio", args: { speed: 1.5 } },
};
