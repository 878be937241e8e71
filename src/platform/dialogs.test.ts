/*
 * Asks questions and chooses paths through the three dialog functions, and checks what each answer
 * becomes. The first tests operate real windows with xdotool, on a display that the very first
 * test starts. The later ones put small programs named zenity, osascript or powershell.exe on the
 * PATH, which answer by themselves or refuse what they are asked. Changes to PATH and HOME stay
 * for the tests that follow, so the order of the tests matters.
 */
import assert from "node:assert/strict";
import { mkdir, mkdtempDisposable, readFile, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { basename, delimiter, join } from "node:path";
import test from "node:test";
import { setTimeout as sleep } from "node:timers/promises";
import { otherSystem } from "../../tests/other-system.ts";
import { messageBox, openDialog, saveDialog } from "./dialogs.ts";
import { folder } from "./identity.ts";
import { run } from "./run.ts";

// A display of whoever runs the tests would make the first test open real windows there.
delete process.env.DISPLAY;
delete process.env.WAYLAND_DISPLAY;

test("without a display nobody is waited for", async () => {
  const question = { message: "Leave?", buttons: ["Leave", "Stay"], defaultId: 0, cancelId: 1 };
  // The answer is the cancel button's index, 1, and not the default's, 0.
  assert.equal(await messageBox({ type: "question", ...question }), 1);
  assert.equal(await openDialog({ files: true }), undefined);

  // From here on there is one. A second copy of the module starts it, so that the dialogs take it for real.
  const copy = "./display.ts?copy";
  await (await import(copy)).ensureDisplay();
});

/** Does something in a dialog until it answers: one that is just opening takes no notice. */
async function actIn<T>(dialog: Promise<T>, at: [x: string, y: string], ...action: string[]) {
  let isOpen = true;
  // `isOpen` turns false before `closed` settles, so the loop ends right after the race that sees
  // it. If the dialog fails, so does `closed`, and the race throws.
  const closed = dialog.finally(() => {
    isOpen = false;
  });
  // Takes the first visible window that has a name, as %1, and moves the pointer to a place
  // measured from that window's corner.
  const pointer = ["search", "--onlyvisible", "--name", ".", "mousemove", "--window", "%1", ...at];
  while (isOpen) {
    try {
      await run("xdotool", pointer, AbortSignal.timeout(10_000));
      // The action names no window: a click lands where the pointer was just put. It is skipped
      // when the search before it finds nothing.
      await run("xdotool", action, AbortSignal.timeout(10_000));
    } catch {
      // there is no window yet
    }
    // An answer ends the pause at once; otherwise the action is tried again after 300 ms.
    await Promise.race([closed, sleep(300)]);
  }
  return dialog;
}

const TEXT: [string, string] = ["20", "20"];
/**
 * First on the screen, not in the list: a click here is expected to answer 1, which is the second
 * of BUTTONS.
 */
const FIRST_BUTTON: [string, string] = ["60", "100"];
/**
 * The underscore, the ampersand and the angle brackets could be taken for a shortcut key or for
 * markup, but have to come through as plain text.
 */
const BUTTONS = ["Leave", "Save_first & <leave>", "Stay"];
/**
 * Return gives the default, whichever it is, and Escape gives the `cancelId` of 2 even where the
 * default is 0.
 */
const answers: [action: string, at: typeof TEXT, defaultId: number, answer: number][] = [
  ["key Return", TEXT, 0, 0],
  ["key Return", TEXT, 2, 2],
  ["key Escape", TEXT, 0, 2],
  ["click 1", FIRST_BUTTON, 0, 1],
];
for (const [action, at, defaultId, answer] of answers) {
  const means = `'${action}' means '${BUTTONS[answer]}'`;
  test(`with '${BUTTONS[defaultId]}' as the default, ${means}`, async () => {
    const question = { message: "Leave?", buttons: BUTTONS, defaultId, cancelId: 2 };
    const answered = messageBox({ type: "question", ...question });
    // xdotool takes its command and argument apart, so "click 1" becomes "click" and "1".
    assert.equal(await actIn(answered, at, ...action.split(" ")), answer);
  });
}

test("a message box closes when its question has become pointless", async () => {
  // The message begins like a command-line option, and must not be read as one.
  const question = { message: "-- Wait?", buttons: ["Wait", "Stop"], defaultId: 0, cancelId: 1 };
  const signal = AbortSignal.timeout(500);
  // An aborted question answers with its `cancelId` instead of failing.
  assert.equal(await messageBox({ type: "warning", ...question, signal }), 1);
});

// One locale knows nothing beyond ASCII, and the other doesn't exist on the system.
for (const LC_ALL of ["C", "xx_XX.UTF-8"]) {
  test(`a question in Japanese can be asked where the system's locale is ${LC_ALL}`, async () => {
    const before = process.env.LC_ALL;
    process.env.LC_ALL = LC_ALL;
    const question = {
      message: "離れますか？",
      buttons: ["離れる", "とどまる"],
      defaultId: 0,
      cancelId: 1,
    };
    const answered = messageBox({ type: "question", ...question });
    assert.equal(await actIn(answered, TEXT, "key", "Return"), 0);
    // Assigning undefined would leave the text "undefined" in the environment.
    if (before === undefined) delete process.env.LC_ALL;
    else process.env.LC_ALL = before;
  });
}

test("a file is chosen whatever its name, or a folder, or nothing", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-dialogs-"));
  process.env.HOME = temp.path;
  // A line break within the name shows whether the answer is cut at its first line.
  const film = join(temp.path, "Ein Film\nfür 保存.mp4");
  const filter = { name: "MP4", extensions: ["mp4"] };
  const target = saveDialog({ defaultPath: film, filter });
  assert.equal(await actIn(target, TEXT, "key", "Return"), film);
  const videos = folder("videos");
  // The dialog is expected to begin in this folder, so it has to exist before Return can choose
  // it.
  await mkdir(videos, { recursive: true });
  const place = openDialog({ folders: true });
  assert.deepEqual(await actIn(place, TEXT, "key", "Return"), [videos]);
  const none = openDialog({ folders: true });
  // Cancelling gives undefined, not an empty list.
  assert.equal(await actIn(none, TEXT, "key", "Escape"), undefined);
});

/** Has a program stand in for the one that asks. */
async function answerBy(folder: string, script: string) {
  await writeFile(join(folder, "zenity"), `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  // Standing first on the PATH, it is found before an installed program of that name.
  process.env.PATH = `${folder}${delimiter}${process.env.PATH}`;
}

test("several files come apart whatever their names", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-dialogs-"));
  // Two slashes separate the paths, and the third begins the next one. A line break can't separate
  // them, as the first name contains one; only the last line break is dropped.
  await answerBy(temp.path, "printf '/films/a\\n/b.mp4///films/c d.mp4\\n'"); // as the real one prints
  const paths = await openDialog({ files: true, multi: true });
  assert.deepEqual(paths, ["/films/a\n/b.mp4", "/films/c d.mp4"]);
});

test("a new name gets its extension, and takes no other file's place unasked", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-dialogs-"));
  const mine = join(temp.path, "Mine");
  // Names the chosen file without an extension, but exits with 1, as for a refusal, once any
  // argument mentions Mine.mp4.
  await answerBy(temp.path, `case "$*" in *Mine.mp4*) exit 1;; esac; echo '${mine}'`);
  const filter = { name: "MP4", extensions: ["mp4"] };
  const save = () => saveDialog({ defaultPath: join(temp.path, "film.mp4"), filter });
  assert.equal(await save(), `${mine}.mp4`);
  // Now that the completed name is taken, a second question has to mention it, and the program
  // refuses that one.
  await writeFile(`${mine}.mp4`, "");
  assert.equal(await save(), undefined); // it was asked about, and refused
});

/** Has the Mac's panels answer, whose script runs here as it would there. */
const MAC_PANELS = `#!${process.execPath}
const [, , , , , text, asked] = process.argv;
const panel = {
  level: 0,
  // The system leaves the studio in front, whose window would hide it.
  get runModal() { return this.level > 0 ? 1 : 0; },
};
const path = (name) => ({ path: panel.directoryURL + "/" + name });
Object.defineProperties(panel, {
  URL: { get: () => path(panel.nameFieldStringValue) },
  URLs: {
    get: () => ({
      count: panel.canChooseFiles && panel.canChooseDirectories && panel.allowsMultipleSelection ? 2 : 1,
      objectAtIndex: (i) => path(["eins\\n.mp4", panel.allowedFileTypes.join()][i]),
    }),
  },
});
const $ = Object.assign((value) => value, {
  NSApplication: { sharedApplication: { setActivationPolicy() {}, activateIgnoringOtherApps() {} } },
  NSURL: { fileURLWithPath: (path) => path },
  NSOpenPanel: { openPanel: panel },
  NSSavePanel: { savePanel: panel },
});
const ObjC = { import() {}, unwrap: (value) => value };
const displayAlert = (title, { message, buttons, defaultButton }) => {
  return { buttonReturned: title + message === "Leave?Now" ? buttons[defaultButton - 1] : "" };
};
const Application = { currentApplication: () => ({ displayAlert }) };
const script = new Function("$", "ObjC", "Application", text + "; return run");
console.log(script($, ObjC, Application)([asked]));
`;

test("on a Mac the system's own panels choose files, folders and where to save", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-dialogs-"));
  // The panel answers only if the script has raised its `level` above 0, and otherwise counts as
  // cancelled. It puts its paths together from the folder and the name that the script has set.
  await writeFile(join(temp.path, "osascript"), MAC_PANELS, { mode: 0o755 });
  process.env.PATH = `${temp.path}${delimiter}${process.env.PATH}`;
  process.env.HOME = temp.path;
  using _ = otherSystem("darwin");
  const filter = { name: "Media", extensions: ["mp4", "wav"] };
  const save = { defaultPath: "/films/Mein Film.mp4", filter };
  assert.equal(await saveDialog(save), "/films/Mein Film.mp4");
  const open = { files: true, folders: true, multi: true, filters: [filter] };
  const names = (await openDialog(open))?.map((path) => basename(path));
  // Two paths come back only if files, folders and multiple selection were all allowed. The second
  // is named after the file types that the panel received, which shows that the filter arrived.
  assert.deepEqual(names, ["eins\n.mp4", "mp4,wav"]);
  process.env.PATH = temp.path; // here no window of our own can open, either
  const question = { message: "Leave?", detail: "Now", buttons: ["Stay", "Leave"], cancelId: 0 };
  // The alert counts its buttons from one: `defaultId` 1 becomes button 2, "Leave", which is index
  // 1 again. Any other title or detail would press no button.
  assert.equal(await messageBox({ type: "error", ...question, defaultId: 1 }), 1);
});

/** Reads its script as the real one would, and stands for who chooses or reads what is shown. */
const POWERSHELL = `#!${process.execPath}
const [flags, encoded] = [process.argv.slice(2, -1), process.argv.at(-1)];
if (flags.join() !== "-NoProfile,-NonInteractive,-Sta,-EncodedCommand") process.exit(64);
const script = Buffer.from(encoded, "base64").toString("utf16le");
const [, text] = /^.asked = ConvertFrom-Json '((?:[^'\u2018-\u201b]|(['\u2018-\u201b])\\2)*)'$/m.exec(script);
const asked = JSON.parse(text.replaceAll(/(['\u2018-\u201b])\\1/g, "$1"));
for (const [, name] of script.matchAll(/[$]asked[.](\\w+)/g)) if (!(name in asked)) process.exit(65);
if (asked.isFolder) process.stdout.write(asked.folder);
else if (asked.isSaving) process.stdout.write(asked.folder + "/" + asked.name);
else if (asked.multi) process.stdout.write(["eins.mp4", asked.filter.split("|")[1]].join("|"));
else if (asked.text) require("fs").writeFileSync(__dirname + "/told", asked.text);
`;

test("on Windows the system's own panels choose files, a folder and where to save", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-dialogs-"));
  // This program exits with 64 if its flags differ, and with 65 if the script reads a member of
  // `$asked` that it wasn't given.
  await writeFile(join(temp.path, "powershell.exe"), POWERSHELL, { mode: 0o755 });
  process.env.PATH = temp.path;
  using _ = otherSystem("win32");
  // A bar separates names from patterns in a Windows filter. One left in the name would make the
  // program answer "Ton" instead of the pattern.
  const filter = { name: "Film|Ton", extensions: ["mp4", "wav"] };
  // PowerShell takes curly single quotes for straight ones, so both kinds have to be doubled
  // within its quoted text.
  const defaultPath = "/films/Jim’s 'Film' 保存.mp4";
  assert.equal(await saveDialog({ defaultPath, filter }), defaultPath);
  const choosing = () => openDialog({ files: true, multi: true, filters: [filter] });
  const pressedTwice = await Promise.all([choosing(), choosing()]);
  // The second request comes while the first is still open, and gets undefined instead of another
  // panel.
  assert.deepEqual(pressedTwice, [["eins.mp4", "*.mp4;*.wav"], undefined]);
  // Without `multi` the program prints nothing, which means that nothing was chosen.
  assert.equal(await openDialog({ files: true }), undefined); // cancelled
  // The last file was the bare "eins.mp4", whose folder is ".".
  assert.deepEqual(await openDialog({ folders: true }), ["."]); // where the last files were
  const question = {
    message: "Läuft nicht",
    detail: "満杯",
    buttons: ["Log", "Quit"],
    cancelId: 1,
  };
  // This panel only tells and offers no choice, so the answer is `cancelId`.
  assert.equal(await messageBox({ type: "error", ...question, defaultId: 1 }), 1);
  assert.equal(await readFile(join(temp.path, "told"), "utf8"), "Läuft nicht\n\n満杯");
});
