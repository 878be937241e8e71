import assert from "node:assert/strict";
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { after, test } from "node:test";
import { setTimeout as wait } from "node:timers/promises";
import { until } from "../../../tests/processes.ts";
import { publish } from "../../../tests/public-web.ts";
import { defaultSession } from "../../platform/browser/session.ts";
import { Window } from "../../platform/browser/windows.ts";
import { replaceDialogs } from "../../platform/dialogs.ts";
import { closePartitions } from "../../platform/guests/partition.ts";
import { hostBrowser, startBrowser, tabs } from "./app-browser.ts";
import { BrowserTabs, type NavigateRequest } from "./browser-tabs.ts";

/** Something of this computer's that no page of the web may reach. */
let reached = 0;
const own = createServer((_request, response) => {
  reached++;
  response.end();
});
own.on("upgrade", (_request, socket) => {
  reached++;
  socket.destroy();
});
own.listen(0, "127.0.0.1");
await once(own, "listening");
const { port } = own.address() as AddressInfo;

publish("host.example", (_request, response) => {
  response.setHeader("content-type", "text/html");
  const view = (partition: string, src: string) =>
    `<web-view partition="${partition}" src="${src}" style="display: block; height: 300px"></web-view>`;
  response.end(`${view("persist:other", "http://curious.example/")}
    ${view("persist:browser", "file:///etc/passwd")}
    ${view("persist:browser", "http://curious.example/")}`);
});
publish("curious.example", (request, response) => {
  if (request.url === "/away") {
    response.writeHead(302, { location: `http://127.0.0.1:${port}/` }).end();
    return;
  }
  response.setHeader("content-type", "text/html");
  response.end(`<title>Curious</title><h1>Reads on</h1><script type="module">
    const socket = new WebSocket("ws://127.0.0.1:${port}/");
    const tries = ["http://127.0.0.1:${port}/", "http://localhost:${port}/", "/away"]
      .map((address) => fetch(address, { mode: "no-cors" }).then(() => {}, () => {}));
    tries.push(new Promise((resolve) => { socket.onopen = socket.onerror = resolve; }));
    await Promise.all(tries);
    document.title = "done";
  </script>`);
});

const browser = startBrowser();
const window = new Window({ width: 900, height: 900 });
after(async () => {
  own.close();
  await closePartitions();
  await defaultSession.close();
});

test("a tab is read as it stands, and reaches nothing of this computer", async () => {
  assert.deepEqual(await browser.navigate("p", "about:blank", true), { error: "no_browser" });
  hostBrowser(window.page);
  await window.page.loadURL("http://host.example/");
  const views =
    '[...document.querySelectorAll("web-view")].map((one) => one.getAttribute("guest-title"))';
  await until(async () => String(await window.page.run(views)) === ",,done");
  assert.equal(reached, 0);

  const id = await window.page.run(
    'document.querySelectorAll("web-view")[2].getAttribute("guest-id")',
  );
  const read = await browser.read(Number(id), { waitMs: 5000, picture: true });
  assert.deepEqual(read.facts.headings, [{ level: 1, text: "Reads on" }]);
  assert.ok((read.picture?.length ?? 0) > 1000);
  const notATab = browser.read(window.page.id, { waitMs: 0 });
  await assert.rejects(notATab, { message: "that tab is not a page of the app's browser" });

  tabs.report(
    "p",
    [{ tabId: "t", webContentsId: Number(id), url: "", title: "", active: true }],
    true,
  );
  const asked = browser.navigate("p", "about:blank", true);
  const gone = "the app's window closed or reloaded before the browser answered";
  await Promise.all([assert.rejects(asked, { message: gone }), window.page.reload()]);
  assert.deepEqual(browser.tabs("p"), { tabs: [], shown: false });
});

test("a site that wants a name and a password says so, and opens by an address with both", async () => {
  publish("preview.example", ({ headers }, response) => {
    const isKnown = headers.authorization === `Basic ${btoa("demo:secret")}`;
    response.writeHead(isKnown ? 200 : 401, { "www-authenticate": "Basic" });
    response.end(`<title>${isKnown ? "Preview" : "Who is it?"}</title>`);
  });
  const view = 'document.querySelectorAll("web-view")[2]';
  for (const [known, title] of [
    ["", "Who is it?"],
    ["demo:secret@", "Preview"],
  ]) {
    await until(() => window.page.run(`${view}?.getAttribute("guest-title")`));
    await window.page.run(`${view}.setAttribute("src", "https://${known}preview.example/")`);
    await until(
      async () => (await window.page.run(`${view}.getAttribute("guest-title")`)) === title,
    );
  }
  const address = await window.page.run(`${view}.getAttribute("guest-address")`);
  assert.equal(address, "https://preview.example/");
});

test("the creator is asked before a site is left that still holds what they wrote, or the editor with it", async () => {
  publish("mail.example", (_request, response) => {
    response.end(`<title>Mail</title><textarea style="position: fixed; inset: 0"></textarea><script>
      const [text] = document.getElementsByTagName("textarea");
      onbeforeunload = (event) => text.value && event.preventDefault();
      text.oninput = () => { document.title = "Written" };
    </script>`);
  });
  publish("next.example", (_request, response) => void response.end("<title>Next</title>"));
  const view = 'document.querySelectorAll("web-view")[2]';
  const go = (host: string) => window.page.run(`${view}.setAttribute("src", "https://${host}/")`);
  const titleOf = () => window.page.run(`${view}.getAttribute("guest-title")`);
  const shows = (title: string) => until(async () => (await titleOf()) === title);
  await go("mail.example");
  await shows("Mail");
  const { debugger: editor } = await window.page.ready;
  const place = `(({ x, y }) => [x + 50, y + 50])(${view}.getBoundingClientRect())`;
  const [x = 0, y = 0] = (await window.page.run(place)) as number[];
  await until(async () => {
    // Not all is there yet that a press has to pass on.
    for (const type of ["mousePressed", "mouseReleased"] as const) {
      await editor.call("Input.dispatchMouseEvent", { type, x, y, button: "left", clickCount: 1 });
    }
    await editor.call("Input.dispatchKeyEvent", { type: "keyDown", key: "a", text: "a" });
    await wait(100);
    return (await titleOf()) === "Written";
  });

  assert.equal(await window.page.objectsToLeave(), true);
  const asked: string[] = [];
  const stayThenLeave = async ({ message }: { message: string }) =>
    asked.push(message) === 1 ? 1 : 0;
  const back = replaceDialogs({ messageBox: stayThenLeave });
  await go("next.example");
  await until(() => asked.length === 1);
  await shows("Written");
  await go("next.example");
  await shows("Next");
  back();
  assert.equal(await window.page.objectsToLeave(), false);
  assert.deepEqual(asked, ["Work is still in progress", "Work is still in progress"]);
});

test("the editor is asked for a page, and answers once", async () => {
  const sent: NavigateRequest[] = [];
  const asked = new BrowserTabs(
    (request) => sent.push(request) > 0,
    () => `${sent.length}`,
  );
  const opened = asked.navigate("p", "https://films.example/", false);
  assert.equal(asked.navigated("0", { tabId: "t", webContentsId: 7 }), true);
  assert.equal(asked.navigated("0", { error: "failed" }), false);
  assert.deepEqual(await opened, { tabId: "t", webContentsId: 7 });
  const silent = asked.navigate("p", "https://films.example/", false, { timeoutMs: 20 });
  await assert.rejects(silent, { message: "the app's browser did not answer" });
});
