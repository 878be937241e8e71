/*
 * Runs the start-up language step under several desktop environments and checks which locale
 * `FC_LANG` holds afterwards, or that an English desktop leaves it unset.
 */
import "../../tests/own-home.ts";
import assert from "node:assert/strict";
import { test } from "node:test";
import { startInStoredLanguage } from "./stored-language.ts";

const desktops: [variables: NodeJS.ProcessEnv, letters: string | undefined][] = [
  [{ LANG: "en_US.UTF-8", LANGUAGE: "zh_CN:en" }, "zh_CN"],
  [{ LANG: "ko_KR.EUC-KR" }, "ko_KR"], // browsers are told another locale than this one
  [{ LANG: "en_US.UTF-8", LC_CTYPE: "zh_CN.UTF-8" }, undefined],
  [{ LANG: "ja_JP.UTF-8", FC_LANG: "zh_TW" }, "zh_TW"],
];
for (const [variables, letters] of desktops) {
  test(`letters have the forms of ${letters} with ${JSON.stringify(variables)}`, (t) => {
    const { env } = process;
    t.after(() => {
      process.env = env;
    });
    // The case works on a copy, so putting the old object back also drops the `FC_LANG` that the
    // call wrote.
    process.env = { ...env, ...variables };
    startInStoredLanguage();
    assert.equal(process.env.FC_LANG, letters);
  });
}
