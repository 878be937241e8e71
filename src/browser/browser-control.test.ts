/*
 * Runs the browser control service end to end against a stand-up film site, from signing an
 * account in, through publishing, to disconnecting it. The tests share one service, one site and
 * one folder, so their order matters: the account connected in the second test is the one that the
 * next two publish with and the fifth disconnects. Switches on the site change its behaviour for
 * one step and are put back afterwards, because later steps use the same site. The last test
 * disposes of the service, so nothing that needs it can follow.
 */
import assert from "node:assert/strict";
import { createHash, randomBytes } from "node:crypto";
import { existsSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { after, test } from "node:test";
import { until } from "../../tests/processes.ts";
import { home } from "../../tests/public-web.ts";
import { DRAFT_ID, manifestUrl, openUploadSite, site, siteKey } from "../../tests/upload-site.ts";
import { pages } from "../platform/browser/pages.ts";
import { defaultSession } from "../platform/browser/session.ts";
import { closePartitions } from "../platform/guests/partition.ts";
import { publicKeyFrom } from "../shell/maker-signature.ts";
import { createBrowserControlService } from "./browser-control.ts";
import type { PublishRequest } from "./publishing/publish-request.ts";

openUploadSite();
const userDataDir = join(home, "Tavren");
/**
 * The keys serve as asset ids and as file names in the home folder, which is how resolveAssetPaths
 * below finds them. The bytes are random, so a digest that matches on the site shows that exactly
 * this file arrived.
 */
const media: Record<string, Buffer> = { film: randomBytes(300_000), cover: randomBytes(2000) };
for (const [name, bytes] of Object.entries(media)) writeFileSync(join(home, name), bytes);
const digestOf = (name: string) =>
  createHash("sha256")
    .update(media[name] ?? "")
    .digest("hex");

const control = createBrowserControlService({
  userDataDir,
  adapterStoreOptions: {
    keys: [publicKeyFrom(siteKey) ?? assert.fail()],
    manifestUrl,
    fetchImpl: (url, init) => defaultSession.fetch(url, { ...init, credentials: "omit" }),
  },
  resolveAssetPaths: async (_project, _session, ids) => ids.map((id) => ({ path: join(home, id) })),
});
const { workbench, profiles, publishRunner } = control;
const { accounts } = profiles;
// The last test has already disposed of the service, so its dispose has to bear a second call.
// Partitions and the default session close after it.
after(async () => {
  await control.dispose();
  await closePartitions();
  await defaultSession.close();
});

/** What accounts have on the disk: browsers keep what they fetched in a folder of the system's. */
const left = () =>
  [userDataDir, join(home, "cache", "Tavren")].flatMap((folder) =>
    readdirSync(join(folder, "partitions", "kept")),
  );
/**
 * Compares the whole address, so a page that has a query or a fragment after the path does not
 * count.
 */
const shownAt = (path: string) =>
  until(() => pages.all().find((page) => page.getURL() === `https://films.example${path}`));
/**
 * Expects a connectAccount that has been started but not awaited, since it is that call which
 * opens the login page. The form is sent only once the handoff is active and the form is visible.
 * The caller then awaits the connection itself.
 */
async function signIn() {
  const page = await shownAt("/login");
  await until(() => workbench.handoffState().active);
  await until(() => page.run('document.querySelector("form")?.checkVisibility()'));
  await page.run('document.querySelector("form").requestSubmit()');
}

/**
 * Each text needs some tidying before it fits the site: decomposed accents, an emoji, a line
 * break, a full-width hash sign, a space within a tag and an empty tag. The second test shows what
 * becomes of them.
 */
const request: PublishRequest = {
  platform: "made_films",
  intent: "publish",
  videoAssetId: "film",
  title: " Á lighthouse at séa🌊, and more ".normalize("NFD"), // as Macs write it
  description: "Filmed\r\nfrom the pier.",
  tags: ["#New Year", " ＃海 ", ""],
  authContext: { projectId: "p", sessionId: "s" },
};
/**
 * Shared by every call of publish and never emptied. The second test can compare the whole list
 * only because no earlier test publishes.
 */
const phases: string[] = [];
const publish = (more: Partial<PublishRequest> = {}) =>
  publishRunner.run(
    { ...request, ...more },
    ({ phase }) => phases.at(-1) !== phase && phases.push(phase),
    AbortSignal.timeout(120_000),
  );

test("a sign-in that is cancelled leaves nothing behind", async () => {
  assert.equal(await control.adapters.refreshNow(), true);
  const connecting = accounts.connectAccount("made_films");
  // The rejection is asserted further down. Until then this handler keeps Node from ending the run
  // over an unhandled rejection.
  connecting.catch(() => {});
  await shownAt("/login");
  await until(() => workbench.handoffState().active);
  workbench.resolveHandoff("cancel");
  await assert.rejects(connecting, /^Error: sign_in_creator_cancelled: /);
  assert.deepEqual(await accounts.listAccounts(), []);
  assert.deepEqual(left(), []);
});

test("a connected account gets a film, with all that belongs to it", async () => {
  const connecting = accounts.connectAccount("made_films");
  await signIn();
  // The id and the two times differ from run to run, so they are taken out and the rest is
  // compared exactly.
  const { accountId, createdAt, lastVerifiedAt, ...account } = await connecting;
  assert.deepEqual(account, {
    platform: "made_films",
    displayName: "Mara",
    handle: "@mara",
    transport: "electron",
    status: "connected",
  });
  assert.equal(workbench.handoffState().active, false);
  await workbench.openForAccount(accountId);
  const opened = workbench.handoffState();
  // Gives false when no handoff is active, which fails the comparison, and lets the type checker
  // see that a reason exists.
  assert.equal(opened.active && opened.reason, "manual_review_handoff");
  workbench.resolveHandoff("cancel");

  // The request names no account, yet the result has to carry the id of the one just connected.
  const posted = await publish({ coverAssetId: "cover", visibility: "private" });
  assert.deepEqual(posted, {
    outcome: "published",
    effectiveIntent: "publish",
    platform: "made_films",
    accountId,
    accountName: "Mara",
    postId: "1",
    shareUrl: "https://films.example/film/1",
  });
  assert.deepEqual(site.films, [{ sha256: digestOf("film"), cover: digestOf("cover") }]);
  const [post] = site.posts;
  // The title comes out composed and cut: the emoji and all that follows it are gone, as is the
  // space in front.
  assert.equal(post?.title, "Á lighthouse at séa");
  // The line break in the description vanishes, which joins "Filmed" and "from". The tags follow
  // in the text, each after one whitespace character: "#New Year" becomes "#NewYear", the
  // full-width sign becomes a plain one, and the empty tag is dropped.
  assert.match(post?.text ?? "", /^Filmedfrom the pier\.\s#NewYear\s#海$/);
  assert.deepEqual(post?.tags, ["NewYear", "海"]);
  assert.equal(post?.who, "Only me");
  assert.deepEqual(phases, [
    "initializing",
    "authenticating",
    "uploading_video",
    "uploading_cover",
    "filling_form",
    "verifying_consistency",
    "submitting",
    "completed",
  ]);
  const file = readFileSync(join(userDataDir, "connectors", "accounts.json"), "utf8");
  assert.equal(JSON.parse(file).accounts[0].accountId, accountId);
});

test("a film that is written over while a platform gets it says so, and nothing is posted", async () => {
  const posted = site.posts.length;
  const film = join(home, "film");
  const size = 30_000_000; // more than is on its way at a time
  writeFileSync(film, randomBytes(size));
  // The flag "r+" writes over the file in place without emptying it first. The length therefore
  // stays at 30,000,000 bytes, and a check of the size alone would not notice the change.
  site.whenFilmComes = () => writeFileSync(film, randomBytes(size), { flag: "r+" });
  const why = "video_upload_failed: film changed while it was read: try again";
  await assert.rejects(publish(), { message: why });
  site.whenFilmComes = () => {};
  // Later tests publish this asset again, so the small film goes back in place.
  writeFileSync(film, media.film ?? "");
  assert.equal(site.posts.length, posted);
});

test("a draft waits out a check, and a form that was changed waits for the creator", async () => {
  site.checksUpload = true;
  const drafting = publish({ intent: "draft" });
  // The upload page may be there before its check is, so the page is looked up again on each try
  // until it holds the element.
  const check = await until(async () => {
    const page = await shownAt("/upload");
    return (await page.run('!!document.querySelector("#check")')) ? page : undefined;
  });
  await until(() => workbench.handoffState().active);
  await check.run('document.querySelector("#check").click()');
  const { outcome: saved, draftId } = await drafting;
  assert.deepEqual([saved, draftId], ["draft_saved", DRAFT_ID]);
  assert.equal(site.posts.at(-1)?.kind, "draft");

  site.checksUpload = false;
  site.changesTitle = true;
  // Counted after the draft was posted. The mismatches and the abort that follow must leave this
  // number as it is.
  const sent = site.posts.length;
  const { outcome, mismatchedFields } = await publish();
  assert.deepEqual([outcome, mismatchedFields], ["handed_off_due_to_mismatch", ["title"]]);
  assert.equal(site.posts.length, sent);
  // Looking after the account leaves the form where it is.
  const [account] = await accounts.listAccounts();
  assert.equal((await accounts.verifyAccount(account?.accountId ?? "")).status, "connected");
  // "Buy now" is what the site put in place of the title. Finding it still there shows that
  // verifying the account neither reloaded nor refilled the page that waits for the creator.
  assert.equal(await (await shownAt("/upload")).run("heading.value"), "Buy now");
  workbench.resolveHandoff("cancel");
  site.changesTitle = false;

  // The site has no field for a later time, and "My friends" is found first in the box around all
  // choices. What is posted can't be taken back.
  const hidden = await publish({ visibility: "friends", scheduledAt: "2027-01-05 18:00" });
  assert.deepEqual(hidden.mismatchedFields, ["visibility", "scheduledAt"]);
  workbench.resolveHandoff("cancel");

  // Aborts at the phase before "submitting", the last point at which nothing has been sent. The
  // run then rejects with an AbortError, no handoff stays open and the number of posts is
  // unchanged.
  const over = new AbortController();
  const stopped = publishRunner.run(
    request,
    ({ phase }) => phase === "verifying_consistency" && over.abort(),
    over.signal,
  );
  await assert.rejects(stopped, { name: "AbortError" });
  assert.equal(workbench.handoffState().active, false);
  assert.equal(site.posts.length, sent);

  site.rejects = "too long";
  await assert.rejects(publish(), /^Error: platform_submit_rejected: too long$/);
  site.rejects = "";

  // Here the post reaches the site but no answer comes back. Aborting at that point gives a
  // message about the response that was awaited, not the plain AbortError of a run stopped before
  // it submitted.
  site.isSilent = true;
  const late = new AbortController();
  const posting = publishRunner.run(request, () => {}, late.signal);
  posting.catch(() => {});
  // Read in the same turn in which the run was started, before the site can have received its
  // post.
  const known = site.posts.length;
  await until(() => site.posts.length > known);
  late.abort();
  await assert.rejects(posting, { message: "cancelled: waitForResponse aborted" });
  site.isSilent = false;
});

test("an account that is disconnected in an upload ends it, and leaves nothing on this computer", async () => {
  const [account] = await accounts.listAccounts();
  const uploads = Promise.withResolvers<void>();
  // Progress beyond a tenth is the sign that the run is well under way, so the disconnection hits
  // a live upload and not one that has yet to start.
  const uploading = publishRunner.run(
    request,
    ({ fraction }) => fraction > 0.1 && uploads.resolve(),
    AbortSignal.timeout(60_000),
  );
  uploading.catch(() => {});
  await uploads.promise;
  await accounts.disconnectAccount(account?.accountId ?? "");
  // The upload fails because its page is closed under it, hence target_closed and not an abort.
  await assert.rejects(uploading, /^Error: target_closed: /);
  assert.deepEqual(await accounts.listAccounts(), []);
  assert.deepEqual(left(), []);
  assert.equal(
    existsSync(profiles.getConnectorProfileDir("made_films", account?.accountId ?? "")),
    false,
  );
});

test("accounts that are connected at once both are", async () => {
  // With this on, both connections finish without signIn being called, so neither has to wait for
  // a form to be sent.
  site.signsInByPhone = true;
  await Promise.all([accounts.connectAccount("made_films"), accounts.connectAccount("made_films")]);
  site.signsInByPhone = false;
  assert.equal((await accounts.listAccounts()).length, 2);
  // Disconnecting both also empties the partition folders, which the next test expects to find
  // empty at its end.
  for (const { accountId } of await accounts.listAccounts()) {
    await accounts.disconnectAccount(accountId);
  }
});

test("a studio that quits during a sign-in leaves nothing of it", async () => {
  const connecting = accounts.connectAccount("made_films");
  connecting.catch(() => {});
  await shownAt("/login");
  await until(() => workbench.handoffState().active);
  await control.dispose();
  // Checked before the connection is awaited, so dispose must itself have removed the half-made
  // account's data by the time it resolves.
  assert.deepEqual(left(), []);
  await assert.rejects(connecting);
});
