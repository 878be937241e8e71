/*
 * Has an agent's tools film a web page and fetch a video, then puts both on the timeline of a new
 * project. Page and video come from one host that the test itself publishes. The media are checked
 * by their measures first, and then by their labels in the page's tracks.
 */
import "../tests/own-network.ts"; // before any other makes a home

import assert from "node:assert/strict";
import { readFileSync } from "node:fs";
import test from "node:test";
import { installAgent } from "../tests/agent/installed.ts";
import { hands, makeProject, toolHands } from "../tests/hands.ts";
import { mediaFolder } from "../tests/made-media.ts";
import { home, publish } from "../tests/public-web.ts";
import { Studio } from "../tests/studio.ts";
import { offerYtDlp } from "../tests/yt-dlp-releases.ts";

test("an agent films a product's site, and fetches the video of a shared text", async () => {
  await using media = await mediaFolder();
  const film = ["-f", "lavfi", "-i", "testsrc=s=180x320:d=2", "-f", "lavfi", "-i", "sine=d=2"];
  const clip = readFileSync(await media.make("clip.mp4", ...film));
  offerYtDlp();
  publish("acme.example", ({ url }, response) => {
    const isClip = url === "/clip.mp4";
    response.setHeader("content-type", isClip ? "video/mp4" : "text/html");
    // Taller than the 1080 lines of the picture, so there is something to scroll through. The
    // title returns in the clip's label, Acme (scroll).
    response.end(isClip ? clip : "<title>Acme</title><body style='height: 3000px'>Things");
  });

  await using studio = new Studio(home, installAgent({}));
  const { type } = hands(studio, ".agents");
  const call = toolHands(studio);
  await makeProject(studio, "Promo");
  await studio.until("document.querySelector('.agents [value=workbuddy]')");
  await type("agent", "workbuddy");

  /** The same call finds its job again. */
  const made = async (name: string, args: object) => {
    // A call may come back while its job still runs, so it is repeated with the same arguments
    // until the status is another one, be it success or failure.
    for (;;) {
      const told = await call(name, { ...args, waitSec: 50 });
      if (told.status !== "running") return told;
    }
  };
  const site = { url: "acme.example", what: "scroll", seconds: 2 };
  const scroll = await made("capture_page", site);
  // The address stands amid other text, with a full-width comma right behind it and no space, so
  // it has to be found and cut out first.
  const shared = "7.99 看看这个 https://acme.example/clip.mp4，好！";
  const video = await made("download_video", { url: shared });
  // The film has the size of the timeline's canvas, while the video keeps its own upright 180 by
  // 320.
  assert.deepEqual([scroll.width, scroll.height], [1920, 1080], JSON.stringify(scroll));
  assert.deepEqual([video.width, video.height, video.hasAudio], [180, 320, true]);

  const clips = [scroll, video].map(({ assetId }) => ({ assetId, role: "broll" }));
  await call("add_clips", { clips });
  const shown = "document.querySelector('.clips .tracks')?.textContent";
  await studio.until(`${shown}.includes("Acme (scroll)") && ${shown}.includes("clip")`);
});
