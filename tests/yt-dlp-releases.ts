import assert from "node:assert/strict";
import { createHash } from "node:crypto";
import { ytDlpReleaseFile } from "../src/kits/web/yt-dlp-program.ts";
import { findProgram } from "../src/platform/programs.ts";
import { publish } from "./public-web.ts";

const HOST = "releases.example";

/**
 * Offers a release of yt-dlp on the test's public web, and lets the studio fetch it from there. It only
 * starts the one that is installed here. `asked` lists which of its files were fetched.
 */
export function offerYtDlp() {
  const program = findProgram("yt-dlp");
  assert.ok(program, "yt-dlp is not installed");
  const release = `#!/bin/sh\nexec ${program} "$@"\n`;
  const offered = { release, listed: release, asked: [] as string[] };
  const file = ytDlpReleaseFile(process.platform, process.arch);
  publish(HOST, ({ url = "" }, response) => {
    offered.asked.push(url.slice(1));
    const sum = createHash("sha256").update(offered.listed).digest("hex");
    if (url === "/SHA2-256SUMS") response.end(`${sum.toUpperCase()} *${file}\n`);
    else if (url === `/${file}`) response.end(offered.release);
    else response.writeHead(404).end();
  });
  process.env.TAVREN_YTDLP_RELEASES = `https://${HOST}`;
  return offered;
}
