/*
 * Drives one headless browser through the page tools and checks the outline, the pointer, typed
 * text, navigation, downloads and observed responses. The tests share one target and so depend on
 * running one after another. Most get their page from show, which stores the markup in a shared
 * variable and navigates to a published test site that serves it. The same site answers some fixed
 * paths with redirects, errors or broken bodies. Tables of cases become separate tests through
 * loops, so a new row is a new test.
 */
import assert from "node:assert/strict";
import { createHash } from "node:crypto";
import { readdir, readFile } from "node:fs/promises";
import { join } from "node:path";
import { after, before, test } from "node:test";
import { setTimeout as wait } from "node:timers/promises";
import { browserProgram } from "../../../tests/browser-program.ts";
import { otherSystem } from "../../../tests/other-system.ts";
import { until } from "../../../tests/processes.ts";
import { home, point, publish } from "../../../tests/public-web.ts";
import { closeNamedSessions } from "../../platform/browser/named-session.ts";
import type { CdpSession } from "../cdp/cdp-session.ts";
import type { BrowserTarget, TargetInit } from "./browser-target.ts";
import type { ElementTarget } from "./element-target.ts";
import { createNetworkInterceptor } from "./network-interceptor.ts";
import { createCdpController } from "./target-controller.ts";

const controller = createCdpController();
let target: BrowserTarget;
/**
 * The server reads this when a request comes in, so it has to be set before the navigation.
 */
let body = "";

publish("tools.example", (request, response) => {
  const { url = "" } = request;
  if (url === "/missing") return response.writeHead(404).end("Missing");
  if (url === "/inside") response.setHeader("location", "http://localhost/secret");
  if (url.startsWith("/loop")) response.setHeader("location", "/loop");
  // The redirects return nothing here: they fall through to the ordinary page below, now with
  // status 302.
  if (response.hasHeader("location")) response.statusCode = 302;
  // Promises 1000 bytes, sends the five of "begun" and cuts the connection. The 50 ms give the
  // headers and that first piece time to leave, so the failure comes in the middle of the body.
  if (url === "/torn") {
    response.setHeader("content-length", 1000);
    response.write("begun");
    setTimeout(() => response.destroy(), 50);
    return;
  }
  if (url === "/nothing") return response.writeHead(204).end();
  if (url === "/empty") return response.end();
  // Node sets a content-length of 2000 by itself, since the whole body is known before the headers
  // are sent.
  if (url === "/large") return response.end("x".repeat(2000));
  response.setHeader("content-type", "text/html");
  // The JSON goes out as text/html as well, which doesn't matter to json() in the page. Unknown
  // paths get the current body, so a test can show its markup under another address.
  response.end(url === "/data" ? '{"answer":42}' : `<!doctype html><title>Tools</title>${body}`);
});

// Launching takes place once for the whole file. What a test leaves behind in the page stays there
// until the next navigation.
before(async () => {
  target = await controller.launchOrAttachExternalChrome({
    profile: { tier: "ephemeral-public", projectId: "p" },
    surface: {} as TargetInit["surface"],
    userDataDir: join(home, "profile"),
    executablePath: browserProgram(home),
    windowMode: "headless-new",
    allowedDomains: ["tools.example", "*.tools.example"],
  });
});
after(async () => {
  await controller.disposeAll();
  await closeNamedSessions();
});

async function show(html: string) {
  body = html;
  await target.cdp.navigate("http://tools.example/");
}

test("a page is told as an outline whose short names last until it changes", async () => {
  const { aria, cdp } = target;
  await show(`<header><a href="/">Home</a></header>
    <main><h2>Sign in</h2><p>By continuing you agree</p>
      <label><input type="checkbox" checked> Remember me</label>
      <input aria-label="Name" value="Ada"><button disabled>Continue</button></main>
    <iframe srcdoc="<button>Accept</button>"></iframe><iframe src="/missing"></iframe>`);
  // The id of the snapshot is part of each short name, so the expected tree has to be built with
  // it.
  const { tree, refCount, snapshotId: id, url, title } = await aria.capture();
  assert.equal(
    tree,
    `- banner:
  - link "Home" [@${id}:e1]
- main:
  - heading "Sign in" [level=2]
  - text: "By continuing you agree"
  - checkbox "Remember me" [checked] [@${id}:e2]
  - textbox "Name" [value="Ada"] [@${id}:e3]:
    - text: "Ada"
  - button "Continue" [disabled] [@${id}:e4]
- iframe "about:srcdoc":
  - button "Accept" [@${id}:f1_e1]
- iframe "http://tools.example/missing":
  - text: "Missing"`,
  );
  // Five names: e1 to e4 in the page and f1_e1 in the first frame. Headings, texts and the frames
  // themselves get none.
  assert.deepEqual([refCount, url, title], [5, "http://tools.example/", "Tools"]);

  // Turns both outcomes into a word, so that a reference which still resolves can be compared just
  // like a refused one.
  const reasonOf = (ref: string) =>
    aria.resolveRef(ref).then(
      () => "current",
      ({ reason }) => reason,
    );
  // Spaces around the name and a missing @ are forgiven.
  assert.equal(await reasonOf(` ${id}:e3 `), "current");
  // Only the text field has a value attribute; the checkbox before it stays.
  await cdp.evaluateInIsolatedWorld("document.querySelector('input[value]').remove()");
  assert.equal(await reasonOf(`@${id}:e3`), "node_detached");
  // Even an outline of one element is a new snapshot, which is why the old name of that same link
  // is refused two lines on. The removed field had to be asked about before this, or its reason
  // would be the newer snapshot too.
  const { tree: inner } = await aria.capture({ rootRef: `@${id}:e1`, includeBounds: true });
  // The bounds read left, top, then width by height. The left edge is 8 because of the browser's
  // default margin around the body.
  assert.match(inner, /^- link "Home" \[@s\d+:e1\] \{8,\d+,\d+x\d+\}$/);
  assert.equal(await reasonOf(`@${id}:e1`), "superseded_snapshot");
  await show("");
  assert.equal(await reasonOf(`@${id}:e1`), "navigated");
  // Names in frames need the underscore, as in f1_e1. The shape is judged before the age: this
  // name is also from before the navigation, yet the format is what gets reported.
  assert.equal(await reasonOf(`@${id}:f1e1`), "invalid_format");
});

test("a short name means nothing once its frame shows another site", async () => {
  const { aria } = target;
  for (const [host, name] of [
    ["first.example", "Cancel"],
    ["next.example", "Delete all"],
  ] as const) {
    // Neither host is among the allowed domains of the profile, which don't keep a frame from
    // showing them.
    publish(host, (_request, response) => {
      response.setHeader("content-type", "text/html");
      response.end(`<button>${name}</button>`);
    });
  }
  await show(`<iframe src="http://first.example/"></iframe>`);
  // The frame loads in its own time, so outlines are taken until one has the button. The match
  // gives undefined until then, and afterwards what stands in the brackets, with its @.
  const refOf = (name: string) =>
    until(async () => {
      const { tree } = await aria.capture();
      return new RegExp(`"${name}" \\[(.*)\\]`).exec(tree)?.[1];
    });
  const ref = await refOf("Cancel");
  await target.cdp.evaluateInIsolatedWorld(
    "document.querySelector('iframe').src = '//next.example'",
  );
  await refOf("Delete all");
  // The captures made while waiting for the second button have superseded the first snapshot. The
  // option lets an older name of the same page through, so that the lookup gets as far as the
  // vanished node.
  const found = aria.resolveRef(ref, { allowOlderSameEpoch: true });
  await assert.rejects(found, { reason: "node_detached" });
});

test("a window that the page opens is no part of it", async () => {
  await show(`<button onclick="window.open('/missing'); document.title = 'opened'">Open</button>`);
  await target.input.click({ selector: "button" });
  await until(async () => (await target.cdp.currentTitle()) === "opened");
  // The title only proves that the click ran. An outline taken before the browser lists the new
  // window would prove nothing.
  await until(async () => {
    const { targetInfos } = await target.cdp.send("Target.getTargets");
    return targetInfos.some(({ url }) => url.endsWith("/missing"));
  });
  // The pattern is anchored at both ends, so a single extra line from the other window would fail
  // it.
  assert.match((await target.aria.capture()).tree, /^- button "Open" \[@\S+\]$/);
});

const css = (selector: string): ElementTarget => ({ selector });
const role = (name: string): ElementTarget => ({
  candidates: [{ kind: "role", role: "button", namePattern: `^${name}$` }],
});
/**
 * A fault of null means that the click must succeed. The name of a cover joins tag, role,
 * aria-label and id with "#" and leaves out what is missing, so a div with role dialog and id d
 * reads div#dialog#d. The moving button shifts by 9 pixels every 5 ms, far beyond the one pixel
 * that the probe forgives between its two looks. The field called children hides the form's own
 * property of that name, which breaks searches that walk the tree through it.
 */
const clicks: [what: string, html: string, ElementTarget, fault: string | null][] = [
  [
    "covered by a dialog",
    `<button>A</button><div role="dialog" id="d" style="position:fixed;inset:0">`,
    css("button"),
    "obscured (covered by div#dialog#d)",
  ],
  ["below the fold", `<p style="height:3000px"></p><button>A</button>`, css("button"), null],
  ["invisible", `<button style="opacity:0">A</button>`, css("button"), "hidden"],
  ["disabled", `<button disabled>A</button>`, css("button"), "disabled"],
  [
    "moving",
    `<button>A</button><script>let x = 0; setInterval(() => document.querySelector("button").style.marginLeft = (x += 9) % 900 + "px", 5)</script>`,
    css("button"),
    "unstable",
  ],
  [
    "in a shadow tree",
    `<div id="host"></div><script>host.attachShadow({ mode: "open" }).innerHTML = "<button>Deep</button>"</script>`,
    role("Deep"),
    null,
  ],
  [
    "named by another element",
    `<b id="n">Save</b><button aria-labelledby="n">x</button>`,
    role("Save"),
    null,
  ],
  [
    "reached by its label",
    `<label for="c" style="position:absolute;inset:0">x</label><input type="checkbox" id="c">`,
    css("input"),
    null,
  ],
  [
    "in a form with a field called children",
    `<form action="/"><input name="children"><button type="button">Book</button></form>`,
    role("Book"),
    null,
  ],
  ["missing", "", css("button"), "element matching locator is not in the page"],
];
for (const [what, html, element, fault] of clicks) {
  test(`a click on what is ${what}`, async () => {
    await show(html);
    const clicked = target.input.click(element, { timeoutMs: 1500 });
    // The message is compared as a whole, so the 1500 here has to be the timeout given above.
    const message = `not_actionable: element did not become actionable within 1500ms (${fault})`;
    if (fault) await assert.rejects(clicked, { message });
    else await clicked;
  });
}

const CLICKED = `onclick="document.title = 'clicked'"`;
/**
 * Each link is hard to hit in its own way. The box around a link on two lines can have plain text
 * in its middle. The footer covers the lower 40% of the window, and the tall paragraph leaves room
 * to scroll the link out from under it. In the slot, the pointer hits an element that isn't a
 * descendant of the link in the DOM.
 */
const reachable: [what: string, html: string][] = [
  [
    "goes over two lines",
    `<p style="width:230px; font:16px monospace">We use cookies, and <a ${CLICKED}>yes I accept</a> means yes`,
  ],
  [
    "lies under a bar at the edge",
    `<p style="height:550px"></p><a ${CLICKED}>A</a><p style="height:2000px"></p>
      <footer style="position:fixed; inset:60% 0 0; background:white">`,
  ],
  [
    "shows what lies in its slot",
    `<x-link><b>A</b></x-link><script>
      const root = document.querySelector("x-link").attachShadow({ mode: "open" });
      root.innerHTML = \`<a ${CLICKED}><slot></slot></a>\`</script>`,
  ],
];
for (const [what, html] of reachable) {
  test(`a click reaches a link that ${what}`, async () => {
    await show(html);
    await target.input.click(css("a"));
    assert.equal(await target.cdp.currentTitle(), "clicked");
  });
}

/** As the usual libraries draw them. */
const boxes: [what: string, style: string][] = [
  ["under a see-through one", "position:absolute; inset:0; opacity:0"],
  ["beside one without a size", "position:absolute; width:0; height:0; opacity:0"],
];
// In the first case the radio is transparent but has the size of the painted span; in the second
// it has no size, and the probe takes the box of the span around it.
for (const [what, style] of boxes) {
  test(`a choice that a site paints ${what} is made`, async () => {
    await show(`<label><span style="position:relative; padding:9px"><input type="radio" style="${style}"
      onchange="document.title = 'chosen'"></span>Me</label>`);
    const { tree } = await target.aria.capture();
    // An unchecked radio has no state in brackets, so the only pair on its line holds the
    // reference.
    await target.input.click({ ref: /radio "Me" \[(.*)\]/.exec(tree)?.[1] ?? "" });
    assert.equal(await target.cdp.currentTitle(), "chosen");
  });
}

// The alert opens on mousedown and blocks the page while the button is still held. Stopping there
// must release the button somewhere else, since a release over Pay would complete the purchase.
test("a click that is stopped halfway takes nothing, and holds no button down", async () => {
  const { cdp, input } = target;
  await show(`<button>Pay</button><script>
    const heard = [];
    onmousedown = () => alert("Wait");
    onmouseup = onclick = ({ type, target }) => {
      heard.push(type + " " + target.localName);
      document.title = heard;
    }</script>`);
  const stop = new AbortController();
  // Aborting from this event places the stop exactly between press and release.
  const stopListening = cdp.on("Page.javascriptDialogOpening", () => stop.abort());
  await assert.rejects(input.click(css("button"), { signal: stop.signal }), /^Error: cancelled: /);
  stopListening();
  target.dialogs.drain();
  // The title is the list of events joined by commas. A release on html can be followed by a click
  // on html, the nearest ancestor common to both ends, so only the beginning is fixed.
  await until(async () => (await cdp.currentTitle()).startsWith("mouseup html"));
  assert.doesNotMatch(await cdp.currentTitle(), /button/);
});

/**
 * Rows without a fault must take the value as it is. The refused ones cover text that the type
 * can't represent, such as "1,5" in a number field, and controls that aren't filled by typing at
 * all.
 */
const fields: [html: string, value: string, fault?: string][] = [
  [`<input type="date">`, "2026-05-01"],
  [`<input type="range">`, "70"],
  [`<input type="time" value="12:30">`, "noon", `a field of type time can't hold "noon"`],
  [`<input type="number">`, "1.5"],
  [`<input type="number" value="7">`, "1,5", `a field of type number can't hold "1,5"`],
  [`<input type="checkbox">`, "yes", "target element is of type checkbox: it has to be clicked"],
  [
    "<select><option>A<option>B</select>",
    "B",
    "target element is a <select>: one of its options has to be selected",
  ],
];
for (const [html, value, message] of fields) {
  test(`${html} ${message ? "refuses" : "takes"} "${value}"`, async () => {
    await show(html);
    const element = "document.querySelector('input, select').value";
    // Read before filling, because a refusal must leave the old value: the number field still has
    // to hold 7 after "1,5", not be emptied on the way.
    const before = await target.cdp.evaluateInIsolatedWorld(element);
    const filled = target.input.fill(css("input, select"), value);
    if (message) await assert.rejects(filled, { message });
    else await filled;
    const held = await target.cdp.evaluateInIsolatedWorld(element);
    assert.equal(held, message ? before : value);
  });
}

test("lines that end as on Windows are typed once", async () => {
  await show("<textarea></textarea>");
  // Were the carriage return and the line feed typed as a key each, the field would hold an empty
  // line between the two words.
  await target.input.type(css("textarea"), "one\r\ntwo", { delayMs: 0 });
  const typed = await target.cdp.evaluateInIsolatedWorld(
    "document.querySelector('textarea').value",
  );
  assert.equal(typed, "one\ntwo");
});

test("on a Mac an agent's short cuts edit a text as the creator's do", async () => {
  await show("<input value='one two' autofocus>");
  await target.input.click(css("input"));
  // The declaration with using puts the system back when the test ends, even if an assertion
  // throws.
  using _ = otherSystem("darwin");
  // Select all, cut and paste bring "one two" back with the caret at its end; Alt+Backspace then
  // takes the last word and leaves "one " with its space.
  await target.input.press("Meta+a");
  await target.input.press("Meta+x");
  await target.input.press("Meta+v");
  await target.input.press("Alt+Backspace");
  const typed = "document.querySelector('input').value";
  assert.equal(await target.cdp.evaluateInIsolatedWorld(typed), "one ");
});

// The redrawn editor puts the caret one character before the end: after 7 of the 8 in "See you!".
// Typing from there would give "See you #sea!", so fill has to set the caret behind the text again
// once the page has reacted.
test("what is typed after a text of several lines stands behind it", async () => {
  // As editors of rich text do, this one draws its lines anew and loses count of them.
  await show(`<div contenteditable>old</div><script>
    const story = document.querySelector("div");
    story.oninput = () => {
      const lines = story.innerText.split("\\n").filter(Boolean);
      if (lines.length < 2 || story.querySelector("p")) return;
      story.innerHTML = lines.map((line) => "<p>" + line).join("");
      getSelection().collapse(story.lastChild.firstChild, lines.at(-1).length - 1);
    }</script>`);
  await target.input.fill(css("div"), "From the pier.\nSee you!");
  // With null for an element, the text goes to whatever has the focus, here the editor that was
  // just filled.
  await target.input.type(null, " #sea");
  const lines = "[...document.querySelectorAll('p')].map((one) => one.innerText)";
  const typed = await target.cdp.evaluateInIsolatedWorld(lines);
  assert.deepEqual(typed, ["From the pier.", "See you! #sea"]);
});

test("what is forbidden isn't clicked, and secrets are left to the creator", async () => {
  await show("<button disabled><span>Pay now</span></button>");
  // The first rule wants a link and passes over the button. The second finds it although the click
  // names the span inside, since a selector is also tried on what surrounds the element.
  const forbidden = [
    { role: "link", namePattern: "pay" },
    { selector: "button", reason: "money" },
  ];
  await assert.rejects(target.input.click(css("span"), { forbidden }), {
    message: "forbidden_click: Refused to interact with forbidden element (money)",
  });
  // The narrow div has the button in its middle. A click on the div would press the button, so
  // rules must hold for what the pointer hits and not only for the element that was asked for.
  await show(
    `<div style="width:80px"><button onclick="document.title = 'paid'">Pay now</button></div>`,
  );
  // Patterns ignore case, so this one fits "Pay now" even with both anchors.
  const button = [{ role: "button", namePattern: "^pay now$", reason: "money" }];
  await assert.rejects(target.input.click(css("div"), { forbidden: button }), /^Error: forbidden_/);
  // Each page starts with the title Tools; had the button been pressed, it would read paid.
  assert.equal(await target.cdp.currentTitle(), "Tools");
  await show(`<input type="password">`);
  const guarded = { blockSensitiveControls: true };
  await assert.rejects(
    target.input.fill(css("input"), "x", guarded),
    /^Error: sensitive_control: /,
  );
});

test("only the creator lets another application into an account", async () => {
  const labels = ["Allow", "Continue as Ada", "允许", "同意并继续"];
  const buttons = labels.map(
    (label) => `<button onclick="document.title = 'in'">${label}</button>`,
  );
  // The address has to look like a consent page, and show always goes to the root, so body is set
  // by hand. The charset is needed for the Chinese labels, because the server's header names none.
  body = `<meta charset="utf-8">${buttons.join("")}`;
  await target.cdp.navigate("http://tools.example/o/oauth2/auth");
  for (const [at, label] of labels.entries()) {
    // Positions in nth-of-type start at 1, those of entries at 0.
    const button = css(`button:nth-of-type(${at + 1})`);
    const pressed = target.input.click(button, { blockSensitiveControls: true });
    await assert.rejects(pressed, /^Error: sensitive_control: /, label);
  }
  assert.equal(await target.cdp.currentTitle(), "Tools");
});

test("dialogs are answered at once, and told with the next outline", async () => {
  const { cdp, dialogs, input, aria } = target;
  await show(`<button onclick="document.title = [prompt('Name?'), confirm('Sure?')]">Ask</button>`);
  // The answer is good for one dialog: the prompt gets Ada, and the confirm after it is dismissed,
  // which the page sees as false.
  dialogs.expectNext({ action: "accept", promptText: "Ada" });
  await input.click(css("button"));
  assert.equal(await cdp.currentTitle(), "Ada,false");
  const told = (await aria.capture()).dialogs.map(({ type, action }) => `${type} ${action}`);
  assert.deepEqual(told, ["prompt accept", "confirm dismiss"]);
  // The first capture has handed the dialogs over, so the second tells none.
  assert.deepEqual((await aria.capture()).dialogs, []);
});

test("a page stays on its own sites", async () => {
  const { cdp } = target;
  publish("elsewhere.example", (_request, response) => response.end("<title>Elsewhere</title>"));
  await assert.rejects(cdp.navigate("http://elsewhere.example/"), {
    message:
      "disallowed_domain: elsewhere.example is outside this profile's allowed domains (tools.example, *.tools.example)",
  });
  // Here the page itself leaves, without a call to navigate that could be refused. It must end on
  // a blank page, and the next lines show that the session can still navigate.
  await show(`<script>location.href = "http://elsewhere.example/"</script>`);
  await until(async () => (await cdp.currentUrl()) === "about:blank");
  assert.equal((await cdp.navigate("http://tools.example/")).status, 200);
  assert.equal((await cdp.navigate("http://tools.example/missing")).status, 404);
  const start = performance.now();
  // Only the fragment differs from the current address, so the browser loads no document. Waiting
  // for one would use up the 20 seconds and fail the limit of 15.
  const { url } = await cdp.navigate("http://tools.example/missing#end", { timeoutMs: 20_000 });
  assert.equal(url, "http://tools.example/missing");
  assert.ok(performance.now() - start < 15_000); // it loads nothing that could be waited for
});

test("a frame that never rests doesn't hold up the page around it", async () => {
  // The loop starts 200 ms after loading and never ends. The pause of 500 ms below makes it likely
  // that the frame is stuck before the first click.
  publish("busy.example", (_request, response) => {
    response.setHeader("content-type", "text/html");
    response.end("<title>Busy</title><script>setTimeout(() => { for (;;); }, 200)</script>");
  });
  await show(`<button>Buy</button><iframe src="http://busy.example/"></iframe>`);
  await wait(500);
  const start = performance.now();
  // Ten clicks that each waited ten seconds would take 100 seconds, well over the limit of 30.
  for (let look = 0; look < 10; look++) await target.input.click(css("button"));
  assert.ok(performance.now() - start < 30_000); // each would wait ten seconds for the frame
  // Replaces the page, so that the busy frame doesn't go on beside the later tests.
  await show("");
});

/**
 * Paths of the site above, each with the error it must end in. The 2000 bytes of large are refused
 * by their announced length; torn announces 1000, under the limit of 1500, and fails only while
 * the body is read.
 */
const downloads: [path: string, fault: RegExp][] = [
  ["inside", /this computer or its local network$/],
  ["loop", /^Error: download_redirect_loop: exceeded maximum redirect hops$/],
  ["missing", /^Error: download_http_error: HTTP 404 downloading media$/],
  ["large", /^Error: download_too_large: content-length 2000 exceeds limit 1500$/],
  ["torn", /terminated|closed/],
];
for (const [path, fault] of downloads) {
  test(`a download that fails leaves nothing behind: ${path}`, async () => {
    const folder = join(home, `failed-${path}`);
    const url = `http://tools.example/${path}`;
    const options = { maxBytes: 1500 };
    await assert.rejects(target.network.downloadUrl(url, join(folder, "file"), options), fault);
    // The folder must exist by now, as readdir would throw otherwise, but no partial file may
    // remain in it.
    assert.deepEqual(await readdir(folder), []);
  });
}

for (const path of ["nothing", "empty"]) {
  test(`an answer without a body gives an empty file: ${path}`, async () => {
    const place = join(home, path);
    const saved = await target.network.downloadUrl(`http://tools.example/${path}`, place);
    assert.deepEqual([saved.bytes, await readFile(place, "utf8")], [0, ""]);
    // A digest taken without an update is that of zero bytes.
    assert.equal(saved.sha256, createHash("sha256").digest("hex"));
  });
}

test("a name that turns private after it was looked up is not reached", async () => {
  publish("turning.example", (_request, response) => response.end("public"));
  // Stands in for a session and answers each command with an empty object. Asking for cookies is
  // the moment at which the name changes its address, after the first lookup and before the
  // connection is made.
  const turning = {
    on: () => () => {},
    async send(method: string) {
      if (method === "Network.getCookies") point("turning.example", "127.0.0.1");
      return {};
    },
  };
  const network = createNetworkInterceptor(turning as unknown as CdpSession);
  const place = join(home, "turned");
  await assert.rejects(
    network.downloadUrl("http://turning.example/", place),
    /ERR_BLOCKED_BY_CLIENT/,
  );
});

test("a blob of the page is saved in slices", async () => {
  await show("");
  // One byte over 256 KiB: 262,145 bytes. The odd length makes the content 131,072 times "ab" and
  // a last "a", the same as the page builds below, so a lost or repeated piece shows in both
  // length and hash.
  const bytes = Buffer.alloc(256 * 1024 + 1, "ab");
  const url = await target.cdp.evaluateInIsolatedWorld(
    `URL.createObjectURL(new Blob(["ab".repeat(${bytes.length >> 1}) + "a"], { type: "text/x" }))`,
  );
  const place = join(home, "blob");
  const saved = await target.network.downloadUrl(url as string, place);
  assert.equal(saved.sha256, createHash("sha256").update(bytes).digest("hex"));
  assert.deepEqual([saved.mimeType, (await readFile(place)).length], ["text/x", bytes.length]);
});

test("responses are seen before the page has them, and a failed look doesn't hold it up", async () => {
  const { cdp, network } = target;
  await show("");
  const seen: string[] = [];
  // The first answer brings one piece and passes. The second makes it two, and the handler throws
  // after reading the body.
  const stop = await network.observeResponseStream("*/data*", async ({ status }, pieces) => {
    for await (const piece of pieces) seen.push(`${status} ${piece}`);
    if (seen.length > 1) throw new Error("enough");
  });
  // The second argument of then catches only a fetch that is rejected, not a body that can't be
  // parsed, so "failed" means that the page never got a response.
  const ask = "fetch('/data').then((answer) => answer.json(), () => 'failed')";
  assert.deepEqual(await cdp.evaluateInIsolatedWorld(ask), { answer: 42 });
  assert.equal(await cdp.evaluateInIsolatedWorld(ask), "failed");
  await stop();
  // Begun before the request, since an observer hears only what comes after it was added.
  const json = network.waitForResponse({ urlPattern: "http://*/data", resourceTypes: ["Fetch"] });
  await wait(0);
  assert.deepEqual(await cdp.evaluateInIsolatedWorld(ask), { answer: 42 });
  assert.deepEqual(await (await json).json(), { answer: 42 });
  // Still two entries after three requests: the stopped observer did not see the last one.
  assert.deepEqual(seen, ['200 {"answer":42}', '200 {"answer":42}']);
});
