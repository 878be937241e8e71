/*
 * Has the real Claude Code call the studio's tools on web pages and a made film, then measures
 * pixels in the pictures that come back. The film's greys and the page's blue both follow from the
 * time, so each expected colour can be worked out from a frame number. Film, server and home are
 * made once for both tests and cleared away after them. The second test opens the project that the
 * first one made, so they have to run in this order.
 */
import assert from "node:assert/strict";
import { once } from "node:events";
import { existsSync, globSync, readdirSync } from "node:fs";
import { mkdir, readFile, writeFile } from "node:fs/promises";
import { type AddressInfo, createServer } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { after, test } from "node:test";
import sharp from "sharp";
import { claudeHands } from "../tests/agent-programs/claude-hands.ts";
import { studioHome } from "../tests/agent-programs/studio-home.ts";
import { hands, makeProject } from "../tests/hands.ts";
import { mediaFolder } from "../tests/made-media.ts";
import "../tests/own-home.ts";
import { programsFor, until } from "../tests/processes.ts";
import { Studio } from "../tests/studio.ts";

/** Its stage is as blue as its time: ten steps for each second. Above it nothing is painted. */
const page = (port: number) => `<!doctype html><style>body { margin: 0 }
  #stage { width: 640px; height: 360px } p { margin: 0; height: 50% }
  </style><div id="stage"><p></p><p id="sea"></p></div><script>
  new WebSocket("ws://127.0.0.1:${port}/");
  fetch("http://127.0.0.1:${port}/").catch(() => {});
  window.frameAt = (t) => { sea.style.background = "rgb(0 0 " + Math.round(100 + t * 10) + ")" };
  window.__ready = true;</script>`;

/**
 * `x` and `y` are shares of the width and height and must stay below 1. The raw picture lies row
 * by row: in one of 640 by 360 with 3 channels, (0.5, 0.8) is row 288, column 320, so byte (288 *
 * 640 + 320) * 3 = 553920. Three bytes from there are red, green and blue.
 */
async function pointIn(picture: Buffer, x: number, y: number) {
  const { data, info } = await sharp(picture).raw().toBuffer({ resolveWithObject: true });
  const at =
    (Math.round(y * info.height) * info.width + Math.round(x * info.width)) * info.channels;
  return [...data.subarray(at, at + 3)];
}
/**
 * Encoding shifts colours a little, so a channel may be off by less than 10. Expected values that
 * have to be told apart must therefore lie further from each other than that.
 */
function assertNear(found: number[], wanted: number[]) {
  const isNear = found.every((value, at) => Math.abs(value - (wanted[at] ?? 0)) < 10);
  assert.ok(isNear, `${found}, not ${wanted}`);
}

const media = await mediaFolder();
// Moving greys. Those of the second second come twice each, one is white, and half of it is silent.
const grey = "lum='if(eq(N,100),235,60+2*abs(mod(if(between(N,30,59),floor(N/2)*2,N),80)-40))'";
/**
 * 4.4 seconds at 30 frames each make 132 frames. The brightness falls from 140 at frame 0 to 60 at
 * frame 40, rises again and starts over at frame 80. The sound is gone from second 2 to 4, which
 * is frames 60 to 120.
 */
const film = await media.make(
  "Harbour.mp4",
  ...["-f", "lavfi", "-i", `color=s=640x360:r=30:d=4.4,format=gray,geq=${grey}`],
  ...["-f", "lavfi", "-i", "sine=d=4.4,volume='if(between(t,2,4),0,1)':eval=frame"],
  ...["-g", "30", "-pix_fmt", "yuv420p"],
);
/**
 * Counts whoever connects. The page tries it with a WebSocket and a fetch, and the first test ends
 * by asserting that neither got here.
 */
let callers = 0;
const server = createServer((socket) => {
  callers++;
  socket.destroy();
});
// Port 0 has the system pick a free one, which is known once the server listens. The pages are
// therefore built later, inside the tests.
server.listen(0, "127.0.0.1");
await once(server, "listening");

const agents = await studioHome();
const { home, relay, userData } = agents;
const open = () => new Studio(join(home, ".config"));
const callsIn = (studio: Studio) => claudeHands(studio, relay);
after(async () => {
  server.close();
  await agents[Symbol.asyncDispose]();
  await media[Symbol.asyncDispose]();
});

/** The studio as it starts again, with the agent and its project. */
async function reopen(studio: Studio) {
  await hands(studio, ".agents").press("Harbour");
  // The page selects the agent after it has looked up the project's earlier conversation, so this
  // also waits for that.
  await studio.until("document.querySelector('.agents [value=claude]')?.selected");
  return callsIn(studio);
}

test("the real Claude Code draws pages into a film", async () => {
  await using studio = open();
  const call = callsIn(studio);
  await makeProject(studio, "Harbour");
  await studio.until("document.querySelector('.agents [value=claude]')");
  await hands(studio, ".agents").type("agent", "claude");
  const [{ assetId }] = (await call("import_media", { paths: [film] })).receipt.media;
  // The clip starts at frame 0, so a frame of the timeline is the same frame of the film. The sums
  // below count on it.
  await call("add_clips", { clips: [{ assetId, role: "primary", startFrame: 0 }] });

  const workspaces = join(userData, "agents", "workspaces", "signed-out");
  // The name of the agent's folder is not known beforehand: it is the one beside `p1`.
  const [own = ""] = readdirSync(workspaces).filter((name) => name !== "p1");
  const edit = join(workspaces, own, "edit");
  await mkdir(edit, { recursive: true });
  const html = page((server.address() as AddressInfo).port);
  await writeFile(join(edit, "sea.html"), html);
  const { pictures } = await call("look", { times: [0, 5] });
  // Blue is 100 + 10 * t: 100 at the start and 150 after 5 seconds. The point at 0.8 of the height
  // lies in the page's painted lower half.
  for (const [at, blue] of [100, 150].entries()) {
    assertNear(await pointIn(pictures[at] as Buffer, 0.5, 0.8), [0, 0, blue]);
  }
  const frames = { duration: 0.2, fps: 10 };
  await call("render_frames", { ...frames, from: 1 });
  await writeFile(join(edit, "sea.html"), html.replace("t * 10", "0"));
  // Draws the second frame alone again, from a page whose blue stays at 100. File names count from
  // 1, so second 1 at 10 frames each is 00011, which must keep its 110. 00012 goes from 111 to
  // 100, just more than `assertNear` lets pass.
  await call("render_frames", { ...frames, from: 1.1, duration: 0.1 });
  for (const [name, blue] of [
    ["00011.jpg", 110],
    ["00012.jpg", 100],
  ] as const) {
    assertNear(await pointIn(await readFile(join(edit, "frames", name)), 0.5, 0.8), [0, 0, blue]);
  }

  const baked = await call("render_graphic", {
    html,
    bake: true,
    startFrame: 10,
    durationFrames: 8,
  });
  assert.equal(baked.receipt.status, "done");
  assert.deepEqual(baked.receipt.pictures, [11, 14, 17]);
  for (const [at, frame] of [11, 14, 17].entries()) {
    // The page paints nothing here, so the film shows through. Its brightness runs from 16 to 235
    // and is stretched to 0 to 255: frame 11 has 60 + 2 * 29 = 118, which becomes (118 - 16) * 255
    // / 219, about 119.
    const below = ((60 + 2 * (40 - frame) - 16) * 255) / 219;
    assertNear(await pointIn(baked.pictures[at] as Buffer, 0.5, 0.2), [below, below, below]);
    // The page's time begins with its clip at frame 10, and 10 steps a second are a third of a
    // step for each frame. Frame 17 gives 100 + 7 / 3, about 102.
    assertNear(await pointIn(baked.pictures[at] as Buffer, 0.5, 0.8), [
      0,
      0,
      100 + (frame - 10) / 3,
    ]);
  }
  // One colour proves three things: the paragraph has no width until the timeline `tl` has run,
  // green tells the time handed to `frame`, and blue is 80 if the chosen font has arrived.
  const live = `<p style="margin: 0; height: 100%; width: 0; font-family: var(--font-display)"></p><script>
    tl.set("p", { width: "100%" }, 0.01);
    function frame(t, { firstChild: p }) {
      const blue = getComputedStyle(p).fontFamily.startsWith("나눔고딕") ? 80 : 0;
      p.style.background = "rgb(200 " + t * 1000 + " " + blue + ")";
    }</script>`;
  const placed = await call("render_graphic", {
    html: live,
    startFrame: 126,
    durationFrames: 4,
    box: { x: 0, y: 0, w: 0.5, h: 1 },
    fontFamily: `local:${encodeURIComponent("나눔고딕")}`,
  });
  // Green 83 stands for 0.083 seconds, two and a half frames after the start.
  assertNear(await pointIn(placed.pictures[1] as Buffer, 0.2, 0.5), [200, 83, 80]);
  // The box ends at half the width, so this is the bare film. At frame 128 its brightness is 60 +
  // 2 * 8 = 76, which is shown as (76 - 16) * 255 / 219, about 70.
  assertNear(await pointIn(placed.pictures[1] as Buffer, 0.8, 0.5), [70, 70, 70]);
  assert.equal(callers, 0);
});

test("the real Claude Code watches what became of a film, and a killed studio leaves no half one", async () => {
  let jobId = "";
  {
    await using studio = open();
    const call = await reopen(studio);
    const watched = await call("watch_cut", {
      motion: true,
      pictures: 4,
      fromFrame: 20,
      toFrame: 126,
    });
    const { motion, sound, cells } = watched.receipt;
    const found = motion.findings.map(
      ({ kind, from }: { kind: string; from: number }) => `${kind} ${Math.round(from * 30)}`,
    );
    // The findings give seconds, and times 30 they are frames: the doubled pictures begin at 30,
    // and the white one is 100.
    assert.deepEqual(found, ["low_cadence 30", "flash 100"]);
    assert.equal(cells.length, 4);
    assert.ok(Math.abs(sound.silences[0].fromFrame - 60) < 5, JSON.stringify(sound));
    const html = page((server.address() as AddressInfo).port);
    // So many frames take longer than the one second of waiting, so the call comes back with a job
    // that is still drawing.
    const long = { html, bake: true, startFrame: 0, durationFrames: 5000, waitSec: 1 };
    jobId = (await call("render_graphic", long)).receipt.jobId;
    // The kill has to wait for the half-made file, or there would be nothing to clear away.
    // SIGKILL can't be caught, which leaves the clearing to the next start.
    await until(() => globSync(`${home}/**/.gfx_*`).length === 1);
    studio.process.kill("SIGKILL");
  }
  await until(() => programsFor(home).length === 0);
  await using studio = open();
  const call = await reopen(studio);
  const { data } = (await call("wait_jobs", { ids: [jobId] })).receipt;
  assert.equal(data.jobs[0].status, "interrupted");
  await until(() => globSync(`${home}/**/.gfx_*`).length === 0); // it was begun in the project's folder
  assert.ok(!existsSync(join(tmpdir(), "tavren-watch")));
});
