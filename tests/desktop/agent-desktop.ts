/** Stands in for the program that sees and operates other applications. */
import { readFileSync, renameSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { type ParseArgsConfig, parseArgs } from "node:util";
import { crc32, deflateSync } from "node:zlib";
import type { Desktop, DesktopWindow } from "./desktop.ts";

/**
 * What `parseArgs` has read: a string for an option, true for a flag, an array for what may come
 * several times.
 */
type Values = Record<string, string | boolean | string[] | undefined>;
type Command = {
  /** Options with a value, flags without one, and those that may come several times. */
  takes?: string[];
  flags?: string[];
  lists?: string[];
  /**
   * The most words that may follow the command's name. Without it, none may.
   */
  words?: number;
  /** Whether it may move the real pointer or take the focus. */
  mayBeHeaded?: boolean;
  /**
   * Changes `desktop` in place. What it returns becomes `data` in the printed answer, and
   * undefined leaves `data` out.
   */
  run(desktop: Desktop, values: Values, words: string[]): unknown;
};

/** The pointer is seen where a step has taken it before the step is over. */
const LAST_MOVE_MS = 60;

/**
 * Carries the code that the last lines print beside the message, so a caller can tell refusals
 * apart.
 */
class Refusal extends Error {
  code: string;
  constructor(code: string, message: string) {
    super(message);
    this.code = code;
  }
}

/**
 * The second argument, the programs' folder, is skipped. The rest is the command line as the
 * caller gave it.
 */
const [home = "", , ...args] = process.argv.slice(2);
const file = join(home, "desktop.json");

/**
 * An id wins over an application, which may be given by name or bundle id. Of several windows that
 * fit, the front-most is taken, as they lie in that order.
 */
function windowFor(desktop: Desktop, { "window-id": id, app }: Values): DesktopWindow {
  const found = desktop.windows.find((one) =>
    id ? one.id === id : [one.app_name, one.bundle_id].includes(String(app)),
  );
  if (!found) throw new Refusal("WINDOW_NOT_FOUND", `no window ${id ?? app}`);
  return found;
}

function elementAt(desktop: Desktop, ref = "") {
  const all = desktop.windows.flatMap(({ elements }) => elements);
  const found = all.find((one) => one.ref === ref);
  if (!found) throw new Refusal("STALE_REF", `${ref} is gone`);
  return found;
}

const target = ["window-id", "app"];
/**
 * Makes a command out of what it does to one window. It adds the options that choose the window
 * and refuses if there is none.
 */
const onWindow = (run: (window: DesktopWindow, values: Values) => void, takes: string[] = []) => ({
  takes: [...target, ...takes],
  mayBeHeaded: true,
  run(desktop: Desktop, values: Values) {
    run(windowFor(desktop, values), values);
    return { done: true };
  },
});
const onElement = (
  run: (element: ReturnType<typeof elementAt>, word: string) => void,
  more: Partial<Command> = {},
): Command => ({
  words: 1,
  mayBeHeaded: true,
  ...more,
  takes: ["timeout-ms", ...(more.takes ?? [])],
  // With `--headed` the pointer goes to the element's middle: for a button at 60,120 of 80 × 30
  // that is 100,135. Otherwise it stays where it is.
  run(desktop, { headed }, [ref, word = ""]) {
    const element = elementAt(desktop, ref);
    const { x, y, width, height } = element.bounds;
    if (headed) desktop.pointer = { x: x + width / 2, y: y + height / 2 };
    run(element, word);
    return { done: true };
  },
});
/**
 * Shared by every command that merely acts on an element. Each call counts once, also a double
 * click.
 */
const clicked = onElement((element) => {
  element.clicks = (element.clicks ?? 0) + 1;
});
/**
 * Reads standard input to its end, so the caller has to close it.
 */
const input = () => readFileSync(0, "utf8");
const point = (text: unknown) => {
  // Takes whole numbers only, with or without a minus: "12,-5" is a point, "1.5,2" is refused. So
  // is a missing option, which arrives here as "undefined".
  const [, x, y] = /^(-?\d+),(-?\d+)$/.exec(String(text)) ?? [];
  if (x === undefined) throw new Refusal("INVALID_ARGS", `${text} is no point`);
  return { x: Number(x), y: Number(y) };
};
const contains = ({ x, y, width, height }: DesktopWindow["bounds"], at: { x: number; y: number }) =>
  at.x >= x && at.x <= x + width && at.y >= y && at.y <= y + height;

/**
 * The keys are names of one or two words. `answer` builds its parser from the entry it finds, so
 * an option that isn't listed here is refused before `run` is reached.
 */
const COMMANDS: Record<string, Command> = {
  "session start": {
    takes: ["name"],
    flags: ["no-trace"],
    run(desktop, { name }) {
      desktop.sessions.push(String(name));
      return { session_id: name };
    },
  },
  "session end": {
    run(desktop, { session }) {
      desktop.sessions = desktop.sessions.filter((one) => one !== session);
      return {};
    },
  },
  "cursor-overlay enable": {
    takes: ["accent", "size", "label"],
    flags: ["no-ripple", "no-highlight"],
    run: (desktop) => void Object.assign(desktop, { overlay: true }),
  },
  "cursor-overlay disable": { run: (desktop) => void Object.assign(desktop, { overlay: false }) },
  permissions: {
    flags: ["request"],
    run(desktop, { request }) {
      // Asking grants accessibility alone. Screen recording stays as the test has set it.
      if (request) desktop.permissions.accessibility = "granted";
      const { accessibility, screen_recording } = desktop.permissions;
      return {
        accessibility: { state: accessibility },
        screen_recording: { state: screen_recording },
      };
    },
  },
  "list-windows": {
    takes: ["app"],
    // Without `--app` all windows are told. Their elements are left out, which `snapshot` and
    // `find` give.
    run: ({ windows }, { app }) =>
      windows
        .filter((one) => !app || [one.app_name, one.bundle_id].includes(String(app)))
        .map(({ elements: _, ...window }) => window),
  },
  "list-displays": { run: ({ displays }) => displays },
  "list-apps": {
    takes: ["app"],
    run: ({ windows }) =>
      windows.map(({ app_name: name, bundle_id, pid }) => ({ name, bundle_id, pid })),
  },
  snapshot: {
    takes: [...target, "root", "surface"],
    flags: ["interactive-only", "compact", "skeleton", "include-bounds"],
    run(desktop, values) {
      // With `--root` the tree holds that one element, whichever window it is in.
      const window = values.root
        ? { elements: [elementAt(desktop, String(values.root))] }
        : windowFor(desktop, values);
      const { elements } = window;
      const shown = elements.map(({ bounds, ...element }) =>
        values["include-bounds"] ? { ...element, bounds } : element,
      );
      return { tree: { role: "window", children: shown } };
    },
  },
  find: {
    takes: [...target, "surface", "role", "text"],
    flags: ["exact"],
    run(desktop, values) {
      const { elements } = windowFor(desktop, values);
      // Without a text every element matches, as each name contains the empty string.
      return { matches: elements.filter(({ name }) => name.includes(String(values.text ?? ""))) };
    },
  },
  get: {
    takes: ["property"],
    words: 1,
    run(desktop, { property }, [ref]) {
      const { role, name, states = [], bounds, isBusy } = elementAt(desktop, ref);
      // Nobody ever wakes this wait and it has no time limit, so the process hangs without an
      // answer until it is killed.
      if (isBusy) Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0);
      // For a property other than these four the value is undefined, and is missing from the JSON.
      return { value: { role, text: name, states, bounds }[String(property)] };
    },
  },
  is: {
    takes: ["property", "timeout-ms"],
    words: 1,
    run: (desktop, _values, [ref]) => ({ value: Boolean(elementAt(desktop, ref)) }),
  },
  screenshot: {
    takes: ["window-id", "screen"],
    words: 1,
    run(desktop, values, [path = ""]) {
      // `--screen` is an index into the displays. Without it the index is NaN, no display is
      // found, and the window's bounds are used.
      const screen = desktop.displays[Number(values.screen)];
      const { width, height } = (screen ?? windowFor(desktop, values)).bounds;
      // Two pixels for each point: a window of 400 × 300 gives a picture of 800 × 600.
      writeFileSync(path, greyPng(width * 2, height * 2));
      return { path };
    },
  },
  click: clicked,
  "double-click": clicked,
  "right-click": clicked,
  focus: clicked,
  type: onElement(
    (element) => {
      element.value = (element.value ?? "") + input();
    },
    { flags: ["stdin"], takes: ["interval-ms"] },
  ),
  "set-value": onElement(
    (element) => {
      element.value = input();
    },
    { flags: ["stdin"] },
  ),
  clear: onElement((element) => {
    element.value = "";
  }),
  select: onElement(
    (element, label) => {
      element.value = label;
    },
    { words: 2 },
  ),
  ...Object.fromEntries(
    ["toggle", "check", "uncheck", "expand", "collapse", "scroll-to"].map((one) => [one, clicked]),
  ),
  scroll: onElement(() => {}, { takes: ["direction", "amount"] }),
  press: { ...onWindow(() => {}), words: 1 },
  wait: {
    takes: [...target, ...["element", "predicate", "timeout", "text", "count", "surface", "event"]],
    flags: ["menu-closed"],
    words: 1,
    run: () => ({ waited: true }),
  },
  "mouse-click": {
    takes: ["window-id", "window-xy", "xy", "button", "count"],
    lists: ["modifiers"],
    mayBeHeaded: true,
    run(desktop, values) {
      // With a window, the point counts from its upper left corner: 10,20 in a window at 40,60 is
      // 50,80 on the screen.
      const { x, y } = values["window-id"] ? windowFor(desktop, values).bounds : { x: 0, y: 0 };
      const at = point(values.xy ?? values["window-xy"]);
      const place = { x: at.x + x, y: at.y + y };
      // Only a click by `--xy` moves the pointer. One by `--window-xy` leaves it alone.
      if (values.xy) desktop.pointer = place;
      // The front-most window at that place takes the click, and its elements alone are searched.
      // What lies behind it isn't reached.
      const hit = desktop.windows.find(({ bounds }) => contains(bounds, place));
      const element = hit?.elements.find(({ bounds }) => contains(bounds, place));
      if (element) element.clicks = (element.clicks ?? 0) + 1;
      return { hit: hit?.id ?? null };
    },
  },
  ...Object.fromEntries(
    ["hover", "mouse-move"].map((name) => [
      name,
      {
        takes: ["xy"],
        mayBeHeaded: true,
        run: (desktop: Desktop, { xy }: Values) =>
          void Object.assign(desktop, { pointer: point(xy) }),
      },
    ]),
  ),
  drag: {
    takes: ["from-xy", "to-xy", "duration", "timeout-ms"],
    mayBeHeaded: true,
    run: (desktop, values) => void Object.assign(desktop, { pointer: point(values["to-xy"]) }),
  },
  "mouse-wheel": {
    takes: ["x", "y", "dx", "dy"],
    lists: ["modifiers"],
    mayBeHeaded: true,
    run: () => ({}),
  },
  launch: {
    words: 1,
    flags: ["activate"],
    mayBeHeaded: true,
    run(desktop, _values, [app = ""]) {
      const id = `w-${desktop.windows.length + 1}`;
      const bounds = { x: 0, y: 0, width: 200, height: 200 };
      const window = { id, app_name: app, pid: 900_100, title: app, bounds, elements: [] };
      // A new window goes to the front of the list, and so takes clicks before the others.
      desktop.windows.unshift(window);
      return { window_id: id };
    },
  },
  "focus-window": onWindow(() => {}),
  "resize-window": onWindow(
    ({ bounds }, { width, height }) => {
      Object.assign(bounds, { width: Number(width), height: Number(height) });
    },
    ["width", "height"],
  ),
  "move-window": onWindow(
    ({ bounds }, { x, y }) => {
      Object.assign(bounds, { x: Number(x), y: Number(y) });
    },
    ["x", "y"],
  ),
  minimize: onWindow((window) => {
    window.minimized = true;
  }),
  maximize: onWindow(() => {}),
  restore: onWindow((window) => {
    window.minimized = false;
  }),
  "close-app": {
    ...onWindow(() => {}),
    // Replaces the `run` from `onWindow` but keeps its options. All windows of the process go at
    // once, and as launched ones share one pid, closing one closes them all.
    run(desktop, values) {
      const { pid } = windowFor(desktop, values);
      desktop.windows = desktop.windows.filter((one) => one.pid !== pid);
      return {};
    },
  },
};

/**
 * Builds an 8-bit greyscale PNG of one even grey. The header's bytes that aren't set stay 0, which
 * for the colour type means greyscale.
 */
function greyPng(width: number, height: number): Buffer {
  const chunk = (type: string, data: Buffer) => {
    const body = Buffer.concat([Buffer.from(type), data]);
    const [length, sum] = [Buffer.alloc(4), Buffer.alloc(4)];
    length.writeUInt32BE(data.length);
    // The checksum covers type and data, while the length counts the data alone.
    sum.writeUInt32BE(crc32(body));
    return Buffer.concat([length, body, sum]);
  };
  const header = Buffer.alloc(13);
  header.writeUInt32BE(width, 0);
  header.writeUInt32BE(height, 4);
  header[8] = 8;
  const rows = Buffer.alloc((width + 1) * height, 128);
  // Each row begins with a byte for its filter, and 0 means none. For 3 × 2 pixels the rows take 8
  // bytes, with zeros at 0 and 4.
  for (let y = 0; y < height; y++) rows[y * (width + 1)] = 0;
  const signature = Buffer.from([137, 80, 78, 71, 13, 10, 26, 10]);
  const parts = [
    chunk("IHDR", header),
    chunk("IDAT", deflateSync(rows)),
    chunk("IEND", Buffer.alloc(0)),
  ];
  return Buffer.concat([signature, ...parts]);
}

async function answer(): Promise<unknown> {
  if (process.env.AGENT_DESKTOP_HOME !== home || process.env.NO_COLOR !== "1") {
    throw new Refusal("ENVIRONMENT", "AGENT_DESKTOP_HOME or NO_COLOR is missing");
  }
  const isPair = `${args[0]} ${args[1]}` in COMMANDS;
  const name = args.slice(0, isPair ? 2 : 1).join(" ");
  const command = COMMANDS[name];
  if (!command) throw new Refusal("UNKNOWN_COMMAND", name);
  const kinds = [
    ...["session", ...(command.takes ?? [])].map((one) => [one, { type: "string" }]),
    ...(command.lists ?? []).map((one) => [one, { type: "string", multiple: true }]),
    ...["headed", ...(command.flags ?? [])].map((one) => [one, { type: "boolean" }]),
  ];
  const options: NonNullable<ParseArgsConfig["options"]> = Object.fromEntries(kinds);
  // Parsing is strict: an unknown option, or one without its value, throws and ends as a refusal
  // below.
  const given = parseArgs({ args: args.slice(isPair ? 2 : 1), options, allowPositionals: true });
  const values = given.values as Values;
  const words = given.positionals;
  if (words.length > (command.words ?? 0))
    throw new Refusal("INVALID_ARGS", `too many words: ${words}`);
  if (values.headed && !command.mayBeHeaded) throw new Refusal("INVALID_ARGS", `${name} --headed`);

  const desktop: Desktop = JSON.parse(readFileSync(file, "utf8"));
  const { session } = values;
  // A session has to be started by an earlier call and not yet ended. Without `--session` nothing
  // is checked.
  if (session && !desktop.sessions.includes(String(session))) {
    throw new Refusal("NO_SESSION", String(session));
  }
  // Kept as text, because `run` changes the object itself and there would be nothing left to
  // compare with.
  const before = JSON.stringify(desktop);
  const data = command.run(desktop, values, words);
  // Both must hold: "session start" changes the desktop and is written down, and so is a
  // `snapshot` that changes nothing.
  const isRead = before === JSON.stringify(desktop) && /^(list|get|is|session)/.test(name);
  if (isRead) return data;
  const told = args.join(" ").replaceAll(/ --(session|timeout-ms|timeout) \S+/g, "");
  desktop.commands.push(told);
  // Written beside the file and then renamed over it, so that a reader finds the old desktop or
  // the new one, never half of it.
  writeFileSync(`${file}.${process.pid}`, JSON.stringify(desktop));
  renameSync(`${file}.${process.pid}`, file);
  // Comes after the writing, so that the new pointer can be read while this process still runs.
  if (values.headed) await wait(LAST_MOVE_MS);
  return data;
}

try {
  console.log("agent-desktop 1.4.1");
  console.log(JSON.stringify({ ok: true, data: await answer() }));
} catch (error) {
  // Errors of Node bring a code of their own, such as those of `parseArgs`. Those without one are
  // told as FAILED.
  const { code = "FAILED", message } = error as Refusal;
  console.log(JSON.stringify({ ok: false, error: { code, message } }));
  process.exitCode = 1;
}
