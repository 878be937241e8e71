/*
 * Checks that the languages hold the same keys and markup, and how t falls back and fills in
 * values. The tests share the module's catalogs and missingKeys, so their order counts: the
 * fallback test expects no missing key at its start and leaves three behind. The fill-in cases
 * rely on t giving back a key that has no text, and so come after it.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { CATALOGS, missingKeys, registerMessages, t } from "./messages.ts";

test("every language has a text for every key, with the same markup", () => {
  // Tags, placeholders in braces and an ellipsis at the very end, in the order they appear, so a
  // translation must keep that order too.
  const markup = (text: string) => text.match(/<[^>]*>|\{\w*\}|…$/g) ?? [];
  const english = [...(CATALOGS.get("en") ?? [])];
  assert.deepEqual([...CATALOGS.keys()], ["zh", "en", "zh-TW", "ja", "ko", "es"]);
  for (const [locale, catalog] of CATALOGS) {
    assert.deepEqual([...catalog.keys()], [...english.map(([key]) => key)], locale);
    for (const [key, text] of english) {
      const translated = catalog.get(key) ?? "";
      assert.ok(translated.trim(), `${locale} ${key}`);
      assert.deepEqual(markup(translated), markup(text), `${locale} ${key}`);
    }
  }
});

test("texts come in Chinese, then in English, then as their key", () => {
  assert.equal(t("engine.mediaPlaceholderTip"), "选中后可 AI 生成<br/>或上传图片 / 视频");
  assert.equal(missingKeys.size, 0);

  registerMessages("en", { "test.english": "Only here" });
  assert.equal(t("test.english"), "Only here");
  assert.equal(t("common.dissolve"), "common.dissolve");
  assert.equal(t("constructor"), "constructor");
  assert.deepEqual([...missingKeys], ["test.english", "common.dissolve", "constructor"]);
});

const filled: [string, Parameters<typeof t>[1], string][] = [
  ["{count} of {all}", { count: 0, all: true }, "0 of true"],
  ["{a} {b} {c-d} {toString}", { a: null, "c-d": 1 }, "{a} {b} {c-d} {toString}"],
  ["{price}", { price: "$& {price}" }, "$& {price}"],
  ["{price}", undefined, "{price}"],
];
for (const [key, vars, text] of filled) {
  test(`'${key}' becomes '${text}'`, () => assert.equal(t(key, vars), text));
}
