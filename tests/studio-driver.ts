/** The studio itself, run as a child of a test that asks things of it. */
import "../src/launch.ts";
import { replaceDialogs } from "../src/platform/dialogs.ts";
import { getMainWindow } from "../src/shell/main-window.ts";

export type Request = { id: number; run: string } | { choose: string[] } | { crash: true };
export type Answer = { id: number; value?: unknown; error?: string };

process.on("message", async (request: Request) => {
  if ("choose" in request) {
    const paths = request.choose;
    replaceDialogs({ openDialog: async () => paths, saveDialog: async () => paths[0] });
    return;
  }
  if ("crash" in request) {
    await getMainWindow()?.page.forceCrash();
    return;
  }
  const answer: Answer = { id: request.id };
  try {
    answer.value = await getMainWindow()?.page.run(request.run);
  } catch (error) {
    answer.error = (error as Error).message;
  }
  process.send?.(answer);
});
