import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync } from "node:fs";
import { writeFile } from "node:fs/promises";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { after, test } from "node:test";
import { WebSocketServer } from "ws";
import { browserProgram } from "../../../tests/browser-program.ts";
import { otherSystem } from "../../../tests/other-system.ts";
import { until } from "../../../tests/processes.ts";
import { home, publish } from "../../../tests/public-web.ts";
import { document } from "../../../tests/upload-site.ts";
import { ensureDisplay } from "../../platform/display.ts";
import { createDeclarativeConnectorAuthAdapter } from "../accounts/connector-sign-in.ts";
import { createProfileManager } from "./profile-manager.ts";

publish("films.example", (_request, response) => {
  response.setHeader("content-type", "text/html");
  response.setHeader("set-cookie", "known=yes; max-age=9999");
  response.end(`<title>Films</title>`);
});

await ensureDisplay();
const program = browserProgram(home);
const profiles = createProfileManager({
  userDataDir: join(home, "Tavren"),
  chromeFinder: { env: { ...process.env, TAVREN_CHROME_PATH: program } },
});
after(() => profiles.dispose());

const accountOf = (accountId: string) =>
  ({ tier: "connector", platform: "films", accountId }) as const;
const allowedDomains = ["*.films.example"];

test("two who want a profile's browser at once get one, and it can be shown and hidden", async () => {
  const request = { profile: accountOf("a"), transport: "chrome-cdp", allowedDomains } as const;
  const [one, other] = await Promise.all([
    profiles.acquireTarget(request),
    profiles.acquireTarget(request),
  ]);
  assert.equal(one, other);
  await one.cdp.navigate("http://films.example/");
  assert.equal(await one.surface.isVisible(), false);
  await one.surface.showForHandoff({ reason: "login_required", bannerKey: "" });
  assert.equal(await one.surface.isVisible(), true);
  await until(() => profiles.managedBrowserPids().size > 1);

  const hidden = await profiles.reconfigureChromeMode(request.profile, "headless-new");
  assert.notEqual(hidden, one);
  assert.equal(await hidden.cdp.currentUrl(), "http://films.example/");
  assert.equal(await hidden.cdp.evaluateInIsolatedWorld("document.cookie"), "known=yes");
  await hidden.close();
  assert.equal(profiles.managedBrowserPids().size, 0);
  await assert.rejects(
    profiles.acquireTarget({ profile: request.profile }),
    /^Error: missing_allowed/,
  );
});

test("a creator who closes a profile's page, but not its browser, gets it again", async () => {
  const request = { profile: accountOf("g"), transport: "chrome-cdp", allowedDomains } as const;
  const { cdp } = await profiles.acquireTarget(request);
  const { targetInfos } = await cdp.send("Target.getTargets");
  await cdp.send("Target.createTarget", { url: "about:blank" });
  const closed = new Promise((resolve) => cdp.onDetached(resolve));
  const page = targetInfos.find(({ type, attached }) => type === "page" && attached);
  await cdp.send("Target.closeTarget", { targetId: page?.targetId ?? "" }).catch(() => {});
  assert.equal(await closed, "root_target_detached");
  const next = await profiles.acquireTarget(request);
  assert.equal(await next.cdp.currentUrl(), "about:blank");
  await next.close();
});

test("a browser for a sign-in by hand ends with its limit, and is known until then", async () => {
  const asked = { profile: accountOf("b"), loginUrl: "http://films.example/" };
  const signingIn = profiles.runUnattachedChromeAuth({ ...asked, timeoutMs: 3000 });
  await until(() => profiles.managedBrowserPids().size > 0);
  const { outcome, userDataDir } = await signingIn;
  assert.equal(outcome, "timed_out");
  assert.ok(existsSync(userDataDir));
  assert.equal(profiles.managedBrowserPids().size, 0);
  const signal = AbortSignal.abort();
  assert.equal((await profiles.runUnattachedChromeAuth({ ...asked, signal })).outcome, "cancelled");
});

test("on a Mac a sign-in by hand goes on when its window is closed, though the browser stays", async () => {
  const asked = { profile: accountOf("g"), loginUrl: "data:text/html,<script>close()</script>" };
  const signal = AbortSignal.abort();
  const { userDataDir } = await profiles.runUnattachedChromeAuth({ ...asked, signal });
  // What the browser notes some seconds after its window has opened.
  const notes = { profile: { last_active_profiles: ["Default"] } };
  await writeFile(join(userDataDir, "Local State"), JSON.stringify(notes));
  using _ = otherSystem("darwin");
  const executablePath = browserProgram(home, 'set -- --keep-alive-for-test "$@"');
  const signedIn = await profiles.runUnattachedChromeAuth({ ...asked, executablePath });
  assert.equal(signedIn.outcome, "closed_by_user");
});

test("a creator who closes the browser in which they should sign in has cancelled", async () => {
  const address = "http://films.example/";
  const urls = { loginUrl: address, uploadEntryUrl: address, accountHomeUrl: address };
  const auth = createDeclarativeConnectorAuthAdapter({
    adapters: { getPublishAdapter: async () => ({ ...document, urls }) },
    getProfiles: () => profiles,
  });
  const transport = "chrome-cdp";
  const signingIn = auth.connectInteractive({ platform: "films", accountId: "f", transport });
  signingIn.catch(() => {});
  const target = await profiles.acquireTarget({
    profile: accountOf("f"),
    transport,
    allowedDomains,
  });
  const waiting = Promise.withResolvers<void>();
  const wait = target.surface.waitForCreatorResolution;
  target.surface.waitForCreatorResolution = (options) => {
    waiting.resolve();
    return wait(options);
  };
  await waiting.promise;
  await target.cdp.send("Browser.close").catch(() => {});
  await assert.rejects(signingIn, /^Error: sign_in_creator_cancelled: /);
});

test("the creator's own browser lends tabs, and stays open", async () => {
  const folder = join(home, "google-chrome");
  const args = ["--headless=new", "--remote-debugging-port=0", `--user-data-dir=${folder}`];
  const browser = spawn(program, args, { stdio: "ignore" });
  await until(() => profiles.live.probeLiveUserBrowser());
  const open = (id: string) =>
    profiles.acquireTarget({
      profile: accountOf(id),
      transport: "live-user-chrome",
      allowedDomains,
    });
  const [one, other] = await Promise.all([open("c"), open("d")]);
  await one.cdp.navigate("http://films.example/");
  assert.equal(await one.cdp.currentTitle(), "Films");
  await assert.rejects(one.cdp.send("Browser.close"), /forbidden_command/);
  assert.deepEqual([...profiles.managedBrowserPids()], []);
  await one.close();
  assert.equal(await other.cdp.currentUrl(), "about:blank");
  await profiles.live.disconnectLiveUserBrowser();
  assert.equal(browser.exitCode, null);
  browser.kill();
  await once(browser, "exit");
});

test("a creator who refuses, or says nothing, is told of as such", async () => {
  const server = new WebSocketServer({ host: "127.0.0.1", port: 0 });
  await once(server, "listening");
  let isSilent = false;
  server.on("connection", (socket) =>
    socket.on("message", (said) => {
      const { id } = JSON.parse(String(said));
      if (!isSilent)
        socket.send(JSON.stringify({ id, error: { code: 1, message: "not allowed" } }));
    }),
  );
  const wsUrl = `ws://127.0.0.1:${(server.address() as AddressInfo).port}/browser`;
  const asked = { profile: accountOf("e"), allowedDomains, wsUrl };
  const attach = (approvalTimeoutMs: number) =>
    profiles.live.attachLiveUserBrowserTarget({ ...asked, approvalTimeoutMs });
  await assert.rejects(attach(60_000), { message: "live_browser_approval_denied: not allowed" });
  isSilent = true;
  const late = "live_browser_approval_timeout: Target.createTarget timed out after 200ms";
  await assert.rejects(attach(200), { message: late });
  const far = profiles.live.attachLiveUserBrowserTarget({
    ...asked,
    wsUrl: "ws://203.0.113.10:1/",
  });
  await assert.rejects(far, /must target loopback/);
  await profiles.live.disconnectLiveUserBrowser();
  server.close();
});

const addresses: [string, string, string | RegExp][] = [
  ["", "*.films.example", "about:blank"],
  ["films.example/a", "*.films.example", "https://films.example/a"],
  ["file:///etc/passwd", "*.films.example", /only http and https/],
  ["http://127.0.0.1:3000/", "*.films.example", /not this computer/],
  ["https://other.example/", "*.films.example", /^Error: disallowed_domain/],
];
for (const [address, domain, expected] of addresses) {
  test(`a tab in the creator's browser that begins at "${address}"`, async () => {
    const checked = profiles.live.validateInitialLiveUrl(address, [domain]);
    if (typeof expected === "string") assert.equal(await checked, expected);
    else await assert.rejects(checked, expected);
  });
}
