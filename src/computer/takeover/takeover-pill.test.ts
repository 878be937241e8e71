/*
 * Opens the pill for a window title too long for its first line and checks, in English and
 * Chinese, that the line on how to take over still fits whole. The expected words come from
 * formatPillCopy, so new copy needs no change here while " · " parts it.
 */
import "../../../tests/own-home.ts";
import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { until } from "../../../tests/processes.ts";
import { registerSchemes } from "../../platform/addresses.ts";
import { pages } from "../../platform/browser/pages.ts";
import { defaultSession } from "../../platform/browser/session.ts";
import { formatPillCopy } from "./pill-copy.ts";
import { openTakeoverPill } from "./takeover-pill.ts";

before(() => registerSchemes([{ scheme: "app" }]));
after(() => defaultSession.close());

const SHOWN = `[...documentPictureInPicture.window.document.querySelectorAll("p")].map(
  ({ textContent, scrollWidth, clientWidth }) => ({ textContent, isWhole: scrollWidth <= clientWidth }))`;

test("however an application is called, the creator reads how to take over", async () => {
  const state = {
    mode: "operating",
    targetLabel: "買い物リスト.txt — メモ帳 (2026年12月)",
  } as const;
  const pill = await openTakeoverPill({ ...state, locale: "en" }, () => {});
  const [page] = pages.all();
  for (const locale of ["en", "zh"] as const) {
    pill.update({ ...state, locale });
    const how = formatPillCopy({ ...state, locale })
      .statusText.split(" · ")
      .at(-1);
    const shown = () => page?.run(SHOWN) as Promise<{ textContent: string; isWhole: boolean }[]>;
    // An update returns before the page has run it, so the text is polled for before widths are
    // compared.
    await until(async () => (await shown()).at(-1)?.textContent === how);
    // The first line has to overflow: with a short title the test would prove nothing.
    assert.deepEqual(
      (await shown()).map(({ isWhole }) => isWhole),
      [false, true],
      locale,
    );
  }
  pill.close();
});
