import assert from "node:assert/strict";
import { join } from "node:path";
import { after, test } from "node:test";
import { browserProgram } from "../../../tests/browser-program.ts";
import { until } from "../../../tests/processes.ts";
import { home, publish } from "../../../tests/public-web.ts";
import { closeNamedSessions } from "../../platform/browser/named-session.ts";
import type { TargetInit } from "./browser-target.ts";
import { placeInPage } from "./place-in-page.ts";
import { createCdpController } from "./target-controller.ts";

/** Whose frames lie in each other, the page first. */
const HOSTS = ["outer.example", "inner.example", "outer.example", "outer.example"];
const INNERMOST = HOSTS.length - 1;
let covered: { level: number; style: string };

/** Each frame lies below the fold of the one around it. */
function pageAt(level: number): string {
  const content =
    level === INNERMOST
      ? `<button onclick="this.textContent = 'Clicked'">Send</button>`
      : `<iframe src="http://${HOSTS[level + 1]}/${level + 1}" width="90%" height="300"></iframe>`;
  const banner = `<div role="alert" id="cookies" style="position:fixed;inset:0;${covered.style}">`;
  return `<!doctype html><p style="height:1500px"></p>${content}<p style="height:900px"></p>
    ${level === covered.level ? banner : ""}`;
}
for (const host of new Set(HOSTS)) {
  publish(host, ({ url = "" }, response) => {
    response.setHeader("content-type", "text/html");
    response.end(pageAt(Number(url.slice(1))));
  });
}

const controller = createCdpController();
const target = await controller.launchOrAttachExternalChrome({
  profile: { tier: "ephemeral-public", projectId: "p" },
  surface: {} as TargetInit["surface"],
  userDataDir: join(home, "profile"),
  executablePath: browserProgram(home),
  windowMode: "headless-new",
});
after(async () => {
  await controller.disposeAll();
  await closeNamedSessions();
});

const banners: [what: string, level: number, style: string, isInTheWay: boolean][] = [
  ["the page", 0, "", true],
  ["a frame of another site", 1, "", true],
  ["a frame around one of the same site", 2, "", true],
  ["the button's own frame", 3, "", true],
  ["the page, but lets clicks through", 0, "pointer-events:none", false],
  ["the page, but leaves the button free", 0, "top:auto;height:9px", false],
];
for (const [what, level, style, isInTheWay] of banners) {
  test(`a click deep in frames while a banner covers ${what}`, async () => {
    covered = { level, style };
    await target.cdp.navigate("http://outer.example/0");
    const outline = await until(async () => {
      const { tree } = await target.aria.capture();
      return tree.includes('"Send"') ? tree : undefined;
    });
    const ref = /"Send" \[(@\S+)\]/.exec(outline)?.[1] ?? "";
    const clicked = target.input.click({ ref }, { timeoutMs: isInTheWay ? 1000 : 10_000 });
    if (isInTheWay) {
      const reason = "obscured (covered by div#alert#cookies)";
      await assert.rejects(clicked, {
        message: `not_actionable: element did not become actionable within 1000ms (${reason})`,
      });
    } else await clicked;
    const { tree } = await target.aria.capture();
    assert.match(tree, isInTheWay ? /"Send"/ : /"Clicked"/);
  });
}

test("a point of a frame that has gone is no other place of the page", async () => {
  const placed = placeInPage(target.cdp, "gone", { x: 5, y: 5 });
  await assert.rejects(placed, /^Error: frame_gone: /);
});
