/*
 * With a locale whose character set is not UTF-8, letters must come from C.UTF-8 while LANGUAGE
 * keeps the zh_CN found in LANG.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { utf8Env } from "./utf8-env.ts";

test("letters and words stay those of the user's country where its character set lacks others", async (t) => {
  const { LANG } = process.env;
  t.after(() => {
    process.env.LANG = LANG;
  });
  process.env.LANG = "zh_CN.GB18030";
  const { LC_ALL, LANGUAGE, FC_LANG } = await utf8Env();
  assert.deepEqual([LC_ALL, LANGUAGE, FC_LANG], ["C.UTF-8", "zh_CN", "zh_CN"]);
});
