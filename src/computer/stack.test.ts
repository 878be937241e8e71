/*
 * Runs the whole computer-use stack against a simulated desktop and checks three things: what an
 * agent is answered, what the creator is asked, and what the desktop was told to do. Each test
 * builds its own desk(), whose chat() sends tool calls through a real tool server. A confirmation
 * becomes a card in cards and takes the next entry of answers, so answers must be queued before
 * the call that needs them. Tests change windows between calls, or while the pill opens, to
 * provoke races. Disposing the desk shuts the stack down and waits until its processes are gone.
 */
import "../../tests/own-home.ts";
import assert from "node:assert/strict";
import { hash } from "node:crypto";
import { existsSync } from "node:fs";
import { mkdir, mkdtempDisposable, readdir, readFile, stat, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import { test } from "node:test";
import { installDesktopPrograms } from "../../tests/desktop/install.ts";
import { kitNeeds } from "../../tests/kit-needs.ts";
import { processesFor, until } from "../../tests/processes.ts";
import { toolServer } from "../../tests/tool-server.ts";
import type { ConfirmCall, Verdict } from "../agents/tool-server/tool-contract.ts";
import type { PublicMediaEntry } from "../core/answers/media.ts";
import type { PointerSummary } from "./recording/pointer-trace.ts";
import { createComputerUseStack } from "./stack.ts";
import type { PillPress } from "./takeover/takeover-monitor.ts";

type Answer = Record<string, unknown>;

/** Agents at a small desktop, with a project to film into. */
async function desk({ platform = "darwin", editorAnswers = true } = {}) {
  // If building the desk fails halfway, this stack disposes of what exists so far. Once all is
  // built, steps.move() below empties it and hands the duty to the returned object.
  await using steps = new AsyncDisposableStack();
  const temp = steps.use(await mkdtempDisposable(join(tmpdir(), "desk-")));
  const own = (...names: string[]) => join(temp.path, ...names);
  const programs = own("programs");
  const desktop = installDesktopPrograms(programs, own("agents", "agent-desktop"));
  const [project, workspace] = [own("project"), own("workspace")];
  for (const folder of [project, workspace]) await mkdir(folder);
  const noted: PointerSummary[] = [];
  const brought: unknown[] = [];
  // register_media looks takes up at the time of the call, so a test can replace it later to keep
  // the editor busy.
  const editor = { async takes() {} };
  const { needs, notes } = kitNeeds({
    editor: editorAnswers
      ? {
          register_media: () => editor.takes().then(() => ({ ok: true })),
          "tavren/release": () => ({}),
        }
      : {},
    projectFolder: async () => project,
    folderlessMediaDir: () => own("media"),
    registerMedia: async ([path = ""]) => [
      { contentSig: basename(path), path } as PublicMediaEntry,
    ],
    imported: (_chat, media) => brought.push(...media),
  });
  // Does nothing until a pill has been asked for. From then on it holds the callback of the latest
  // one.
  let press: (how: PillPress) => void = () => {};
  // Open pills are kept by their state object, so closing one recording's pill doesn't hide that
  // of another.
  const pills = new Set<object>();
  const pill = { isOpen: () => pills.size > 0, async opens() {} };
  const stack = createComputerUseStack({
    ...needs,
    userDataDir: temp.path,
    tempDir: own("tmp"),
    agentDesktopBin: () => desktop.agentDesktop,
    recorderBin: () => desktop.recorder,
    platform,
    openExternalUrl: async () => {},
    // Answers with the simulated desktop's pointer, not with that of the machine the tests run on.
    getCursorPoint: () => desktop.read().pointer,
    getLocale: () => "en",
    skillTaint: {
      evaluate: async () => ({ tainted: false, explicitSkills: [], ambientSkills: [] }),
    },
    // A simulated window with this pid counts as the studio's own, whatever application name it
    // bears.
    ownPids: () => new Set([900_003]),
    browserProfilesRootDir: () => own("browser-profiles"),
    notePointer: async (_id, _film, pointer) => void noted.push(pointer),
    async openPill(state, pressed) {
      press = pressed;
      // Awaited before the pill counts as open, so a test can move windows at this moment or hold
      // the pill back.
      await pill.opens();
      pills.add(state);
      return { update() {}, close: () => void pills.delete(state) };
    },
  });
  const server = steps.use(await toolServer({ tools: stack.tools, jobs: undefined }));
  const cards: ConfirmCall[] = [];
  const answers: string[] = [];
  const confirm = async (card: ConfirmCall): Promise<Verdict> => {
    cards.push(card);
    // With no answer queued the creator allows once, so a test queues only the answers that matter
    // to it. Only "reject" is a refusal.
    const optionId = answers.shift() ?? "allow_once";
    return optionId === "reject" ? false : { allowed: true, optionId };
  };
  /** What a chat's agent is answered: a receipt, or the words of a refusal. */
  const chat = (sessionId: string) => {
    const { call } = server.open({ sessionId, workspace }, confirm);
    return async (name: string, args: object): Promise<Answer> => {
      const { text, isError } = await call(name, args);
      // A refusal is returned under refused and not thrown, so tests can match its code. Any
      // successful answer must be valid JSON.
      return isError ? { refused: text } : JSON.parse(text);
    };
  };
  // Deferred last and therefore run first: the stack stops while its server and the temporary
  // folder still exist. Processes are found by that folder's path, which is unique to this desk.
  steps.defer(async () => {
    await stack.shutdown();
    await until(() => processesFor(temp.path).size === 0); // none is left
  });
  const all = steps.move();
  return {
    ...{
      desktop,
      stack,
      chat,
      cards,
      answers,
      pill,
      editor,
      noted,
      brought,
      notes,
      jobs: needs.jobs,
      project,
      workspace,
      own,
    },
    // Wrapped, because press is assigned again with each pill. Returning the variable itself would
    // hand out the first, empty function for good.
    press: (how: PillPress) => press(how),
    programs: () => processesFor(temp.path),
    [Symbol.asyncDispose]: () => all.disposeAsync(),
  };
}

const NOTEBOOK = { app: "Notebook" };

test("an agent looks, is allowed, and clicks; passwords, wallets and the studio stay out of reach", async () => {
  await using at = await desk();
  const call = at.chat("s1");
  // Answers the snapshot's card for the whole chat, which is why the click after it adds no second
  // card.
  at.answers.push("allow_session");
  const seen = await call("computer_observe", { action: "snapshot", ...NOTEBOOK });
  assert.equal(JSON.stringify(seen).includes("bounds"), false, JSON.stringify(seen));
  const click = (ref: string) => call("computer_act", { action: "click", ref });
  assert.equal((await click("@s1:e1")).ok, true);
  assert.equal(at.desktop.element("@s1:e1")?.clicks, 1);
  assert.equal(at.cards.length, 1); // allowed for the chat

  // Text that begins with two hyphens has to arrive as text and not be read as an option of the
  // command. The Chinese characters must come through unchanged.
  const typed = { action: "type", ref: "@s1:e3", text: "--headed 牛奶" };
  assert.equal((await call("computer_act", typed)).ok, true);
  assert.equal(at.desktop.element("@s1:e3")?.value, "--headed 牛奶");

  // "Publish now" asks although the application is already allowed. Even allow_session covers just
  // the one click, so the second asks again and is rejected: one card before, three after.
  at.answers.push("allow_session", "reject");
  assert.equal((await click("@s1:e2")).ok, true);
  assert.match(String((await click("@s1:e2")).refused), /did not allow/);
  const [, card] = at.cards;
  assert.deepEqual(card?.computerUse, {
    ...{ scope: "high_stakes_action", targetApp: "Notebook", windowTitle: "Shopping" },
    ...{ actionLabel: "Publish now", highRisk: true },
  });
  assert.equal(at.cards.length, 3); // asked each time
  assert.match(String((await click("@s1:e4")).refused), /^SENSITIVE_CREDENTIAL_FIELD/);

  // Put in front, and Notebook by its name and bundle id. Only its pid gives it away as the
  // studio's own window.
  at.desktop.change(({ windows }) => {
    const about = { app_name: "Notebook", bundle_id: "com.example.notebook", pid: 900_003 };
    windows.unshift({ ...about, id: "w-0", title: "Tavren", bounds, elements: [] });
  });
  // Naming the application in lower case is no way round the block, and neither is giving just a
  // window id.
  for (const args of [{ app: "exodus" }, { windowId: "w-2" }, { windowId: "w-0" }]) {
    const refused = await call("computer_window", { action: "minimize", ...args });
    assert.match(String(refused.refused), /^SENSITIVE_APP_BLOCKED/);
  }
  const { windows } = await call("computer_observe", { action: "windows" });
  assert.deepEqual(
    (windows as { id: string }[]).map(({ id }) => id),
    ["w-1"],
  );
  // By the application's name, the studio's own window would have been closed.
  await call("computer_window", { action: "minimize", ...NOTEBOOK });
  // The command names the window by its id, so the choice between two windows called Notebook
  // isn't left to the desktop program.
  assert.equal(at.desktop.commands().at(-1), "minimize --window-id w-1");
  assert.equal(at.desktop.window("w-0").minimized, undefined);
});
/**
 * The test above may use this constant although it is declared later: it awaits desk() first, and
 * by then the module has run to its end.
 */
const bounds = { x: 500, y: 400, width: 100, height: 100 };

test("a step that could go wrong is refused before anybody is asked", async () => {
  await using at = await desk();
  const call = at.chat("s1");
  // No snapshot or screenshot is taken beforehand, so each refusal has to come from the arguments
  // and from what the chat doesn't have, such as the screenshot "ss_0".
  const cases: [tool: string, args: object, refusal: RegExp][] = [
    ["act", { action: "click", ref: "e12" }, /^INVALID_REF/],
    ["act", { action: "press", key: "--headed", ...NOTEBOOK }, /^INVALID_ARGS/],
    ["act", { action: "select", ref: "@s1:e3", text: "--headed" }, /^INVALID_ARGS/],
    ["act", { action: "wait", wait: { text: "Saved" } }, /^TARGET_REQUIRED/],
    ["act", { action: "double_click", ref: "@s1:e1" }, /^HEADED_REQUIRED/],
    ["act", { action: "type", ref: "@s1:e3", text: "é".repeat(5001) }, /^TEXT_TOO_LONG/],
    ["window", { action: "launch", app: "/bin/zsh" }, /^SHELL_LAUNCH_BLOCKED/],
    ["window", { action: "launch", app: "Safari --args" }, /^SHELL_LAUNCH_BLOCKED/],
    ["window", { action: "launch", app: "Terminal" }, /^SHELL_LAUNCH_BLOCKED/],
    ["window", { action: "launch", app: "iTerm.app" }, /^SHELL_LAUNCH_BLOCKED/],
    ["window", { action: "focus", ...NOTEBOOK }, /^HEADED_REQUIRED/],
    ["observe", { action: "screenshot", screen: 1, app: "" }, /^INVALID_ARGS/],
    ["pointer", { action: "click", screenshotId: "ss_0", x: 1, y: 1 }, /^SCREENSHOT_EXPIRED/],
  ];
  for (const [tool, args, refusal] of cases) {
    assert.match(String((await call(`computer_${tool}`, args)).refused), refusal);
  }
  // Checked once after all cases: a single card or command from any of them would fail here.
  assert.deepEqual([at.cards, at.desktop.commands()], [[], []]);
});

test("a point in a screenshot is where it was seen, or nothing is clicked", async () => {
  await using at = await desk();
  const call = at.chat("s1");
  const shoot = async (of: object) =>
    (await call("computer_observe", { action: "screenshot", ...of })).screenshotId;
  const point = (screenshotId: unknown, x: number, y: number, more: object = {}) =>
    call("computer_pointer", { action: "click", screenshotId, x, y, ...more });
  const shot = await shoot(NOTEBOOK);
  // The picture has two pixels to each unit of the window: 60 / 2 = 30 and 150 / 2 = 75. Adding
  // the window's corner at 40, 60 gives the point 70, 135 on the screen.
  assert.deepEqual((await point(shot, 60, 150)).mappedPoint, {
    winX: 30,
    winY: 75,
    absX: 70,
    absY: 135,
  });
  assert.equal(at.desktop.element("@s1:e1")?.clicks, 1);

  const shift = (window: string, x: number) =>
    at.desktop.change(({ windows }) => {
      for (const one of windows) if (one.id === window) one.bounds.x = x;
    });
  // A move from 40 to 43 is enough. The old screenshot would now lead to a point three units
  // beside the one that was seen.
  shift("w-1", 43);
  assert.match(String((await point(shot, 60, 150)).refused), /^WINDOW_GEOMETRY_CHANGED/);

  const display = await shoot({ screen: 0 });
  // A point on a display belongs to no one window, so it needs the real pointer and is refused
  // without headed.
  assert.match(String((await point(display, 9, 9)).refused), /^HEADED_REQUIRED/);
  assert.equal((await point(display, 200, 640, { headed: true })).ok, true);
  // The same screenshot serves for both points, but at this one a protected window lies on top,
  // and the refusal names it.
  const refused = await point(display, 1000, 780, { headed: true });
  assert.match(String(refused.refused), /^OCCLUDED_BY_BLOCKED_WINDOW.*"Exodus"/);

  const again = await shoot(NOTEBOOK);
  // The window moves while the pill opens, so its place has to be compared again after that. A
  // check made only at the start of the call would let this click through.
  at.pill.opens = async () => shift("w-1", 90);
  const late = await point(again, 60, 150, { headed: true });
  assert.match(String(late.refused), /^WINDOW_GEOMETRY_CHANGED/);
});

test("a control that couldn't be read at first isn't harmless for ever", async () => {
  await using at = await desk();
  const call = at.chat("s1");
  const click = () => call("computer_act", { action: "click", ref: "@s9:e1", ...NOTEBOOK });
  // Allows the application for the chat while the ref can't be read yet. That must not cover the
  // button which appears under the same ref afterwards.
  at.answers.push("allow_session");
  assert.match(String((await click()).refused), /^STALE_REF/);
  at.desktop.change(({ windows: [notebook] }) => {
    notebook?.elements.push({ ref: "@s9:e1", role: "button", name: "Pay now", bounds });
  });
  assert.equal((await click()).ok, true);
  assert.match(JSON.stringify(at.cards.at(-1)?.computerUse), /high_stakes_action.*Pay now/);

  // It can be read only after the creator would have been asked.
  const act = at.stack.tools.find(({ name }) => name === "computer_act");
  // The tool is used directly, without the server, so that the desktop can change between the
  // question whether to confirm and the step itself.
  const ctx = { sessionId: "s1", projectId: "p1", mode: "edit" } as const;
  const late = { action: "click", ref: "@s9:e2", ...NOTEBOOK };
  const { signal } = new AbortController();
  // The application is already allowed and the control can't be read, so at this point there is
  // nothing to ask about.
  assert.deepEqual(await act?.confirmDetail?.(late, ctx, signal), { skipConfirm: true });
  at.desktop.change(({ windows: [notebook] }) => {
    notebook?.elements.push({ ref: "@s9:e2", role: "button", name: "Place order", bounds });
  });
  // The step has to read the control again itself. Now it finds a button that needs consent nobody
  // gave, and must refuse it without a click.
  await assert.rejects(async () => act?.call(late, ctx, signal), /CONFIRMATION_REQUIRED/);
  assert.equal(at.desktop.element("@s9:e2")?.clicks, undefined);

  at.desktop.change(({ windows: [notebook] }) => {
    notebook?.elements.push({
      ref: "@s9:e3",
      role: "button",
      name: "Buy now",
      bounds,
      isBusy: true,
    });
  });
  // A control that is there but doesn't answer in time isn't clicked either. Not knowing what it
  // is counts against the step.
  const busy = { action: "click", ref: "@s9:e3", ...NOTEBOOK };
  assert.match(String((await call("computer_act", busy)).refused), /^TIMEOUT/);
  assert.equal(at.desktop.element("@s9:e3")?.clicks, undefined);
});

test("what lies below a ref belongs to the ref's application, whichever else is named", async () => {
  await using at = await desk();
  const call = at.chat("s1");
  at.desktop.change(({ windows }) => {
    const inbox = { ref: "@s2:e1", role: "group", name: "Inbox", bounds };
    windows.push({
      id: "w-3",
      app_name: "Mail",
      pid: 900_004,
      title: "",
      bounds,
      elements: [inbox],
    });
  });
  // In the order of the cards: Notebook for the chat, Mail for one look, then a refusal.
  at.answers.push("allow_session", "allow_once", "reject");
  const look = (args: object) => call("computer_observe", { action: "snapshot", ...args });
  assert.equal((await look(NOTEBOOK)).ok, true);
  assert.equal((await look({ app: "Mail" })).ok, true);
  // The ref lies in Mail while the arguments name Notebook, which is allowed for the whole chat.
  // If the name decided, nobody would be asked and the look would succeed.
  const below = await look({ rootRef: "@s2:e1", ...NOTEBOOK });
  assert.match(String(below.refused), /did not allow/);
  assert.deepEqual(at.cards.at(-1)?.computerUse, { scope: "headless", targetApp: "Mail" });
});

test("a window that isn't on the screen is still known by its id", async () => {
  await using at = await desk();
  const call = at.chat("s1");
  const change = (action: string) => call("computer_window", { action, windowId: "w-1" });
  assert.equal((await change("minimize")).ok, true);
  // A minimized window can't be photographed, but its id must still resolve, or the restore that
  // follows would be impossible.
  const shot = await call("computer_observe", { action: "screenshot", windowId: "w-1" });
  assert.match(String(shot.refused), /^WINDOW_NOT_VISIBLE/);
  const restored = await change("restore");
  assert.equal(restored.ok, true, String(restored.refused));
  // Takes the window away altogether, which has to read differently from one that is merely
  // hidden.
  at.desktop.change(({ windows }) => void windows.shift());
  assert.match(String((await change("minimize")).refused), /^WINDOW_NOT_FOUND/);
});

test("a step with the real pointer isn't taken for the creator's hand", async () => {
  await using at = await desk();
  const call = at.chat("s1");
  await call("computer_observe", { action: "snapshot", ...NOTEBOOK });
  const click = async () => {
    const clicked = await call("computer_act", { action: "click", ref: "@s1:e1", headed: true });
    assert.equal(clicked.ok, true, String(clicked.refused));
  };
  // The step itself moves the pointer here. If that were taken for the creator's hand, the click
  // would end as a takeover.
  await click();
  // The elements move by 600 after their bounds were read, so the pointer ends up far from where
  // this snapshot put them. The next click must succeed all the same.
  await call("computer_observe", { action: "snapshot", includeBounds: true, ...NOTEBOOK });
  at.desktop.change(({ windows: [notebook] }) => {
    for (const { bounds } of notebook?.elements ?? []) bounds.x += 600; // the window was moved
  });
  await click();
});

test("a press with the real pointer reaches no wallet, and not the studio's own card", async () => {
  await using at = await desk();
  const call = at.chat("s1");
  const click = { action: "click", ref: "@s1:e1" };
  const focus = { action: "focus", ref: "@s1:e3", headed: true };
  const refusal = (app: string) => new RegExp(`^OCCLUDED_BY_BLOCKED_WINDOW.*"${app}"`);
  const covers = { x: 50, y: 100, width: 200, height: 100 };
  await call("computer_observe", { action: "snapshot", ...NOTEBOOK });
  at.desktop.change(({ windows }) => {
    const [notebook, wallet] = windows;
    // Swaps the two windows, so the wallet now lies in front of Notebook and over the button.
    if (notebook && wallet) windows.splice(0, 2, { ...wallet, bounds: covers }, notebook);
  });
  // Emptied in place, because confirm keeps pushing to this same array.
  at.cards.length = 0;
  const pressed = await call("computer_act", { ...click, headed: true });
  assert.match(String(pressed.refused), refusal("Exodus"));
  assert.deepEqual(at.cards, []); // nobody is asked for what can't be
  // Without headed the click doesn't go through the real pointer, so the wallet in front of the
  // button is no obstacle.
  assert.equal((await call("computer_act", click)).ok, true);

  // Of an application with more windows, what lies before the element's own one counts.
  at.desktop.change(({ windows }) => {
    const [, notebook] = windows;
    if (!notebook) return;
    // The order is now w-3, wallet, w-1. Measured from Notebook's first window, nothing would lie
    // in front. The element is in w-1, though, and the wallet comes before that.
    const other = { ...notebook, id: "w-3", bounds: { ...covers, y: 400 }, elements: [] };
    windows.unshift(other);
  });
  // This chat has taken no snapshot, so the application is named along with the ref.
  const ofApp = await at.chat("s2")("computer_act", { ...focus, ...NOTEBOOK });
  assert.match(String(ofApp.refused), refusal("Exodus"));

  // Removes w-3 and the wallet, so nothing covers the field when the call begins. The studio's
  // window appears only as the pill opens, and a look taken before that would miss it.
  at.desktop.change(({ windows }) => void windows.splice(0, 2));
  at.pill.opens = async () =>
    at.desktop.change(({ windows }) => {
      const about = { app_name: "Chromium", pid: 900_003, title: "", elements: [] };
      windows.unshift({ ...about, id: "w-9", bounds: { ...covers, width: 300 } });
    });
  assert.match(String((await call("computer_act", focus)).refused), refusal("Chromium"));

  // Where nobody can tell what lies over it, nothing is pressed either.
  at.desktop.change(({ windows }) => {
    // The studio's window still leads the list, so Notebook is at index 1.
    const note = windows[1]?.elements.find(({ ref }) => ref === focus.ref);
    if (note) note.isBusy = true;
  });
  assert.match(String((await call("computer_act", focus)).refused), /^TIMEOUT/);
  assert.equal(at.desktop.element("@s1:e3")?.clicks, undefined);
});

test("the creator takes over while a step runs, and is asked again for the next", async () => {
  await using at = await desk();
  const call = at.chat("s1");
  at.answers.push("allow_session");
  const wait = { action: "press", key: "escape", ...NOTEBOOK, headed: true };
  // Not awaited, since the creator has to press Stop while this step is still under way.
  const pressed = call("computer_act", wait);
  await until(at.pill.isOpen);
  at.press("stop");
  assert.match(String((await pressed).refused), /^HUMAN_TAKEOVER \(pill_stop\)/);
  // Stop came before the key was sent: the pill is closed and the desktop received no command at
  // all.
  assert.deepEqual([at.pill.isOpen(), at.desktop.commands()], [false, []]);
  assert.equal((await call("computer_act", wait)).ok, true);
  // The first answer was allow_session, yet the same step asks again. A takeover ends the
  // permission given for the chat.
  assert.equal(at.cards.length, 2);
});

const start = { action: "start", sourceId: "display:0", label: "Demo" };

test("a recording becomes a film of its project, with its pointer beside it", async () => {
  await using at = await desk();
  const call = at.chat("s1");
  await call("computer_observe", { action: "snapshot", ...NOTEBOOK });
  const started = await call("record_screen", start);
  assert.equal(started.status, "recording");
  // There is one recording at a time for all chats, not one for each.
  assert.match(String((await at.chat("s2")("record_screen", start)).refused), /^ALREADY_RECORDING/);
  await call("computer_act", { action: "click", ref: "@s1:e1" });
  const seen = await call("computer_observe", { action: "snapshot", ...NOTEBOOK });
  // Filming doesn't change what the agent sees: bounds stay out of a snapshot that didn't ask for
  // them.
  assert.equal(JSON.stringify(seen.snapshot).includes("bounds"), false);
  await call("computer_act", { action: "click", ref: "@s1:e1" });
  await call("computer_act", { action: "wait", ref: "@s1:e1" }); // no click
  // Two stops at once share one ending. Both get the same receipt, and the film isn't brought in
  // twice.
  const [first, second] = await Promise.all(
    ["stop", "stop"].map((action) => call("record_screen", { action })),
  );
  assert.deepEqual(first, second);
  const { assetId, inProject, pointer } = first as Answer & { pointer: Answer };
  assert.deepEqual([inProject, pointer.clickCount], ["generated/Demo.mp4", 2]);
  const script = join(at.workspace, String(pointer.workspaceScript));
  const page = { globalThis: {} as Answer };
  // The script gets a plain object under the name globalThis, so what it sets lands there and not
  // in the test's own globals.
  new Function("globalThis", await readFile(script, "utf8"))(page.globalThis);
  assert.deepEqual(Object.keys(page.globalThis.TAVREN_POINTERS as object), [assetId]);
  // registerMedia in desk() gives the file's name as its contentSig. The id is "file_" with the
  // first 12 hex digits of that name's SHA-256.
  assert.equal(assetId, `file_${hash("sha256", "Demo.mp4").slice(0, 12)}`);
  assert.deepEqual(at.noted[0]?.file, "assets/generated/Demo.mp4.pointer.json");

  // After the film got another name, the next one leaves its pointer alone.
  await call("record_screen", { ...start, label: "Demo" });
  const again = await call("record_screen", { action: "stop" });
  assert.equal(again.label, "Demo 2.mp4");

  // In some scripts a short sentence is as long as a file's name may be.
  await call("record_screen", { ...start, label: "演".repeat(90) });
  const long = await call("record_screen", { action: "stop" });
  assert.match(String(long.label), /^演{60,}\.mp4$/);
  // Nothing of the three recordings may stay behind in the temporary folder.
  assert.deepEqual(await readdir(at.own("tmp", "tavren-recorder")), []);
});

type Desk = Awaited<ReturnType<typeof desk>>;
/**
 * Gives the pid of the running recorder, or undefined when there is none, which one of the endings
 * below relies on.
 */
const recorderOf = (at: Desk) =>
  [...at.programs()].find(([, command]) => command.includes("tavren-recorder.ts"))?.[0];
const signalRecorder = (at: Desk, signal: NodeJS.Signals) => {
  const pid = recorderOf(at);
  assert.ok(pid);
  process.kill(pid, signal);
};
/**
 * Each entry brings a recording to its end without record_screen's own stop, and names the reason
 * its receipt must give.
 */
const endings: [how: string, end: (at: Desk) => unknown, reason: string][] = [
  ["its turn", (at) => at.stack.onTurnSettled("s1", "completed"), "turn_completed"],
  ["its chat", (at) => at.stack.onSessionClosed("s1"), "session_closed"],
  ["the pill", (at) => at.press("stop"), "pill_stop"],
  ["a killed recorder", (at) => signalRecorder(at, "SIGKILL"), "recorder_exited"],
  [
    "one that hangs, and films no more",
    async (at) => {
      // A process under SIGSTOP can't react to a request to finish. Settling the turn must
      // therefore get rid of it, and not return while it is still there.
      signalRecorder(at, "SIGSTOP");
      await at.stack.onTurnSettled("s1", "completed");
      assert.equal(recorderOf(at), undefined);
    },
    "turn_completed",
  ],
  ["the studio", (at) => at.stack.shutdown(), "app_shutdown"],
];
for (const [how, end, reason] of endings) {
  test(`a recording that ends with ${how} is kept`, async () => {
    await using at = await desk();
    const call = at.chat("s1");
    const { recordingId } = await call("record_screen", start);
    const filmed = at.own("tmp", "tavren-recorder", String(recordingId), "capture.mp4");
    // Waits until more than 20,000 bytes are on disk, so there is something to keep even when the
    // recorder is killed. A file that doesn't exist yet counts as 0.
    await until(async () => ((await stat(filmed).catch(() => null))?.size ?? 0) > 20_000);
    // Read before the end is brought about, because the job leaves the unfinished list once the
    // film is in its project.
    const { ifInterrupted } = at.jobs.unfinished()[0] ?? {};
    assert.ok(ifInterrupted?.includes(filmed)); // what its agent reads after a crash
    await end(at);
    await until(() => existsSync(join(at.project, "generated", "Demo.mp4")));
    // After a shutdown the film in the project is all that is checked, as the tools aren't called
    // again.
    if (reason === "app_shutdown") return;
    await until(() => at.jobs.unfinished().length === 0);
    // Without an id, stop looks for a recording that still runs in this chat and finds none. With
    // the id the finished one still gives its receipt.
    const blind = await call("record_screen", { action: "stop" });
    assert.match(String(blind.refused), /^NOT_RECORDING: no active .* in this session\.$/);
    const receipt = await call("record_screen", { action: "stop", recordingId });
    assert.equal(receipt.reason, reason);
  });
}

test("a recording may begin while the one before is still being finished, which isn't lost", async () => {
  await using at = await desk();
  const call = at.chat("s1");
  const { recordingId } = await call("record_screen", start);
  const late = Promise.withResolvers<void>();
  // Holds the first recording in its last phase: it is filmed, but the editor hasn't taken it yet.
  at.editor.takes = () => late.promise;
  // Not awaited, because the editor is released only further down.
  void at.stack.onTurnSettled("s1", "completed");
  assert.equal((await at.chat("s2")("record_screen", start)).status, "recording");
  setTimeout(late.resolve, 1000);
  // Called before the editor is released, so it has to wait for the ending already under way and
  // give that one's reason, not a new one.
  const stopped = await call("record_screen", { action: "stop", recordingId });
  assert.equal(stopped.reason, "turn_completed", String(stopped.refused));
});

test("Stop ends a step between two of its commands", async () => {
  await using at = await desk();
  const call = at.chat("s1");
  await call("record_screen", start);
  // The button never goes away, so the step keeps asking for its state and would run for up to 15
  // seconds if nothing stopped it.
  const wait = { action: "wait", ref: "@s1:e1", wait: { state: "gone" }, timeoutMs: 15_000 };
  const waiting = call("computer_act", wait);
  // Makes sure that a command of the waiting step is really running before Stop is pressed.
  await until(() => [...at.programs().values()].some((command) => command.includes(" is --prop")));
  at.press("stop");
  assert.match(String((await waiting).refused), /^ABORTED/);
});

test("a film reaches the editor also when its pointer can't be written", async () => {
  await using at = await desk();
  const call = at.chat("s1");
  // A plain file where a folder is needed makes writing the pointer fail. The agent must hear of
  // it, but the film has been handed over by then.
  await writeFile(join(at.workspace, "edit"), "no folder");
  await call("record_screen", start);
  const stopped = await call("record_screen", { action: "stop" });
  assert.match(String(stopped.refused), /edit/);
  assert.equal(at.brought.length, 1);
});

test("of a film that can't come into its project the agent reads where it is", async () => {
  await using at = await desk();
  const call = at.chat("s1");
  // Blocks the folder that films go to, so this one has to stay where it was recorded.
  await writeFile(join(at.project, "generated"), "no folder");
  await call("record_screen", start);
  const stopped = await call("record_screen", { action: "stop" });
  // If the answer names no path, film is an empty string. No such file exists, so the assertion
  // below fails in that case too.
  const [, film = ""] = /stays as (\S+\.mp4);/.exec(String(stopped.refused)) ?? [];
  assert.ok(existsSync(film), String(stopped.refused));
});

test("a recording that is stopped while it starts ends as soon as it has begun", async () => {
  await using at = await desk();
  const started = at.chat("s1")("record_screen", start);
  // The folder shows that the start has begun, while its answer is still to come. The turn is
  // cancelled in between.
  await until(() => existsSync(at.own("tmp", "tavren-recorder")));
  await at.stack.onTurnSettled("s1", "cancelled");
  // The start still answers with an id, and with that id the agent can find out what became of the
  // recording.
  const { recordingId } = await started;
  const receipt = await at.chat("s1")("record_screen", { action: "stop", recordingId });
  assert.deepEqual([receipt.reason, receipt.inProject], ["turn_cancelled", "generated/Demo.mp4"]);
  assert.equal(at.pill.isOpen(), false);
});

test("what is filmed is shown, also while the chat's former recording is still given up", async () => {
  await using at = await desk();
  const call = at.chat("s1");
  const [asked, late] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  // Only the first pill is held back. The function replaces itself at once, so the next
  // recording's pill opens without delay.
  at.pill.opens = () => {
    at.pill.opens = async () => {};
    asked.resolve();
    return late.promise;
  };
  const former = call("record_screen", start);
  await asked.promise;
  // The former recording can't be given up completely until its pill has opened, so the next one
  // starts while both exist.
  void at.stack.onTurnSettled("s1", "cancelled");
  const next = call("record_screen", start);
  await until(at.pill.isOpen);
  // The former pill opens and is closed again only now, after the next one is showing. That late
  // closing must not take the newer pill with it.
  late.resolve();
  assert.match(String((await former).refused), /^ABORTED/);
  assert.equal((await next).status, "recording");
  assert.equal(at.pill.isOpen(), true);
});

test("without an editor the film and its pointer are in the project all the same", async () => {
  // With no handler for register_media the last step fails. By then the film, its pointer file and
  // the note of the pointer must already be in place.
  await using at = await desk({ editorAnswers: false });
  const call = at.chat("s1");
  await call("record_screen", start);
  const stopped = await call("record_screen", { action: "stop" });
  assert.match(String(stopped.refused), /register_media/);
  assert.ok(existsSync(join(at.project, "generated", "Demo.mp4")));
  assert.ok(existsSync(join(at.project, "assets", "generated", "Demo.mp4.pointer.json")));
  assert.equal(at.noted.length, 1);
});
