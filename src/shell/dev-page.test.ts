/*
 * Checks, with a bare event emitter in place of a real page, that navigation leads to one address
 * remembered on disk and that foreign addresses leave it alone.
 */
import assert from "node:assert/strict";
import { EventEmitter } from "node:events";
import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { home } from "../../tests/own-home.ts";
import { until } from "../../tests/processes.ts";
import type { Window } from "../platform/browser/windows.ts";

mkdirSync(join(home, "Tavren"));
process.env.TAVREN_UI_DEV_URL = "http://localhost:5173";
/**
 * A static import would run before the lines above, too late for them to affect constants set on
 * loading.
 */
const { lastDevPage, rememberDevPage } = await import("./dev-page.ts");

test("the last editor page of a development server is remembered, and no other", async () => {
  const page = new EventEmitter();
  rememberDevPage({ page } as unknown as Window);
  assert.equal(lastDevPage(), undefined);
  page.emit("did-navigate", "http://localhost:5173/en/studio");
  page.emit("did-navigate-in-page", "http://localhost:5173/en/studio/film");
  page.emit("did-navigate", "data:text/html,offline");
  // This port begins with 5173 too, so only the slash after the origin tells the two apart.
  page.emit("did-navigate", "http://localhost:51730/en/studio");
  await until(() => lastDevPage()?.endsWith("film"));
  assert.equal(lastDevPage(), "http://localhost:5173/en/studio/film");
});
