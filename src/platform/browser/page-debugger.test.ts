/*
 * Drives one hidden page through its `PageDebugger` and gathers what the listeners hear. Two
 * schemes answer with the same titled document, so that the page can hold a frame of another site.
 * The steps share the page, the attachment and the lists, so each expects what the earlier ones
 * left there.
 */
import "../../../tests/own-home.ts";
import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import type { Protocol } from "devtools-protocol";
import { until } from "../../../tests/processes.ts";
import { registerSchemes } from "../addresses.ts";
import { defaultSession } from "./session.ts";
import { Window } from "./windows.ts";

before(() => {
  registerSchemes([{ scheme: "driven" }, { scheme: "other" }]);
  for (const scheme of ["driven", "other"]) {
    defaultSession.schemes.handle(scheme, () => {
      return new Response("<title>Page</title>", { headers: { "content-type": "text/html" } });
    });
  }
});
after(() => defaultSession.close());

async function openHidden() {
  const window = new Window({ hidden: true, width: 800, height: 600 });
  await window.page.loadURL("driven://a/");
  return window;
}

test("who attaches the debugger hears a hidden page's dialogs and frames, and why it ends", async () => {
  const { page } = await openHidden();
  const { debugger: own } = page;
  const dialogs: string[] = [];
  const frames: string[] = [];
  const ends: string[] = [];
  own.on("detached", (reason) => ends.push(reason));
  own.on("event", (method, params, childSession) => {
    if (method === "Page.javascriptDialogOpening") {
      const { type, message } = params as Protocol.Page.JavascriptDialogOpeningEvent;
      dialogs.push(`${type} ${message}`);
      // The page's script stands still until this answer, so `page.run` below would not finish
      // without it.
      void own.send("Page.handleJavaScriptDialog", { accept: true, promptText: "said" });
    }
    if (method === "Page.frameNavigated" && childSession) frames.push(childSession);
  });
  await own.attach();
  await own.send("Page.enable");
  assert.equal(await page.run("prompt('Name?')"), "said");
  await own.send("Page.navigate", { url: "about:blank" });
  await until(() => page.getURL() === "about:blank");
  assert.deepEqual(dialogs, ["prompt Name?"]); // that every document objects is this layer's own doing

  await page.loadURL("driven://a/");
  // Now the objection is real, so `leaveTo` passes the dialog on and the listener accepts it. The
  // closing 1 keeps the script's value from being the function.
  await page.run("onbeforeunload = (event) => event.preventDefault(); 1");
  await own.send("Page.navigate", { url: "about:blank" });
  await until(() => page.getURL() === "about:blank");
  assert.deepEqual(dialogs, ["prompt Name?", "beforeunload "]);

  await page.loadURL("driven://a/");
  const attaching = { autoAttach: true, waitForDebuggerOnStart: false, flatten: true };
  const attached = Promise.withResolvers<string>();
  // Listens before auto-attach is turned on, so the frame's session can't be missed.
  own.on("event", (method, params) => {
    if (method !== "Target.attachedToTarget") return;
    attached.resolve((params as Protocol.Target.AttachedToTargetEvent).sessionId);
  });
  await own.send("Target.setAutoAttach", attaching);
  await page.run(`document.body.append(Object.assign(document.createElement("iframe"),
    { src: "http://b.other.localhost/" }))`);
  const frame = await attached.promise;
  const asked = { expression: "document.title" };
  // The frame has its session before its document has loaded, so the title is asked for
  // repeatedly.
  await until(async () => {
    return (await own.send("Runtime.evaluate", asked, frame)).result.value === "Page";
  });
  await own.detach();
  // `detach` waits for the connection's end, where `#end` has cleared the attachment.
  assert.equal(own.isAttached, false);
  await own.attach();
  await page.destroy();
  // One end came from `detach`, the second from destroying the page while attached.
  await until(() => ends.length === 2);
});
