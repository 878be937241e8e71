/*
 * Checks that a failed registration leaves nothing behind that would keep the next one from
 * trying.
 */
import assert from "node:assert/strict";
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { home } from "../../tests/own-home.ts";
import { registerLinks } from "./link-handler.ts";

test("links that the system did not take are offered again at the next start", async () => {
  const { PATH } = process.env;
  // No xdg-mime is found here, so the call fails before it writes its entry.
  process.env.PATH = "/nowhere";
  await assert.rejects(registerLinks("made"), /xdg-mime/);
  process.env.PATH = PATH;
  await registerLinks("made");
  const chosen = readFileSync(join(home, "mimeapps.list"), "utf8");
  assert.match(chosen, /^x-scheme-handler\/made=.*-links\.desktop/m);
});
