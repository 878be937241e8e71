import assert from "node:assert/strict";
import { test } from "node:test";
import { LOCALES } from "./locales.ts";
import { SHELL_MESSAGES } from "./shell-messages.ts";

/** What a translation must hold just as the English text does, in any order. */
const fixedParts = (text: string) => text.match(/\{\w*\}|Tavren|Chromium|…$/g)?.sort();

for (const locale of LOCALES) {
  test(`the ${locale} texts follow the English ones`, () => {
    const english = Object.entries(SHELL_MESSAGES.en).map(([key, text]) => [key, fixedParts(text)]);
    const translated = Object.entries(SHELL_MESSAGES[locale]);
    assert.deepEqual(
      translated.map(([key, text]) => [key, fixedParts(text)]),
      english,
    );
  });
}
