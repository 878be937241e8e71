/*
 * Tests the Account Window with real windows and a small served page. The first two tests share
 * one workbench, and each ends with no handoff active, so the next starts clean. They act as the
 * creator would, in the bar or by closing the window, and read the answer back from the surface.
 * The last two check the bar alone: its layout and how its links are parsed.
 */
import assert from "node:assert/strict";
import { after, test } from "node:test";
import { until } from "../../../tests/processes.ts";
import { publish } from "../../../tests/public-web.ts";
import { LOCALES } from "../../core/locales.ts";
import { shellText } from "../../core/shell-messages.ts";
import { defaultSession } from "../../platform/browser/session.ts";
import { allWindows, Window } from "../../platform/browser/windows.ts";
import { closePartitions } from "../../platform/guests/partition.ts";
import { BrowserWorkbench } from "./browser-workbench.ts";
import { MINIMUM } from "./guest-window.ts";
import {
  bannerKeyToShellKey,
  buildWorkbenchBarDataUrl,
  localizedPlatformName,
  parseWorkbenchBarActionUrl,
} from "./top-bar.ts";

// The green background lets a single pixel prove that the page is drawn, and the focused field
// receives the key press.
publish("creator.example", (_request, response) => {
  response.setHeader("content-type", "text/html");
  response.end(`<title>Home</title><body style="background: rgb(0, 200, 0)"><input autofocus>`);
});
/**
 * The language is fixed because the bar's words are compared in full.
 */
const workbench = new BrowserWorkbench({ getLocale: () => "zh" });
after(async () => {
  await workbench.dispose();
  await closePartitions();
  await defaultSession.close();
});

test("the window shows an account's page below its bar, and its links and its end are answers", async () => {
  const profile = { tier: "connector", platform: "douyin", accountId: "acc_1" } as const;
  const view = await workbench.acquirePageView({
    profile,
    partition: "persist:connector:douyin:acc_1",
    purposeLabel: "Mara <b>\ud83c",
  });
  const { contents, surface, disposeView } = view;
  await contents.loadURL("https://creator.example/");
  // Getting a page opens no window; that takes a call to show it.
  assert.deepEqual(allWindows(), []);

  const timeoutMs = 60_000;
  // The window exists before its bar has loaded. Until then the script may fail, which counts as
  // not yet.
  const shown = async () => {
    await surface.showForHandoff({ reason: "login_required", bannerKey: "" });
    const window = await until(() => allWindows()[0]);
    await until(() =>
      window.page.run('document.querySelector("a")?.checkVisibility()').catch(() => false),
    );
    return window;
  };
  const window = await shown();
  const bar = 'document.body.innerText.replace(/\\s+/g, " ").trim()';
  // The label's markup must come out as plain text, and its lone surrogate half as the replacement
  // character U+FFFD.
  const said = "抖音 · Mara <b>\ufffd 请在下方登录你的账号，然后点击“完成并继续”。 完成并继续 取消";
  assert.equal(await window.page.run(bar), said);
  const { debugger: host } = await window.page.ready;
  await until(async () => {
    const { data } = await host.call("Page.captureScreenshot", { format: "png" });
    const picture = (await import("sharp")).default(Buffer.from(data, "base64")).removeAlpha();
    const place = { left: 300, top: 300, width: 1, height: 1 };
    // Index 1 is the green channel, which is 200 once the page's rgb(0, 200, 0) is drawn at that
    // point.
    return (await picture.extract(place).raw().toBuffer())[1] === 200;
  });

  // Who sees the caret writes at once.
  await host.call("Input.dispatchKeyEvent", { type: "keyDown", key: "a", text: "a" });
  // The key went to the window, yet the page's own field holds it, so showing the page also gave
  // it the focus.
  await until(async () => (await contents.run("document.activeElement.value")) === "a");

  const confirmed = surface.waitForCreatorResolution({ timeoutMs });
  await window.page.run('document.querySelector("a").click()');
  assert.equal(await confirmed, "creator_confirmed");
  // Confirming leaves the page on screen. Closing the window, as below, counts as a cancel and
  // hides it.
  assert.equal(surface.isVisible(), true);
  const cancelled = surface.waitForCreatorResolution({ timeoutMs });
  await window.close();
  assert.equal(await cancelled, "creator_cancelled");
  assert.equal(surface.isVisible(), false);
  // The page has outlived its window.
  assert.equal(await contents.run("document.title"), "Home");

  await surface.showForHandoff({ reason: "manual_review_handoff", bannerKey: "" });
  const opened = await until(() => allWindows()[0]);
  // No film was set for this page, so a manual review has no banner text and no done link, just
  // the cancel.
  await until(() => opened.page.run(`${bar} === "抖音 · Mara <b>\ufffd 取消"`).catch(() => false));

  await shown();
  const waiting = surface.waitForCreatorResolution({ timeoutMs });
  // Disposing of a page ends a running wait as a cancel, long before the timeout.
  await disposeView?.();
  assert.equal(await waiting, "creator_cancelled");
  assert.deepEqual(workbench.handoffState(), { active: false });
});

test("pages that need the creator at once are shown one after the other", async () => {
  const [first, second] = await Promise.all(
    ["acc_2", "acc_3"].map(async (accountId) => {
      const profile = { tier: "connector", platform: "douyin", accountId } as const;
      const partition = `persist:connector:douyin:${accountId}`;
      const { surface } = await workbench.acquirePageView({ profile, partition });
      // With a film set, a manual review counts as asking too, which the end of this test needs.
      workbench.setEntryContext(profile, { videoAssetId: "film" });
      return surface;
    }),
  );
  assert.ok(first && second);
  const ask = async (surface: typeof first) => {
    await surface.showForHandoff({ reason: "login_required", bannerKey: "" });
    // The promise is wrapped in an object, since an async function that returned it bare would not
    // settle before the answer.
    return { answer: surface.waitForCreatorResolution({ timeoutMs: 60_000 }) };
  };
  const one = await ask(first);
  const other = await ask(second);
  // The later request took the window over, while the first page goes on asking behind it.
  assert.equal(first.isVisible(), false);
  // Without a target the answer goes to the page that is shown, here the second, and cancelling it
  // brings the first back.
  workbench.resolveHandoff("cancel");
  assert.equal(await other.answer, "creator_cancelled");
  assert.equal(first.isVisible(), true);
  workbench.resolveHandoff("confirm");
  assert.equal(await one.answer, "creator_confirmed");
  await first.hideToBackground();
  assert.deepEqual(workbench.handoffState(), { active: false });

  // For a form that is filled in nobody waits but the creator.
  for (const surface of [first, second]) {
    // The second page is shown last, so it is the first to be cancelled, and no wait is running
    // for either.
    await surface.showForHandoff({ reason: "manual_review_handoff", bannerKey: "" });
  }
  workbench.resolveHandoff("cancel");
  assert.equal(first.isVisible(), true);
  workbench.resolveHandoff("cancel");
  assert.deepEqual(workbench.handoffState(), { active: false });
});

test("all that the bar asks for can be read in the narrowest window, in every language", async () => {
  const window = new Window(MINIMUM);
  for (const locale of LOCALES) {
    const bar = {
      title: "",
      platformLabel: localizedPlatformName("weixin_channels", locale),
      accountLabel: "María-José Fernández",
      bannerText: shellText(locale, "workbench.reviewBanner"),
      doneLabel: shellText(locale, "workbench.done"),
      cancelLabel: shellText(locale, "workbench.cancel"),
      showDoneButton: true,
    };
    await window.page.loadURL(buildWorkbenchBarDataUrl(bar));
    // Text that doesn't fit makes the scroll size larger than the client size, in width or in
    // height.
    const isWhole = `(({ scrollWidth, clientWidth, scrollHeight, clientHeight }) =>
      scrollWidth <= clientWidth && scrollHeight <= clientHeight)(document.querySelector("span"))`;
    assert.equal(await window.page.run(isWhole), true, locale);
  }
  await window.destroy();
});

test("only the bar's own links are answers, and a reason has its words", () => {
  const origin = "https://account-window.invalid";
  // One good link, then a path with a slash at its end, a host that only begins like the right
  // one, and an action that doesn't exist.
  const said = [
    `${origin}/action?do=confirm`,
    `${origin}/action/?do=confirm`,
    `${origin}.example/action?do=cancel`,
    `${origin}/action?do=all`,
  ];
  assert.deepEqual(said.map(parseWorkbenchBarActionUrl), ["confirm", null, null, null]);
  const reasons = ["passkey_webauthn", "form_mismatch", "manual_review_handoff", "two_factor_auth"];
  const keys = ["signIn", "mismatch", "review", "verify"].map((name) => `workbench.${name}Banner`);
  // With an empty key, the reason alone chooses the words.
  assert.deepEqual(
    reasons.map((reason) => bannerKeyToShellKey("", reason)),
    keys,
  );
});
