/*
 * Checks what survives of a damaged settings file, and when a change of language is announced.
 * Each row is written as raw text, opened through the store and then updated, and the file is
 * compared before and after that write. The language test keeps its choice in a variable and has a
 * fixed system tag, so it touches no file.
 */
import assert from "node:assert/strict";
import { mkdtempDisposable, readFile, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { JsonStore } from "./json-store.ts";
import type { Locale } from "./locales.ts";
import { languageSetting, SettingsSchema } from "./settings.ts";

const lock = {
  error: "app_update_required",
  min: "2",
  latest: null,
  download: "",
  refusedVersion: "1",
};

/**
 * Name, file text and what is kept. A bad language, telemetry, model choice or feed is dropped
 * alone, while a bad `models` or `updateRequired` loses the whole file: "prefetch": "yes" takes a
 * valid "ja" with it.
 */
const files: [string, string, object][] = [
  ["an unknown language", '{"language":"fr","models":{}}', { models: {} }],
  ["a short install id", '{"telemetry":{"installId":"a b"},"language":"ja"}', { language: "ja" }],
  ["a bad model choice", '{"agentModels":{"imageModelId":1},"language":"ko"}', { language: "ko" }],
  ["a bad feed", '{"updateBootstrap":{"seq":0},"language":"es"}', { language: "es" }],
  ["a bad flag", '{"models":{"prefetch":"yes"},"language":"ja"}', {}],
  ["half an update lock", '{"updateRequired":{"min":"2"},"language":"ja"}', {}],
  ["a whole update lock", JSON.stringify({ updateRequired: lock }), { updateRequired: lock }],
  ["an unknown key", '{"colour":"red","language":"zh-TW"}', { language: "zh-TW" }],
  [
    "a prototype",
    '{"__proto__":{"language":"ja"},"models":{"__proto__":{"prefetch":false}}}',
    { models: {} },
  ],
  ["a list", "[1]", {}],
  ["half a file", '{"language":"j', {}],
];
for (const [what, text, kept] of files) {
  test(`settings with ${what}: the next write keeps ${JSON.stringify(kept)}`, async () => {
    await using temp = await mkdtempDisposable(join(tmpdir(), "settings-"));
    const file = join(temp.path, "settings.json");
    await writeFile(file, text);
    const store = new JsonStore(file, SettingsSchema, {});
    assert.equal(store.get().language, "language" in kept ? kept.language : undefined);
    // Opening and reading leave even a broken file as it was; only the update replaces it.
    assert.equal(await readFile(file, "utf8"), text);
    store.update({ lastUpdateCheckAt: 1 });
    assert.deepEqual(JSON.parse(await readFile(file, "utf8")), { ...kept, lastUpdateCheckAt: 1 });
  });
}

test("the language is told only when it changes", () => {
  let stored: unknown;
  const told: string[] = [];
  const write = (locale: Locale) => {
    stored = locale;
  };
  const language = languageSetting({ read: () => stored, write }, () => "zh_Hant_TW");
  const end = language.onChange((locale) => told.push(locale));
  // Nothing is stored yet, so the system's "zh_Hant_TW" decides.
  assert.equal(language.get(), "zh-TW");

  language.choose("zh-TW");
  // The choice is stored though it equals the system's language, so it holds if that changes
  // later; nobody is told, as the language in use stays the same.
  assert.equal(stored, "zh-TW");
  assert.deepEqual(told, []);

  language.choose("ja");
  // Ends before "ko" is chosen, so only "ja" is heard.
  end();
  language.choose("ko");
  assert.equal(language.get(), "ko");
  assert.deepEqual(told, ["ja"]);
});
