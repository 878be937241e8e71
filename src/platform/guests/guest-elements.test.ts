/*
 * Drives one real window through its debugger connection and checks what reaches the page of
 * another site inside its web-view. Input goes to the host window, and its effects are read either
 * in the guest by script or in the pixels of the host's screenshot. The tests share the window,
 * the list of guests and the partition, and they run in order: each takes over the fields, sounds,
 * sizes and scroll place that the one before has left. What happens between processes has no fixed
 * time, so most steps poll with until instead of asserting at once.
 */
import assert from "node:assert/strict";
import { randomBytes } from "node:crypto";
import { readdir, readFile, stat } from "node:fs/promises";
import { join } from "node:path";
import { after, test } from "node:test";
import { setTimeout as wait } from "node:timers/promises";
import { processesFor, until } from "../../../tests/processes.ts";
import { home, publish } from "../../../tests/public-web.ts";
import { wavHeader } from "../../models/runtime/sound/wav.ts";
import { registerSchemes } from "../addresses.ts";
import type { Page } from "../browser/pages.ts";
import { defaultSession } from "../browser/session.ts";
import { allWindows, Window } from "../browser/windows.ts";
import { deadline } from "../deadline.ts";
import { replaceDialogs } from "../dialogs.ts";
import { setMenu } from "../menu.ts";
import { systemResolve } from "../public-address.ts";
import { hostGuests } from "./guest-elements.ts";
import type { GuestPage } from "./guest-page.ts";
import { closePartitions, partition } from "./partition.ts";

registerSchemes([{ scheme: "own" }]);
/**
 * Guests in the order in which they were opened. A test that opens a further one takes it out
 * again, or guest() would give that one to the tests behind it.
 */
const guests: GuestPage[] = [];
/**
 * The name is the one in the partition attribute of the web-views, so that opening, closing and
 * clearing through this object concern the same stored data as the guests.
 */
const kept = partition("persist:site");
kept.rules = {
  addressesOf: ({ host }) => systemResolve(host),
  savesFiles: false,
  mayUse: () => false,
};

// The place of the web-view, 100 from the left and 50 from the top, is built into mouse() and
// colourAt(), and its size of 600 by 400 into many places and widths further down. Change them
// together.
publish("host.example", (_request, response) => {
  response.setHeader("content-type", "text/html");
  response.end(`<body style="margin: 0"><web-view src="https://site.example/" partition="persist:site"
    style="position: absolute; left: 100px; top: 50px; width: 600px; height: 400px"></web-view>`);
});
/** Whether the site was last asked with the cookies that it had set without a date. */
let signedIn = false;
// Every path but /popup gets the same main page, so that the addresses which later tests open,
// such as /link or /led, need no handlers of their own.
publish("site.example", (request, response) => {
  response.setHeader("content-type", "text/html");
  if (request.url === "/popup") {
    response.end(`<title>Sign in</title><script>opener.postMessage("signed in", "*")</script>`);
    return;
  }
  const { cookie = "" } = request.headers;
  // Only a request for the root counts, so pages opened under other paths don't overwrite the
  // answer. It is worked out anew on each such request and takes both cookies; the first visit
  // therefore leaves it false.
  if (request.url === "/") signedIn = /here=yes/.test(cookie) && /__Host-in=yes/.test(cookie);
  // Neither of these has an age, so a browser would usually forget them when it ends. The second
  // is also hidden from scripts, which is why the server has to notice whether it came back.
  const passing = ["here=yes; domain=site.example", "__Host-in=yes; secure; path=/; httponly"];
  response.setHeader("set-cookie", ["known=yes; max-age=9999", ...passing]);
  // The background has red 0 and green 200, the two numbers by which the colour tests tell the
  // page from whatever else may be at its place. The script keeps the cookies as they were when
  // the page loaded.
  response.end(`<title>Site</title><body style="margin: 0; background: rgb(0, 200, 0)">
    <input id="text" style="position: absolute; left: 20px; top: 20px; width: 200px">
    <select id="list" style="position: absolute; left: 20px; top: 80px; width: 200px; height: 30px">
      <option>one<option>two<option>three</select>
    <input id="file" type="file" style="position: absolute; left: 20px; top: 300px">
    <button id="opens" style="position: absolute; left: 300px; top: 20px; width: 100px; height: 30px"
      onclick="open('/popup', '', 'width=300,height=300')">Sign in</button>
    <script>onmessage = ({ data }) => { document.title = data }; cookies = document.cookie</script>`);
});

const window = new Window({ width: 900, height: 600 });
// These answers decide later results: only the question "Sure?" is agreed to, and only the one
// partition may be shown. The popup rule is added to the guest's other rules rather than put in
// their place, and lets window.open get a page that is tied to its opener.
hostGuests(window.page, {
  answer: async ({ message }) => message === "Sure?",
  mayShow: ({ partition }) => partition === "persist:site",
  opened(guest) {
    guests.push(guest);
    guest.page.rules = {
      ...guest.page.rules,
      popup: () => guest.popupOf({ width: 400, height: 400 }, () => {}),
    };
  },
});
after(async () => {
  await closePartitions();
  await defaultSession.close();
});

/**
 * Looks up the newest guest on each call, so a condition that is polled goes over to the new page
 * after a reload. The cast hides that there is none before the first document has loaded.
 */
const guest = () => guests.at(-1) as GuestPage;
/**
 * Takes places as the guest counts them and moves them by the view's offset: 60, 30 is pressed at
 * 160, 80 of the host. That holds only while the host's document is scrolled to its top and the
 * guest has its normal zoom.
 */
async function mouse(type: "mousePressed" | "mouseReleased" | "mouseMoved", x: number, y: number) {
  const { debugger: host } = await window.page.ready;
  const button = type === "mouseMoved" ? "none" : "left";
  const at = { x: x + 100, y: y + 50 };
  await host.call("Input.dispatchMouseEvent", { type, ...at, button, clickCount: 1 });
}
/**
 * The move comes first so that the pointer is already over the place when the button goes down, as
 * with a real mouse.
 */
async function click(x: number, y: number) {
  await mouse("mouseMoved", x, y);
  await mouse("mousePressed", x, y);
  await mouse("mouseReleased", x, y);
}
/**
 * The script's last value comes back, which is why scripts that end in assigning a function or an
 * element have a bare 1 behind them.
 */
const inGuest = (script: string) => guest().page.run(script);
/** The colour of the host's own window at a place of the guest. */
async function colourAt(x: number, y: number) {
  const { debugger: host } = await window.page.ready;
  const { data } = await host.call("Page.captureScreenshot", { format: "png" });
  // Without the alpha channel a pixel is exactly three numbers, red, green and blue, and callers
  // pick them by index. The picture is of the host, so a colour of the guest in it proves that the
  // guest is really on show there.
  const sharp = (await import("sharp")).default(Buffer.from(data, "base64")).removeAlpha();
  const place = { left: x + 100, top: y + 50, width: 1, height: 1 };
  return [...(await sharp.extract(place).raw().toBuffer())];
}

test("a document shows a page of another site, which hears what happens there", async () => {
  await window.page.loadURL("https://host.example/");
  const element = 'document.querySelector("web-view")';
  await until(
    async () => (await window.page.run(`${element}.getAttribute("guest-title")`)) === "Site",
  );
  assert.equal(
    await window.page.run(`${element}.getAttribute("guest-id")`),
    String(guest().page.id),
  );
  // The title can arrive before the first picture does, so the colour is waited for as well. This
  // place is bare background, away from the fields.
  await until(async () => (await colourAt(500, 300))[1] === 200);

  // Lands in the text field, which spans 20 to 220 across, and gives it the keyboard for all that
  // follows.
  await click(60, 30);
  const { debugger: host } = await window.page.ready;
  for (const key of ["a", "B"]) {
    const code = `Key${key.toUpperCase()}`;
    await host.call("Input.dispatchKeyEvent", { type: "keyDown", key, code, text: key });
    await host.call("Input.dispatchKeyEvent", { type: "keyUp", key, code });
  }
  // The field already holds "aB", so a caret at 6 in the composed words is at 8 in the field, and
  // one at 3 is at 5. The second turn changes nothing but the caret, which has to be passed on
  // too.
  for (const at of [6, 3]) {
    const caret = { selectionStart: at, selectionEnd: at };
    await host.call("Input.imeSetComposition", { text: "ni hao", ...caret });
    await until(async () => (await inGuest("text.selectionStart")) === 2 + at);
  }
  // Takes the place of the words still being composed, so "ni hao" must not remain in the final
  // text.
  await host.call("Input.insertText", { text: "你好" });
  const shift = { key: "Shift", code: "ShiftLeft", windowsVirtualKeyCode: 16, modifiers: 8 };
  await host.call("Input.dispatchKeyEvent", { type: "rawKeyDown", ...shift });
  // The character comes by itself, without a key going down for it, as some keyboards and input
  // methods send it. It must be written all the same.
  await host.call("Input.dispatchKeyEvent", { type: "char", key: "？", text: "？" });
  await until(async () => (await inGuest("text.value")) === "aB你好？");

  await inGuest(`heard = "";
    addEventListener("keydown", ({ altKey, key }) => { heard = altKey && key })`);
  // Modifier 1 is Alt. The listener keeps the key only if it was told of Alt as well, so a key
  // that arrives without its modifier leaves false.
  await host.call("Input.dispatchKeyEvent", { type: "rawKeyDown", key: "x", modifiers: 1 });
  await until(() => inGuest('heard === "x"'));
});

test("on a Mac, keys edit texts of a site as everywhere there", async () => {
  const { debugger: host } = await window.page.ready;
  const { userAgent } = (await defaultSession.start()).browser;
  // The protocol wants a user agent along with the platform, so the real one is handed back and
  // only the platform changes.
  await host.call("Emulation.setUserAgentOverride", { userAgent, platform: "MacIntel" });
  // The protocol's modifier bits, which are added up: Command with Shift is 12.
  const [ALT, CMD, SHIFT] = [1, 4, 8];
  const press = (modifiers: number, key: string) =>
    host.call("Input.dispatchKeyEvent", { type: "rawKeyDown", key, modifiers });
  await inGuest('text.value = "one two three"; text.focus(); text.setSelectionRange(13, 13)');
  const state = '[text.value, text.selectionStart, text.selectionEnd].join("|")';
  // Each row starts from what the row before has left, so their order matters. From 13 the caret
  // goes a word back to 8, Backspace takes "two " and leaves it at 4, and undoing brings both
  // back. The cut puts "one two " on the clipboard, and the paste two rows later adds it behind
  // "three", which makes 13 characters.
  for (const [modifiers, key, becomes] of [
    [ALT, "ArrowLeft", "one two three|8|8"],
    [ALT, "Backspace", "one three|4|4"],
    [CMD, "z", "one two three|8|8"],
    [CMD + SHIFT, "ArrowLeft", "one two three|0|8"],
    [CMD, "x", "three|0|0"],
    [CMD, "ArrowRight", "three|5|5"],
    [CMD, "v", "threeone two |13|13"],
    [CMD, "a", "threeone two |0|13"],
  ] as const) {
    await press(modifiers, key);
    await until(async () => (await inGuest(state)) === becomes);
  }
  await inGuest('pressed = ""; onkeydown = ({ key }) => { pressed += key }; 1');
  // The first three belong to the system or the application on a Mac and must not reach the site.
  // As b is sent last and the record must be exactly "b", any of the others getting through would
  // keep this from ever coming true.
  for (const key of ["h", "m", "q", "b"]) await press(CMD, key);
  await until(async () => (await inGuest("pressed")) === "b");
  await inGuest("onkeydown = null");
  await host.call("Emulation.setUserAgentOverride", { userAgent: "" });
  await inGuest('text.value = ""');
});

test("input methods rest while a password is typed, and write again in the next text", async () => {
  const { debugger: host } = await window.page.ready;
  /** What comes of a composed word and a key behind it. */
  const written = async (field: string) => {
    await inGuest(`${field}.value = ""`);
    await host.call("Input.insertText", { text: "안녕" });
    await host.call("Input.dispatchKeyEvent", { type: "keyDown", key: "a", text: "a" });
    return until(async () => /^.*a$/.exec(String(await inGuest(`${field}.value`)))?.[0]);
  };
  // Leaving the field and entering it again lets the change of its type be noticed, as the field
  // had the focus already.
  await inGuest('text.type = "password"; text.blur(); text.focus()');
  await until(async () => (await written("text")) === "a");
  // What a page writes into a frame hears nothing of this layer's.
  await inGuest(`{
    const frame = document.body.appendChild(document.createElement("iframe"));
    frame.contentDocument.write("<input>");
    next = frame.contentDocument.querySelector("input");
    next.focus();
  }`);
  // Here the word has to be kept, though the field is in a frame and the field before it was a
  // password. A rest that outlasted the password would give only "a".
  await until(async () => (await written("next")) === "안녕a");
  await inGuest('document.querySelector("iframe").remove(); text.type = "text"');
});

// Checks where the host keeps the element that takes the input, since input methods put their list
// of words beside it. It should follow the caret inside a long text and not stay at the text's
// upper corner.
test("input methods show their words where somebody writes in a long text", async () => {
  const { debugger: host } = await window.page.ready;
  await inGuest(`{
    const text = document.createElement("div");
    text.contentEditable = "true";
    text.innerHTML = "one<br>two<br>three ";
    text.style = "position: absolute; left: 20px; top: 150px; width: 200px; font: 20px/40px sans-serif";
    document.body.append(text);
    text.focus();
    getSelection().selectAllChildren(text);
    getSelection().collapseToEnd();
  }`);
  const caret = { selectionStart: 2, selectionEnd: 2 };
  await host.call("Input.imeSetComposition", { text: "ni", ...caret });
  await until(async () => {
    const { result } = await host.call("Runtime.evaluate", { expression: "document" });
    const named = { objectId: result.objectId ?? "", accessibleName: "page" };
    // The element is found by its accessible name in the host's document, not by a selector, so it
    // is also found when it lies in a shadow tree.
    const [field] = (await host.call("Accessibility.queryAXTree", named)).nodes;
    const { model } = await host.call("DOM.getBoxModel", {
      backendNodeId: field?.backendDOMNodeId ?? 0,
    });
    // The content box comes as a flat list of corners, of which the first pair is the upper left
    // one. Taking off 100 and 50 gives places in the guest.
    const [left = 0, top = 0] = model.content;
    const [x, y] = [left - 100, top - 50];
    return x > 60 && x < 120 && y > 230 && y < 270; // the third line
  });
  await host.call("Input.insertText", { text: "你" });
  await inGuest("document.activeElement.remove()");
});

test("a page stays in its place while an input method writes at its foot", async () => {
  const { debugger: host } = await window.page.ready;
  // Puts the field at the lower edge of a view that is 400 high, where a browser would like to
  // scroll to bring the caret into sight.
  await inGuest('text.value = ""; text.style.top = "375px"');
  await click(60, 395);
  const caret = { selectionStart: 2, selectionEnd: 2 };
  await host.call("Input.imeSetComposition", { text: "ni", ...caret });
  await until(() => inGuest('text.value === "ni"'));
  // This pixel is at 448 in the host, just above the view's end at 450. If the view had moved up
  // by a few pixels, the page's green would be gone from here.
  assert.equal((await colourAt(500, 398))[1], 200);
  await host.call("Input.insertText", { text: "你" });
  await inGuest('text.style.top = "20px"');
});

test("a page shows where it was sent while it was still opened", async () => {
  // The second address is set from a timeout, after the element has been added with about:blank
  // but most likely before its page is ready. The later address must win, which the title shows.
  const title = await window.page.run(`new Promise((resolve) => {
    const view = document.createElement("web-view");
    view.setAttribute("partition", "persist:site");
    view.setAttribute("src", "about:blank");
    document.body.append(view);
    setTimeout(() => view.setAttribute("src", "https://site.example/"));
    const look = setInterval(() => {
      const title = view.getAttribute("guest-title");
      if (!title) return;
      clearInterval(look);
      view.remove();
      resolve(title);
    }, 20);
  })`);
  assert.equal(title, "Site");
  // The element is gone but its guest is still last in the list; without this, guest() would go on
  // giving the removed page.
  guests.pop();
});

test("a list, a file and a window that signs in work as in a browser", async () => {
  await click(60, 95);
  await until(() => inGuest('list.matches(":open")'));
  // Once the list is open its options have boxes in the page, so the second one can be pressed by
  // its place: 20 from its left edge and at half its height.
  const place =
    "(({ x, y, height }) => [x + 20, y + height / 2])(list.options[1].getBoundingClientRect())";
  const [x = 0, y = 0] = (await inGuest(place)) as number[];
  await click(x, y);
  await until(async () => (await inGuest("list.value")) === "two");
  await until(async () => !(await inGuest('list.hasAttribute("data-shown-list")')));

  const file = join(home, "film.txt");
  (await import("node:fs")).writeFileSync(file, "film");
  // The file chooser is answered at once with this file, and the function that comes back puts the
  // real dialogs in again.
  const back = replaceDialogs({ openDialog: async () => [file] });
  await click(40, 310);
  await until(async () => (await inGuest("file.files[0]?.name")) === "film.txt");
  back();
  // A page gets a drop only if it cancels dragover. This one also asks for a move, while the drag
  // below allows only copying with its mask of 1; the file has to arrive nonetheless.
  await inGuest(`ondragover = (event) => {
      event.preventDefault();
      event.dataTransfer.dropEffect = "move";
    };
    ondrop = (event) => {
      event.preventDefault();
      event.dataTransfer.files[0].text().then((text) => { document.title = "dropped " + text });
    }; 1`);
  const { debugger: host } = await window.page.ready;
  const data = { items: [], files: [file], dragOperationsMask: 1 };
  // These places are the host's own, so the file is dropped at 300, 250 of the guest.
  for (const type of ["dragEnter", "dragOver", "drop"] as const) {
    await host.call("Input.dispatchDragEvent", { type, x: 400, y: 300, data });
  }
  await until(async () => (await inGuest("document.title")) === "dropped film");

  // The run ends only if print() returns and both questions are answered without anybody there.
  // The answers come from the function given to hostGuests, which agrees to "Sure?" alone.
  assert.deepEqual(await inGuest('print(); [confirm("Sure?"), confirm("Really?")]'), [true, false]);
  // Nobody can answer the boxes behind these: a press for a passkey would be the last that the page hears.
  for (const box of [
    "showSaveFilePicker",
    "PublicKeyCredential",
    "IdentityCredential",
    "documentPictureInPicture",
  ]) {
    assert.equal(await inGuest(`"${box}" in window`), false, box);
  }
  // Whichever comes first settles the promise: the navigation failing gives "stays", and a second
  // without that gives "asks", as when a question about the other program is left open.
  const leaves = `new Promise((done) => {
    navigation.onnavigateerror = () => done("stays");
    location.href = "other-program:open";
    setTimeout(done, 1000, "asks");
  })`;
  assert.equal(await inGuest(leaves), "stays"); // and not for an answer that nobody can give
  await click(350, 35);
  await until(async () => (await inGuest("document.title")) === "signed in");
  const popup = () => allWindows().find(({ page }) => page.getURL().endsWith("/popup"));
  // The popup has to go, since later tests look windows up by their address and one counts them
  // all.
  await (await until(popup)).destroy();
});

test("what a page would open as a tab stands apart from the pages that nobody sees", async () => {
  // Asks the browser itself which of its windows a page is in. The guest's own is the one that
  // nobody sees, so a page opened for the user must have another number.
  const browserWindowOf = async ({ session, targetId }: Page) => {
    const { root } = (await session.start()).browser;
    return (await root.call("Browser.getWindowForTarget", { targetId })).windowId;
  };
  const unseen = await browserWindowOf(guest().page);
  // The markup is put between single quotes in the script, so it may itself hold only double ones.
  const made = (html: string) => `document.body.insertAdjacentHTML("beforeend", '${html}')`;
  type Press = { button: "left" | "middle"; modifiers?: number };
  const middle: Press = { button: "middle" };
  const shift: Press = { button: "left", modifiers: 8 };
  // The first word of a row is also the end of the address by which its page is found. Rows build
  // on each other: the first makes the link and "form" the form that later ones use, and "aside"
  // stretches the link over 300 to 400 across and 200 to 300 down, with the press at 350, 250 in
  // its middle. "sent" differs from "form" in that submit() fires no submit event.
  for (const [way, script, press] of [
    ["link", `${made('<a href="/link" target="_blank">')}; document.links[0].click()`],
    [
      "row",
      'document.links[0].href = "/row"; document.links[0].onclick = (event) => event.stopPropagation(); document.links[0].click()',
    ],
    ["script", 'window.open("/script"); 1'],
    [
      "form",
      `${made('<form action="/form" method="post" target="_blank">')}; document.forms[0].requestSubmit()`,
    ],
    [
      "aside",
      'document.links[0].href = "/aside"; document.links[0].style = "position: fixed; inset: 200px 200px 100px 300px"; 1',
      middle,
    ],
    [
      "card",
      'document.links[0].onauxclick = (event) => { event.preventDefault(); window.open("/card") }; 1',
      middle,
    ],
    [
      "led", // by the page that has opened it
      'document.links[0].onclick = (event) => { event.preventDefault(); window.open("/").location = "/led" }; 1',
      shift,
    ],
    [
      "made",
      'Object.assign(document.createElement("a"), { href: "/made", target: "_blank" }).click()',
    ],
    ["sent", 'document.forms[0].action = "/sent"; document.forms[0].submit()'],
  ] as [way: string, script: string, press?: Press][]) {
    await inGuest(script);
    if (press) {
      const { debugger: page } = await guest().page.ready;
      // These go to the guest's own connection, so the places are the page's and no offset is
      // added, unlike in mouse().
      const how = { x: 350, y: 250, clickCount: 1, ...press };
      await page.call("Input.dispatchMouseEvent", { type: "mousePressed", ...how });
      await page.call("Input.dispatchMouseEvent", { type: "mouseReleased", ...how });
    }
    const found = () => allWindows().find(({ page }) => page.getURL().endsWith(`/${way}`));
    const opened = await until(found);
    assert.notEqual(await browserWindowOf(opened.page), unseen, way);
    await opened.destroy();
  }
  // dispatchEvent gives false if a listener has cancelled the event. True means that the press on
  // this link was left to the page.
  const isLeft = `${made('<p contenteditable><a href="/edited" target="_blank">')};
    [...document.links].at(-1).dispatchEvent(new MouseEvent("click", { bubbles: true, cancelable: true }))`;
  assert.equal(await inGuest(isLeft), true); // in a text that is being written a press sets the caret
});

test("the way back from a page that can't be reached doesn't lead to the empty one before it", async () => {
  const { page } = await kept.open({ width: 800, height: 600 });
  await assert.rejects(page.loadURL("https://nowhere.example/"));
  const { debugger: connection } = await page.ready;
  const places = async () => {
    const { entries } = await connection.call("Page.getNavigationHistory");
    // Joined with commas, so an empty page still in the history would make the text longer than
    // the one address. A call that fails while the page changes counts as no answer yet.
    return entries.map(({ url }) => url).join();
  };
  await until(async () => (await places().catch(() => "")) === "https://nowhere.example/");
  await page.destroy();
});

test("a page that stands still is shown in its view's size after each change of that", async () => {
  await inGuest("document.activeElement.blur()"); // a caret that blinks would draw the page anew
  await inGuest(`mark = document.body.appendChild(document.createElement("div"));
    mark.style = "position: absolute; left: 300px; top: 200px; width: 40px; height: 40px; background: red"; 1`);
  // The background has no red and the mark is fully red, so half is a border that slight blurring
  // at the edges doesn't cross.
  const isRedAt = async (x: number, y: number) => Number((await colourAt(x, y))[0]) > 128;
  for (let turn = 1; turn <= 12; turn++) {
    // Gives 550 by 370, then 680 by 440, then 510 by 310 and so on, both growing and shrinking. No
    // view is less than 420 by 300, so the mark, which ends at 340 and 240, is inside each of
    // them.
    const [width, height] = [420 + ((turn * 130) % 300), 300 + ((turn * 70) % 200)];
    await window.page.run(`(({ style }) => {
      style.width = "${width}px";
      style.height = "${height}px";
    })(document.querySelector("web-view"))`);
    // Two points just within the mark and two just beside it: a picture that is still stretched
    // from the former size, or moved, fails at one of them at least.
    const isInPlace = async () =>
      (await isRedAt(304, 204)) &&
      (await isRedAt(335, 235)) &&
      !(await isRedAt(295, 220)) &&
      !(await isRedAt(345, 220));
    await until(isInPlace);
  }
  await window.page.run(
    `document.querySelector("web-view").style.cssText += "width: 600px; height: 400px"`,
  );
  await inGuest("mark.remove()");
});

test("the pointer looks as in a browser over links and tools, and the page hears when it leaves", async () => {
  // The page stops its own mouse moves from bubbling, so the cursor and the tip have to be found
  // without a listener further up in the page that waits for them.
  await inGuest(`mark = document.body.appendChild(document.createElement("p"));
    mark.style = "position: fixed; left: 400px; top: 300px; width: 99px; height: 99px; cursor: col-resize";
    mark.title = "Wider";
    mark.onmousemove = (event) => event.stopPropagation();
    document.documentElement.onmouseleave = () => { mark.remove() }; 1`);
  const { debugger: host } = await window.page.ready;
  const isShown = async () => {
    const { root } = await host.call("DOM.getDocument", { depth: -1, pierce: true });
    // The protocol lists attributes as names and values in turn, hence the search for "title"
    // directly followed by its value. Piercing takes shadow trees along.
    const text = JSON.stringify(root);
    return text.includes("cursor: col-resize") && text.includes('"title","Wider"');
  };
  // Runs through 310, 380, 370 and so on down to 320 and then 310 again, so each look has a move
  // to a new height before it. A move that was lost, or came too early, is made good by the next.
  for (let y = 310; !(await isShown()); y = 310 + (y % 80)) await mouse("mouseMoved", 440, y);
  // Beyond the view's width of 600, so the pointer is over the host now and the guest must be told
  // that it has left.
  await mouse("mouseMoved", 640, 340);
  await until(() => inGuest("!mark.isConnected"));
});

test("a page gets smaller and larger as in a browser, and is pressed where it shows", async () => {
  const { debugger: host } = await window.page.ready;
  const ctrl = { modifiers: 2 };
  const press = (key: string) =>
    host.call("Input.dispatchKeyEvent", { type: "rawKeyDown", key, ...ctrl });
  const wheel = (deltaY: number) =>
    host.call("Input.dispatchMouseEvent", {
      ...ctrl,
      type: "mouseWheel",
      x: 400,
      y: 250,
      deltaX: 0,
      deltaY,
    });
  // The view stays 600 wide, so the page's own width tells its zoom: 600 / 0.9 is 667 rounded, and
  // 600 / 0.8 is 750.
  const isWide = (width: number) => until(() => inGuest(`innerWidth === ${width}`));
  await inGuest(`mark = document.body.appendChild(document.createElement("button"));
    mark.style = "position: fixed; left: 600px; top: 400px; width: 40px; height: 40px";
    mark.onclick = () => mark.remove()`);
  await click(560, 380); // gives the page the keyboard
  await press("-");
  await isWide(667);
  await wheel(120);
  await isWide(750);
  // The button's middle is at 620, 420 as the page counts, which is outside the view at normal
  // size. At 0.8 it is shown at 496, 336, and a press there has to be counted back.
  await click(620 * 0.8, 420 * 0.8);
  await until(() => inGuest("!mark.isConnected"));

  // The listener is not passive, since only then can it cancel the wheel. A page that does so,
  // like a map, keeps the wheel for itself, and the zoom stays where it was.
  await inGuest(`addEventListener("wheel", (event) => {
      event.preventDefault();
      document.title = "map";
    }, { passive: false, once: true })`);
  await wheel(-120);
  await until(() => inGuest('document.title === "map"'));
  assert.equal(await inGuest("innerWidth"), 750);

  // Not awaited here: for half a second the host's document can't answer, while both keys are sent
  // to the guest. They must still be carried out in their order, smaller first and then back to
  // normal.
  const busy = window.page.run("for (const end = Date.now() + 500; Date.now() < end; );");
  const { debugger: page } = await guest().page.ready;
  // The second key writes "à", as on a French keyboard, but stands where the zero is. Its code has
  // to decide, not its letter.
  for (const pressed of [{ key: "-" }, { key: "à", code: "Digit0" }]) {
    await page.call("Input.dispatchKeyEvent", { type: "rawKeyDown", ...pressed, ...ctrl });
  }
  await busy;
  await isWide(600);
  // A trip through the host's document gives anything that is still waiting there time to act,
  // before the width is looked at once more.
  await window.page.run("0");
  assert.equal(await inGuest("innerWidth"), 600);
});

test("a mouse's button for the way back leads the site back, and not the document around it", async () => {
  await inGuest('location.hash = "further"');
  // The host gets its newer entry after the guest has got its own, so a way back taken by the
  // wrong one would show as a lost "#here".
  await window.page.run('location.hash = "here"');
  const { debugger: host } = await window.page.ready;
  for (const type of ["mousePressed", "mouseReleased"] as const) {
    const back = { x: 600, y: 350, button: "back", clickCount: 1 } as const;
    await host.call("Input.dispatchMouseEvent", { type, ...back });
  }
  await until(() => inGuest('location.hash === ""'));
  assert.equal(await window.page.run("location.hash"), "#here");
});

test("the right button has what the menu does with texts, done in the page", async () => {
  // Only Cut and Paste have roles here, while Undo has just a shortcut. The test below expects
  // Enter alone to cut, and one step down to paste.
  setMenu([
    { label: "File", submenu: [{ label: "Exit", role: "quit" }] },
    {
      label: "Edit",
      submenu: [
        { label: "Undo", accelerator: "CmdOrCtrl+Z" },
        { type: "separator" },
        { label: "Cut", role: "cut" },
        { label: "Paste", role: "paste" },
      ],
    },
  ]);
  const { debugger: host } = await window.page.ready;
  const choose = async (...keys: string[]) => {
    const right = { x: 160, y: 80, button: "right", clickCount: 1 } as const;
    await host.call("Input.dispatchMouseEvent", { type: "mousePressed", ...right });
    await host.call("Input.dispatchMouseEvent", { type: "mouseReleased", ...right });
    // Keys that are sent before the menu is there would go to the text field, so its last entry is
    // waited for in the host's document.
    await until(async () => {
      const { root } = await host.call("DOM.getDocument", { depth: -1, pierce: true });
      return JSON.stringify(root).includes("Paste");
    });
    for (const key of keys) {
      await host.call("Input.dispatchKeyEvent", { type: "rawKeyDown", key });
    }
  };
  const becomes = async (text: string, ...keys: string[]) => {
    let looks = 0;
    await until(async () => {
      // The first look, at 0, opens the menu, and then only every 500th does so again. The looks
      // between them leave a slow choice time to show.
      if (looks++ % 500 === 0) await choose(...keys); // a very busy machine may lose a press
      return inGuest(`text.value === "${text}"`);
    });
  };
  await click(60, 30);
  await inGuest('text.value = "words"; text.select()');
  // The cut takes the words to the clipboard, from which the second choice puts them back, so
  // these two can't change places.
  await becomes("", "Enter");
  await becomes("words", "ArrowDown", "Enter");
});

test("a page is heard from when it was first seen, whatever it plays, also behind another one", async () => {
  // 16,000 zero bytes at two for a sample are 8000 samples, which at 8000 a second is one second
  // of silence; looped, it plays without end.
  const second = Buffer.concat([wavHeader(8000, 1, 8000), Buffer.alloc(16_000)]);
  const silence = `data:audio/wav;base64,${second.toString("base64")}`;
  await inGuest(`sound = new Audio("${silence}"); sound.loop = true; sound.play()`);
  await window.page.run(`document.querySelector("web-view").hidden = true;
    behind = document.body.appendChild(document.createElement("web-view"));
    behind.hidden = true;
    behind.setAttribute("partition", "persist:site");
    behind.setAttribute("src", "https://site.example/"); 1`);
  await until(async () => (await window.page.run('behind.getAttribute("guest-title")')) === "Site");
  // Keeps hold of the page behind and takes it off the list, so that guest() means the first one
  // again.
  const unseen = guests.pop();
  const isMuted = (script: string) => `${script}; sound.play(); sound.muted`;
  const begin = `sound = new Audio("${silence}"); sound.loop = true`;
  // A page that has never been on show is silent even when it starts to play. The first one is
  // hidden as well by now, but it has been seen and stays audible.
  assert.equal(await unseen?.page.run(isMuted(begin)), true);
  assert.equal(await inGuest("sound.muted"), false);
  await window.page.run('document.querySelector("web-view").hidden = behind.hidden = false');
  await until(async () => (await unseen?.page.run("sound.muted")) === false);
  await window.page.run("behind.remove()");
});

test("a page gives its picture also while its view is hidden", async () => {
  const view = 'document.querySelector("web-view").hidden';
  await window.page.run(`${view} = true`);
  await wait(300); // until that has been heard
  await inGuest("document.activeElement.blur()"); // a caret that blinks would draw the page anew
  // A page that stands still has no new frame to offer, so one picture may come from an earlier
  // drawing; three in a row must each be made. The deadline names the one that is missing.
  for (const which of ["first", "second", "third"]) {
    const picture = await deadline(
      guest().read(() => guest().capture()),
      20_000,
      `no ${which} picture`,
    );
    assert.ok(picture.length > 1000);
  }
  await window.page.run(`${view} = false`);
});

test("a page that moves is hardly drawn while its view is scrolled away or it has none, unless it is read or driven", async (t) => {
  const { debugger: connection } = await guest().page.ready;
  let sent = 0;
  const stopCounting = connection.on("Page.screencastFrame", () => sent++);
  /** Moves for two seconds, and gives the frames that the page had and those that went to its view. */
  const move = async (page = guest().page) => {
    const before = sent;
    const drawn = await page.run(`new Promise((done) => {
      const end = performance.now() + 2000;
      let frames = 0;
      const move = () => {
        text.style.width = 200 + (++frames % 9) + "px";
        if (performance.now() < end) requestAnimationFrame(move);
        else done(frames);
      };
      move();
    })`);
    return { drawn: Number(drawn), sent: sent - before };
  };
  const scroll = (top: number) =>
    window.page.run(`document.body.style.height = "5000px"; scrollTo(0, ${top})`);
  // The view ends at 450 in the host's document, so at 3000 it is far out of sight though still
  // part of the page.
  await scroll(3000);
  // The first rounds may still have frames on their way, so this is repeated until a whole round
  // has none.
  await until(async () => (await move()).sent === 0);
  assert.ok((await move()).drawn < 16); // one or two a second when it sleeps
  // Reading wakes the page although its view is still out of sight, and so does attaching a
  // debugger, two lines on.
  assert.ok((await guest().read(move)).drawn > 16);
  await guest().page.debugger.attach();
  assert.ok((await move()).drawn > 16);
  await guest().page.debugger.detach();
  // The sound from the earlier test is still looping: a page that is hardly drawn must not be
  // silenced.
  assert.equal(await inGuest("sound.muted"), false);
  // Also needed by the later tests, whose places count on a host that isn't scrolled.
  await scroll(0);
  await until(async () => (await move()).sent > 6);
  stopCounting();

  const { page: viewless } = await kept.open({ width: 800, height: 600 });
  await viewless.loadURL("https://site.example/");
  const sleeps = () => until(async () => (await move(viewless)).drawn < 16);
  await sleeps();
  // Has to come before attaching, so that a timer set by it is a mocked one and half a minute can
  // pass in a single tick. The rounds meanwhile are timed by the page's own clock, and the real
  // timers are back before until is used again.
  t.mock.timers.enable({ apis: ["setTimeout"] });
  await viewless.debugger.attach();
  await move(viewless); // it is drawn a few times more when it is woken
  assert.ok((await move(viewless)).drawn > 16);
  t.mock.timers.tick(30_000);
  t.mock.timers.reset();
  await sleeps(); // though somebody is attached still
  // A command from whoever is attached wakes the page once more, as attaching did.
  await viewless.debugger.send("Page.enable");
  await move(viewless);
  assert.ok((await move(viewless)).drawn > 16);
  await viewless.destroy();
});

test("a page goes with its document; what it is known by stays, until the partition is cleared", async () => {
  const first = guest();
  await window.page.reload();
  // The reload opens another guest, which may not be ready to run scripts yet; a failure counts as
  // an empty answer and is tried again.
  await until(() => guest() !== first && inGuest("cookies").catch(() => ""));
  await until(() => first.page.isDestroyed);
  assert.match(String(await inGuest("cookies")), /known=yes/);

  await window.page.loadURL("about:blank");
  // With the partition closed, the cookies without an age can only come back if they were kept
  // outside the running browser. The next request for the root sets signedIn by them.
  await kept.close();
  const second = guest();
  await window.page.loadURL("https://host.example/");
  await until(() => guest() !== second && inGuest("cookies").catch(() => ""));
  assert.match(String(await inGuest("cookies")), /known=yes/);
  assert.ok(signedIn);

  await window.page.loadURL("about:blank");
  await kept.clear();
  // Clearing empties the folder of kept partitions but leaves the application's own folder
  // standing.
  assert.deepEqual(await readdir(join(home, "Tavren", "partitions", "kept")), []);
  assert.ok((await stat(join(home, "Tavren"))).isDirectory());
});

test("a page whose browser has ended by itself is there again once it is loaded", async () => {
  await window.page.loadURL("https://host.example/");
  const said = (what: string) =>
    window.page.run(`document.querySelector("web-view").getAttribute("guest-${what}")`);
  await until(async () => (await said("title")) === "Site");
  // A Chromium browser starts its helpers with --type=, so the command without it is the main
  // process. The path narrows it to this partition and leaves the window's own browser running.
  const isBrowser = (command: string) =>
    command.includes("partitions/kept/site") && !command.includes("--type=");
  for (const [pid, command] of processesFor(home)) if (isBrowser(command)) process.kill(pid);
  await until(async () => (await said("id")) === "");
  await window.page.run(`document.querySelector("web-view").dispatchEvent(new Event("go-reload"))`);
  // The element's id must be that of the newest guest, which shows that a new page was opened and
  // announced rather than the old one named again.
  await until(async () => Number(await said("id")) === guest().page.id);
  await until(() => inGuest("document.title === 'Site'").catch(() => false));
  await window.page.loadURL("about:blank");
});

test("a page whose process has ended doesn't look as if it were there, and a press loads it again", async () => {
  await window.page.loadURL("https://host.example/");
  // The site's background has no red at all. More than 100 of it means that something lighter has
  // taken the page's place.
  const red = async () => Number((await colourAt(500, 300))[0]);
  const isShown = async () => (await red()) === 0;
  await until(isShown);
  // Twice, because the page that was loaded again must also be watched for its end.
  for (const _ of ["first", "second"]) {
    await guest().page.forceCrash();
    await until(async () => (await red()) > 100);
    await click(500, 300);
    await until(isShown); // at first as it was
    await until(() => inGuest("document.title === 'Site'").catch(() => false));
    assert.equal(await window.page.run("document.activeElement.localName"), "web-view");
  }
  await window.page.loadURL("about:blank");
});

test("files that a page has begun to save come whole, though the page is closed and its site old", async () => {
  // Random bytes, so that a part that is missing, doubled or out of place can't go unnoticed in
  // the comparison.
  const films = randomBytes(3000);
  // All three downloads wait for this one promise after 2000 of their 3000 bytes, which keeps them
  // unfinished until the test lets them go on together.
  const rest = Promise.withResolvers<void>();
  publish("files.example", async ({ url }, response) => {
    if (url !== "/") {
      response.setHeader("content-type", "application/octet-stream");
      response.write(films.subarray(0, 2000)); // the browser wants to see what it is
      await rest.promise;
      response.end(films.subarray(2000));
    } else {
      response.setHeader("content-type", "text/html");
      response.end(`<a href="/films.zip">Save</a> <a href="/more.zip" target="_blank">Save</a>
        <iframe name="unseen" hidden></iframe> <a href="/all.zip" target="unseen">Save</a>`);
    }
  });
  // Holds the files that are under way: noteFile adds one when it begins and takes it out when it
  // ends. Its size is what the steps below wait for.
  const coming = new Set<string>();
  const files = partition("passing");
  files.rules = {
    addressesOf: ({ host }) => systemResolve(host),
    savesFiles: true,
    noteFile: (file, isComing) => (isComing ? coming.add(file) : coming.delete(file)),
    mayUse: () => false,
  };
  const guest = await files.open({ width: 800, height: 600 });
  const { page } = guest;
  page.rules.popup = () => guest.popupOf({ width: 400, height: 400 }, () => {});
  await page.loadURL("http://files.example/"); // where browsers ask before they keep an archive
  const saved = join(home, "Downloads");
  // The three links save in different ways: from the page itself, by way of a new page, and
  // through a hidden frame. Waiting for the count to pass the index, so 1 after link 0, makes sure
  // that each has begun before the next is pressed.
  for (const link of [0, 1, 2]) {
    await page.run(`document.links[${link}].click()`);
    await until(() => coming.size > link);
  }
  await until(() => allWindows().length === 1); // none stays open that was only there for a file
  await page.destroy();
  await wait(4000); // without a page or a file its browser would have gone
  assert.equal(coming.size, 3); // whoever closes the application is asked first
  // Only now do the last 1000 bytes go out, long after the page that asked for them was destroyed.
  rest.resolve();
  for (const name of ["films.zip", "more.zip", "all.zip"]) {
    const read = async () => {
      // A file that isn't there yet counts as nothing, so until asks again instead of failing.
      const file = await readFile(join(saved, name)).catch(() => null);
      return file?.length ? file : null; // the browser makes an empty one just before it moves the films there
    };
    assert.deepEqual(await until(read), films);
  }
  await until(() => coming.size === 0);
});
