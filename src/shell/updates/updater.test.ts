/*
 * Checks how signed notices about the feed are judged and how the updater acts on them, with keys,
 * clock, mirrors and update client all made here. The first tests go from single addresses over
 * the signature to the choice between two mirrors. The last one follows an updater from a failed
 * check through the moved feed to the installation; its steps build on each other through the
 * clock, the client and the stored settings, so their order matters. A second updater then starts
 * from the settings the first one left.
 */
import "../../../tests/own-home.ts";
import assert from "node:assert/strict";
import { generateKeyPairSync, sign } from "node:crypto";
import { EventEmitter } from "node:events";
import { test } from "node:test";
import { workEnded, workStarted } from "../../core/running-work.ts";
import { settings } from "../../core/settings.ts";
import {
  bootstrapSignedText,
  fetchUpdateBootstrap,
  isAllowedDownloadUrl,
  isAllowedFeedBaseUrl,
  MAX_BOOTSTRAP_BYTES,
  readBoundedJson,
  type UpdateBootstrap,
  verifyBootstrap,
} from "./update-bootstrap.ts";
import { createUpdater } from "./updater.ts";

const { publicKey, privateKey } = generateKeyPairSync("ed25519");
const keys = [publicKey];
const ACTIVE = "https://packages.tavren.example/desktop";

function signed(seq: number, feedBaseUrl: string, more: object = {}): UpdateBootstrap {
  const bootstrap = { seq, feedBaseUrl, ...more };
  const text = Buffer.from(bootstrapSignedText(bootstrap));
  return { ...bootstrap, signature: sign(null, text, privateKey).toString("base64") };
}

const bases: [url: string, isAllowed: boolean][] = [
  ["https://a.example/b", true],
  ["https://127.0.0.2:1/b", true],
  ["https://a.example/b/", false],
  ["https://a.example/b?c", false],
  ["https://a.example/b#c", false],
  ["https://user@a.example/b", false],
  ["http://a.example/b", false],
  ["https://LOCALHOST/b", false],
  ["https://x.localhost/b", false],
  ["https://127.1/b", false],
  ["https://[::1]/b", false],
  ["https://0.0.0.0/b", false],
  [`https://a.example/${"b".repeat(2048)}`, false],
  ["", false],
];
for (const [url, isAllowed] of bases) {
  test(`a feed at "${url.slice(0, 40)}"`, () => assert.equal(isAllowedFeedBaseUrl(url), isAllowed));
}

test("only the maker's whole word counts", async () => {
  const good = signed(1, "https://a.example/b", { downloadUrl: "https://a.example/get?x=1" });
  // A field that nobody signed doesn't spoil the notice, but it is left out of the result.
  assert.deepEqual(verifyBootstrap({ ...good, extra: 1 }, keys), good);
  const short = signed(2, "https://a.example/b");
  assert.ok(bootstrapSignedText(short).endsWith("/b\n"));
  assert.deepEqual(verifyBootstrap(short, keys), short);
  const faults = [{ seq: 2 }, { seq: "1" }, { downloadUrl: null }, { downloadUrl: "" }];
  const signatures = [{ signature: "" }, { signature: good.signature.slice(4) }];
  // The faults are laid over a notice that was good. Taking away downloadUrl is one too, although
  // the field is optional: this notice was signed with it.
  for (const fault of [...faults, ...signatures, { downloadUrl: undefined }]) {
    assert.equal(verifyBootstrap({ ...good, ...fault }, keys), null, JSON.stringify(fault));
  }
  assert.equal(verifyBootstrap(good, []), null);
  assert.equal(isAllowedDownloadUrl("https://a.example/get?x#y"), false);

  // The two quotes count as well, so this text has exactly the largest size allowed; one space
  // more has to be refused.
  const full = `"${"x".repeat(MAX_BOOTSTRAP_BYTES - 2)}"`;
  const read = (text: string) => readBoundedJson(new Response(text), MAX_BOOTSTRAP_BYTES);
  assert.equal(await read(full), full.slice(1, -1));
  await assert.rejects(read(`${full} `), /exceeded size limit/);
});

test("a mirror that names another feed decides at once; else the latest word does", async () => {
  async function race(first: object, second: object | "silent", minSeq = 1) {
    const lines: string[] = [];
    const found = await fetchUpdateBootstrap({
      urls: ["https://one.example/b", "https://two.example/b"],
      keys,
      currentFeedBase: ACTIVE,
      minSeq,
      log: (line) => lines.push(line),
      timeoutMs: 30_000,
      async fetch(url, { signal }) {
        if (url.includes("one")) return Response.json(first);
        if (second !== "silent") return Response.json(second);
        return new Promise((_, reject) =>
          signal?.addEventListener("abort", () => reject(new Error("ended"))),
        );
      },
    });
    return [found?.seq ?? null, ...lines];
  }
  const [here, there] = [signed(5, ACTIVE), signed(4, "https://new.example/desktop")];
  // In the second race seq 4 wins over 5 because it names another feed; between two notices for
  // the active feed, 7 wins over 5. Once 5 is the lowest seq allowed, 4 no longer counts, and it
  // drops out without a log line, unlike a notice that can't be verified.
  assert.deepEqual(await race(there, "silent"), [4]);
  assert.deepEqual(await race(here, there), [4]);
  assert.deepEqual(await race(here, signed(7, ACTIVE)), [7]);
  assert.deepEqual(await race(there, here, 5), [5]);
  assert.deepEqual(await race({}, there, 5), [null, "bootstrap one.example failed verification"]);
});

/** An update client whose feed answers at some places only. */
class Client extends EventEmitter {
  feeds: string[] = [];
  good = "";
  checks = 0;
  quits = 0;
  setFeed(url: string) {
    this.feeds.push(url);
  }
  async check() {
    this.checks++;
    this.emit("checking-for-update");
    if (this.good && this.feeds.at(-1)?.startsWith(this.good)) {
      this.emit("update-available", "9.0.0");
      return;
    }
    const fault = new Error("no such feed");
    // The updater takes the state from the event and only the fact of failure from the rejection,
    // so both are needed.
    this.emit("error", fault);
    throw fault;
  }
  quitAndInstall() {
    this.quits++;
  }
}

test("a failed check looks where the feed has moved to, and the next start remembers", async () => {
  const client = new Client();
  let now = 1000;
  let asked = 0;
  const moved = signed(3, "https://new.example/desktop");
  const options = {
    client,
    bootstrapKeys: keys,
    bootstrapUrls: ["https://one.example/b"],
    bootstrapFetch: async () => {
      asked++;
      return asked === 1 ? new Response("", { status: 500 }) : Response.json(moved);
    },
    now: () => now,
  };
  const unused = async () => assert.fail("only the mirrors are asked");
  const updater = createUpdater(unused, options);
  const states: string[] = [];
  updater.onChange(({ status }) => states.push(status));
  // Two checks at once share one run. The mirror's answer of 500 gives no new feed, so the client
  // isn't asked a second time.
  const both = await Promise.all([updater.check(), updater.check()]);
  assert.deepEqual([client.checks, both[1]?.error], [1, "no such feed"]);
  // The mirrors were asked at 1,000. At 31,000 only 30,000 of the 60,000 ms have passed for which
  // they are left alone, so the failed check ends there.
  now += 30_000;
  await updater.check();
  assert.equal(asked, 1);

  // At 61,000 the wait is just over, since exactly 60,000 ms is enough. The check fails on the old
  // feed, finds the new one and succeeds in the same call.
  now += 30_000;
  client.good = "https://new.example/desktop/";
  assert.equal((await updater.check()).status, "available");
  assert.equal(settings().get().updateBootstrap?.seq, 3);
  assert.equal(settings().get().lastUpdateCheckAt, now);

  client.emit("download-progress", { percent: 1, transferred: 1, total: 100, bytesPerSecond: 1 });
  const { checks } = client;
  assert.equal((await updater.check()).progress?.total, 100);
  await assert.rejects(updater.install(), /no update downloaded/);
  client.emit("update-downloaded", "9.0.0");
  // Strict equality also demands that progress and error are gone, not just undefined. checkedAt
  // stems from the failure on the old feed, as an available update doesn't set it.
  assert.deepEqual(updater.getState(), {
    status: "downloaded",
    channel: "stable",
    version: "9.0.0",
    checkedAt: 61_000,
  });
  await updater.check();
  assert.equal(client.checks, checks);
  workStarted(1, "film", "export"); // there is no window in which to ask
  await updater.install();
  workEnded(1, "film");
  assert.equal(client.quits, 1);

  const next = new Client();
  createUpdater(unused, { ...options, client: next });
  assert.match(next.feeds[0] ?? "", /^https:\/\/new\.example\/desktop\/(linux|mac|win)$/);
  const off = createUpdater(unused, { ...options, client: null });
  assert.deepEqual(await off.check(), { status: "disabled", channel: "stable" });
});
