/** The studio itself, run as a child of a test that asks things of it. */
import "../src/launch.ts";
import { basename, join } from "node:path";
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import { replaceDialogs } from "../src/platform/dialogs.ts";
import { getMainWindow } from "../src/shell/main-window.ts";

export type Request =
  { id: number; run: string } | { id: number; held: true } | { choose: string[] } | { crash: true };
export type Held = Awaited<ReturnType<typeof held>>;
export type Answer = { id: number; value?: unknown; error?: string };

/** What the main process and the main window's page hold, without what only waits to be thrown away. */
async function held() {
  const page = getMainWindow()?.page.debugger;
  await page?.attach();
  await page?.send("HeapProfiler.collectGarbage");
  const counted = await page?.send("Memory.getDOMCounters");
  const heap = (await page?.send("Runtime.getHeapUsage")) as { usedSize: number } | undefined;
  await page?.detach();
  setFlagsFromString("--expose-gc");
  runInNewContext("gc")({ type: "major", execution: "sync", flavor: "last-resort" });
  const resources: Record<string, number> = {};
  for (const kind of process.getActiveResourcesInfo()) resources[kind] = (resources[kind] ?? 0) + 1;
  const inPage = { ...counted, "heap, MB": (heap?.usedSize ?? 0) / 1024 ** 2 };
  return { memory: process.memoryUsage(), resources, page: inPage as Record<string, number> };
}

process.once("disconnect", () => process.exit()); // the test has ended without closing it

process.on("message", async (request: Request) => {
  if ("choose" in request) {
    const paths = request.choose;
    const [path = ""] = paths;
    replaceDialogs({
      openDialog: async () => paths,
      // Who only chooses a folder keeps the name that is offered.
      saveDialog: async ({ defaultPath }) =>
        path.endsWith("/") ? join(path, basename(defaultPath)) : paths[0],
    });
    return;
  }
  if ("crash" in request) {
    await getMainWindow()?.page.forceCrash();
    return;
  }
  const answer: Answer = { id: request.id };
  try {
    answer.value = "held" in request ? await held() : await getMainWindow()?.page.run(request.run);
  } catch (error) {
    answer.error = (error as Error).message;
  }
  process.send?.(answer);
});
