import type { FileFilter, Question } from "./dialogs.ts";
import { run } from "./run.ts";

/** What the system's own panels are to let the user choose. */
export type Asked = {
  isSaving: boolean;
  folder: string;
  /** What is saved is called so at first. */
  name?: string;
  files?: boolean;
  folders?: boolean;
  multi?: boolean;
  filters: FileFilter[];
};

/** It runs with the system's own way to its panels, and not in Node.js. */
const SCRIPT = `
ObjC.import("AppKit");
function run([text]) {
  const asked = JSON.parse(text);
  const application = $.NSApplication.sharedApplication;
  application.setActivationPolicy(1); // it needs no place in the Dock
  const panel = asked.isSaving ? $.NSSavePanel.savePanel : $.NSOpenPanel.openPanel;
  panel.directoryURL = $.NSURL.fileURLWithPath(asked.folder);
  if (asked.extensions.length) panel.allowedFileTypes = $(asked.extensions);
  if (asked.isSaving) panel.nameFieldStringValue = asked.name;
  else {
    panel.canChooseFiles = asked.files;
    panel.canChooseDirectories = asked.folders;
    panel.allowsMultipleSelection = asked.multi;
  }
  application.activateIgnoringOtherApps(true);
  panel.level = 8; // since macOS 14 no program comes forward by itself: it lies above the others' windows
  if (panel.runModal != 1) return "[]";
  if (asked.isSaving) return JSON.stringify([ObjC.unwrap(panel.URL.path)]);
  const paths = [];
  for (let i = 0; i < panel.URLs.count; i++) {
    paths.push(ObjC.unwrap(panel.URLs.objectAtIndex(i).path));
  }
  return JSON.stringify(paths);
}`;

/** Lets the user of a Mac choose files, folders or a name to save by; gives nothing when they cancel. */
export async function chooseOnMac({ filters, ...more }: Asked): Promise<string[] | undefined> {
  const asked = { ...more, extensions: filters.flatMap(({ extensions }) => extensions) };
  const args = ["-l", "JavaScript", "-e", SCRIPT, JSON.stringify(asked)];
  const paths: string[] = JSON.parse(String(await run("osascript", args)));
  return paths.length ? paths : undefined;
}

const ALERT = `
function run([text]) {
  const { title, ...more } = JSON.parse(text);
  const application = Application.currentApplication();
  application.includeStandardAdditions = true;
  return application.displayAlert(title, more).buttonReturned;
}`;

/** Asks where no window of our own can open. Without an answer it is taken as cancelled. */
export async function askOnMac(question: Question): Promise<number> {
  const { message, detail = "", buttons, defaultId, cancelId, signal } = question;
  const asked = { message: detail, as: "critical", buttons, defaultButton: defaultId + 1 };
  const args = ["-l", "JavaScript", "-e", ALERT, JSON.stringify({ title: message, ...asked })];
  const pressed = await run("osascript", args, signal).then(String, () => "");
  const answer = buttons.indexOf(pressed.trim());
  return answer < 0 ? cancelId : answer;
}
