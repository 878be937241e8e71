/** `npm run browse`: drives a page from a terminal, for development. */
import { mkdtempDisposable } from "node:fs/promises";
import { tmpdir } from "node:os";
import { basename, dirname, join, resolve } from "node:path";
import { createInterface } from "node:readline";
import { messageOf } from "../platform/because.ts";
import { closeNamedSessions } from "../platform/browser/named-session.ts";
import { setLogLevels } from "../platform/log.ts";
import { asRoot } from "./programs/as-root.ts";
import { requireSystemChrome } from "./programs/find-chrome.ts";
import type { BrowserTarget } from "./tools/browser-target.ts";
import { createCdpController } from "./tools/target-controller.ts";

const HELP = `npm run browse -- ADDRESS [window]   opens a page of the web, in a window if you like

Elements are called by the short names in the outline, such as @s1:e3:
  click NAME            fill NAME TEXT        select NAME OPTION
  upload NAME FILE      save NAME FILE        press KEY             type TEXT
  go ADDRESS            look                  quit

npm run browse -- publish PLATFORM FILM [handoff|draft|publish] [TITLE]   gives a film to an account

"save" clicks an element and saves the file that the browser then downloads.
TAVREN_CHROME_PATH names the browser to start in place of the one that is found.`;

const ADVICE = `the commands are click, fill, select, upload, save, press, type, go, look and quit`;

type Command = (target: BrowserTarget, words: { first: string; rest: string }) => Promise<unknown>;

const commands: Record<string, Command> = {
  go: ({ cdp }, { first }) => cdp.navigate(first),
  look: async () => {},
  click: ({ input }, { first: ref }) => input.click({ ref }),
  fill: ({ input }, { first: ref, rest }) => input.fill({ ref }, rest),
  select: ({ input }, { first: ref, rest }) => input.selectOption({ ref }, [rest]),
  press: ({ input }, { first }) => input.press(first),
  type: ({ input }, { first, rest }) => input.type(null, [first, rest].filter(Boolean).join(" ")),
  upload({ uploads }, { first: ref, rest }) {
    const path = resolve(rest);
    const context = { projectId: "browse", sessionId: "browse", workspace: dirname(path) };
    return uploads.setFiles({ ref }, [{ workspacePath: basename(path) }], context);
  },
  async save({ input, network }, { first: ref, rest }) {
    const click = () => input.click({ ref });
    const { path, bytes, sha256 } = await network.captureBrowserDownload(resolve(rest), click);
    console.log(`saved ${path}: ${bytes} bytes, SHA-256 ${sha256}`);
  },
};

async function show({ aria }: BrowserTarget) {
  const { title, url, tree, truncated, dialogs } = await aria.capture();
  for (const { type, message, action } of dialogs) console.log(`${type} "${message}": ${action}`);
  console.log(`\n${title}\n${url}\n\n${tree}${truncated ? "\n…" : ""}\n`);
}

async function browse(address: string, windowMode: "headed" | "headless-new") {
  await using folder = await mkdtempDisposable(join(tmpdir(), "tavren-browse-"));
  await using steps = new AsyncDisposableStack();
  steps.defer(closeNamedSessions);
  const controller = createCdpController();
  steps.defer(() => controller.disposeAll());
  const { executablePath } = await requireSystemChrome();
  const target = await controller.launchOrAttachExternalChrome({
    userDataDir: join(folder.path, "profile"),
    executablePath: await asRoot(executablePath, folder.path),
    windowMode,
    profile: { tier: "ephemeral-public", projectId: "browse" },
    surface: {
      isVisible: () => windowMode === "headed",
      showForHandoff: async () => {},
      hideToBackground: async () => {},
      waitForCreatorResolution: async () => "creator_cancelled",
    },
  });
  const lines = createInterface({ input: process.stdin, output: process.stdout, prompt: "> " });
  lines.on("SIGINT", () => lines.close());
  target.cdp.onDetached(() => lines.close());
  await target.cdp.navigate(address);
  await show(target);
  lines.prompt();
  for await (const line of lines) {
    const [, name = "", first = "", rest = ""] = /^\s*(\S*)\s*(\S*)\s*(.*?)\s*$/.exec(line) ?? [];
    if (name === "quit") break;
    try {
      const command = commands[name];
      if (!command) throw new Error(ADVICE);
      await command(target, { first, rest });
      await show(target);
    } catch (error) {
      console.log(messageOf(error));
    }
    lines.prompt();
  }
  lines.close();
}

setLogLevels({ console: "warn" });
const [address, view, ...more] = process.argv.slice(2);
if (!address || address === "help") console.log(HELP);
else {
  const windowMode = view === "window" ? "headed" : "headless-new";
  const done = address === "publish" ? publish([view ?? "", ...more]) : browse(address, windowMode);
  await done.catch((error) => {
    console.error(messageOf(error));
    process.exitCode = 1;
  });
}

/** It brings most of the studio along. */
async function publish(words: string[]) {
  const { publishFilm } = await import("./publish-command.ts");
  try {
    await publishFilm(words);
  } catch (error) {
    console.error(messageOf(error));
    process.exit(1);
  }
  process.exit(); // else it would stay as the studio's one copy
}
