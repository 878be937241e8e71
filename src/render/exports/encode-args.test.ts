/*
 * Holds the ffmpeg arguments for encoding, for a separate sound track and for joining parts to
 * their exact text. Arguments are joined with spaces before they are compared, so a change of
 * order fails as much as a change of value. The constants spell out the stretches that many
 * command lines share, and a table gives one test per format and platform. The last tests cover
 * the quoting of part lists and the bitrates that encodings fall back on.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import {
  concatArgs,
  concatList,
  type EncodeSpec,
  encodeArgs,
  soundTrackArgs,
} from "./encode-args.ts";
import { h264Bitrate, hevcBitrate } from "./formats.ts";

const audio = { path: "in.f32", sampleRate: 48_000, channels: 2 };
/**
 * Both sides are even, so no crop comes before the scaling in the expected filters.
 */
const film = { width: 1920, height: 1080, fps: 30, out: "out.part" };
const HEAD = "-hide_banner -loglevel error -y";
const FRAMES = "-f rawvideo -pix_fmt rgba -s 1920x1080 -r 30 -i pipe:0";
const SOUND = "-f f32le -ar 48000 -ac 2 -i in.f32";
const TAGS = "-color_primaries bt709 -color_trc bt709 -colorspace bt709";
const colours = (format: string) =>
  `-vf scale=out_color_matrix=bt709:out_range=tv,format=${format},setparams=color_primaries=bt709:color_trc=bt709:colorspace=bt709:range=tv`;

/**
 * A rate brings a maximum of one and a half times and a buffer of twice its value: 10000000 gives
 * 15000000 and 20000000. On darwin H.264 and HEVC have a rate even if none is asked for; elsewhere
 * `-crf 18` takes its place until a bitrate is given. ProRes without a profile is taken as hq,
 * hence 4:2:2 and profile 3.
 */
const encodings: [spec: Partial<EncodeSpec>, args: string][] = [
  [
    { format: "h264", platform: "darwin" },
    `${FRAMES} -map 0:v ${colours("yuv420p")} -c:v h264_videotoolbox -profile:v high -b:v 10000000 -maxrate 15000000 -bufsize 20000000 -movflags +faststart ${TAGS} -f mp4`,
  ],
  [
    { format: "h264", platform: "linux", audio },
    `${FRAMES} ${SOUND} -map 0:v -map 1:a ${colours("yuv420p")} -c:v libx264 -profile:v high -preset medium -crf 18 -c:a aac -b:a 320k -movflags +faststart ${TAGS} -f mp4`,
  ],
  [
    { format: "hevc", platform: "darwin", audio },
    `${FRAMES} ${SOUND} -map 0:v -map 1:a ${colours("yuv420p")} -c:v hevc_videotoolbox -b:v 7500000 -maxrate 11250000 -bufsize 15000000 -tag:v hvc1 -c:a aac_at -b:a 320k -movflags +faststart ${TAGS} -f mp4`,
  ],
  [
    { format: "hevc", platform: "win32", bitrate: 5_000_000 },
    `${FRAMES} -map 0:v ${colours("yuv420p")} -c:v libx265 -preset medium -b:v 5000000 -maxrate 7500000 -bufsize 10000000 -tag:v hvc1 -movflags +faststart ${TAGS} -f mp4`,
  ],
  [
    { format: "prores", platform: "darwin", audio },
    `${FRAMES} ${SOUND} -map 0:v -map 1:a ${colours("p210le")} -c:v prores_videotoolbox -profile:v 3 -vendor apl0 -c:a pcm_s16le ${TAGS} -f mov`,
  ],
  [
    { format: "prores", platform: "linux", prores: "4444" },
    `${FRAMES} -map 0:v ${colours("yuv444p10le")} -c:v prores_ks -profile:v 4 -vendor apl0 ${TAGS} -f mov`,
  ],
  [
    { format: "m4a", platform: "darwin", audio },
    `${SOUND} -map 0:a -c:a aac_at -b:a 320k -movflags +faststart -f ipod`,
  ],
  [{ format: "wav", platform: "linux", audio }, `${SOUND} -map 0:a -c:a pcm_s16le -f wav`],
  [
    { format: "mp3", platform: "linux", audio },
    `${SOUND} -map 0:a -c:a libmp3lame -b:a 320k -f mp3`,
  ],
];
for (const [spec, args] of encodings) {
  test(`${spec.format} is encoded on ${spec.platform} as it always was`, () => {
    // Sound-only formats get the film's size and frame rate too, and the expected text shows that
    // they leave no trace.
    assert.equal(
      encodeArgs({ ...film, ...spec } as EncodeSpec).join(" "),
      `${HEAD} ${args} out.part`,
    );
  });
}

test("the sound alone, and the join", () => {
  const out = "out.part";
  // The track has no `+faststart`; the join below adds it to the finished film.
  const track = soundTrackArgs({ format: "hevc", audio, out, platform: "darwin" });
  assert.equal(track.join(" "), `${HEAD} ${SOUND} -map 0:a -c:a aac_at -b:a 320k -f ipod ${out}`);

  const list = "parts.txt";
  // Sound that is encoded already is copied, so the platform has no say in its codec.
  const encoded = concatArgs({ format: "hevc", list, out, platform: "linux", sound: "sound.m4a" });
  assert.equal(
    encoded.join(" "),
    `${HEAD} -f concat -safe 0 -i ${list} -i sound.m4a -map 0:v -map 1:a -c:v copy -tag:v hvc1 -c:a copy -movflags +faststart -f mp4 ${out}`,
  );
  // Raw sound is encoded during the join instead, for ProRes as 16-bit PCM, while the picture is
  // still copied.
  const raw = concatArgs({ format: "prores", list, out, platform: "linux", audio });
  assert.equal(
    raw.join(" "),
    `${HEAD} -f concat -safe 0 -i ${list} ${SOUND} -map 0:v -map 1:a -c:v copy -c:a pcm_s16le -f mov ${out}`,
  );
  assert.throws(() => encodeArgs({ ...film, format: "wav", platform: "linux" }), {
    message: "a sound-only export needs sound",
  });
});

test("the list of parts quotes every path and takes none that would break it", () => {
  // Inside single quotes a quote can't be escaped, so the text is closed, an escaped quote put in,
  // and the text opened again.
  assert.equal(concatList(["/a/Bo's.mp4", "/b.mp4"]), "file '/a/Bo'\\''s.mp4'\nfile '/b.mp4'\n");
  // Each part takes one line of the list, so a path with a line break would be read as two.
  assert.throws(() => concatList(["/a\n.mp4"]), /contains a line break or null byte/);
});

test("usual bitrates", () => {
  const sizes: [width: number, height: number, fps: number][] = [
    [1280, 720, 25],
    [1920, 1080, 30],
    [3840, 2160, 60],
  ];
  // In each row the HEVC rate is three quarters of the H.264 one, to the nearest 100,000:
  // 3,700,000 gives 2,775,000, told as 2,800,000.
  assert.deepEqual(
    sizes.map((size) => [h264Bitrate(...size), hevcBitrate(...size)]),
    [
      [3_700_000, 2_800_000],
      [10_000_000, 7_500_000],
      [79_600_000, 59_700_000],
    ],
  );
});
