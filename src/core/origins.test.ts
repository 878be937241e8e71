import assert from "node:assert/strict";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { after, test } from "node:test";
import { application } from "../platform/identity.ts";
import { isWorkbenchPage, isWorkbenchPath, packagedSiteUrl, uiOriginOf } from "./origins.ts";
import { appLanguage } from "./settings.ts";

const home = mkdtempSync(join(tmpdir(), "origins-"));
process.env.HOME = process.env.XDG_CONFIG_HOME = process.env.APPDATA = home;
after(() => rmSync(home, { recursive: true }));

/** The values as a build fixes them that starts now. */
async function start(isPackaged: boolean): Promise<typeof import("./origins.ts")> {
  application.isPackaged = isPackaged;
  return import(`./origins.ts?packaged=${isPackaged}`);
}

test("overrides rule a development build and leave a packaged one alone", async () => {
  process.env.TAVREN_SITE_URL = "http://localhost:4000/path";
  process.env.TAVREN_UI_DIR = "/pages";
  process.env.TAVREN_UI_DEV_URL = "http://127.0.0.1:5173/en";
  process.env.TAVREN_DISABLE_UPDATE = "1";

  const packaged = await start(true);
  assert.equal(packaged.SITE_ORIGIN, packaged.PRODUCTION_SITE_URL);
  assert.equal(packaged.UI_DIR_OVERRIDE, null);
  assert.equal(packaged.UI_ORIGIN, "tavren-app://app");
  assert.equal(packaged.DEVTOOLS_ALLOWED, false);
  assert.equal(packaged.UPDATES_ENABLED, false);

  const development = await start(false);
  assert.equal(development.SITE_ORIGIN, "http://localhost:4000");
  assert.equal(development.UI_DIR_OVERRIDE, "/pages");
  assert.equal(development.UI_ORIGIN, "http://127.0.0.1:5173");
  assert.equal(development.UI_FROM_DEV_SERVER, true);

  appLanguage().choose("ko");
  assert.equal(development.startUrl(), "http://127.0.0.1:5173/ko/studio");
  appLanguage().choose("zh-TW");
  assert.equal(development.startUrl(), "http://127.0.0.1:5173/zh-TW/studio");
});

test("editor pages come from this computer only", () => {
  assert.equal(uiOriginOf(false, ""), "tavren-app://app");
  assert.equal(uiOriginOf(false, "http://[::1]:5173/x"), "http://[::1]:5173");
  for (const address of [
    "https://localhost:5173",
    "http://192.168.1.5:5173",
    "http://localhost.example",
  ]) {
    assert.throws(() => uiOriginOf(false, address), {
      message: `TAVREN_UI_DEV_URL must name a dev server on this computer (http://localhost:<port>), not ${address}`,
    });
  }
});

test("a packaged build belongs to one of the product's sites", () => {
  assert.equal(packagedSiteUrl(" "), "https://tavren.example");
  assert.equal(
    packagedSiteUrl(" https://preview.tavren.example/x?y "),
    "https://preview.tavren.example",
  );
  assert.throws(() => packagedSiteUrl(" tavren "), {
    message: "Invalid packaged site URL: tavren",
  });
  assert.throws(() => packagedSiteUrl("http://tavren.example/x"), {
    message:
      "Packaged site URL must be https://tavren.example or https://preview.tavren.example: http://tavren.example",
  });
});

const paths: [string, "page" | "service" | "outside"][] = [
  ["/studio", "page"],
  ["/zh-TW/studio/projects", "page"],
  ["/en/login/", "page"],
  ["/desktop/signed-in", "page"],
  ["/studios", "outside"],
  ["/en/pricing", "outside"],
  ["/eng/studio", "outside"],
  ["/api/me", "service"],
  ["/auth/callback", "service"],
  ["/en/api/me", "outside"],
  ["/api", "outside"],
];
for (const [path, kind] of paths) {
  test(`${path}: ${kind}`, () => {
    assert.equal(isWorkbenchPage(path), kind === "page");
    assert.equal(isWorkbenchPath(path), kind !== "outside");
  });
}
