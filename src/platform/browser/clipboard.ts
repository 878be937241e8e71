import type { Page } from "./pages.ts";

/** Puts a text into the clipboard, by way of a page that may use it. */
export async function writeClipboard(page: Page, text: string) {
  const { debugger: connection } = await page.ready;
  const emulateFocus = (enabled: boolean) =>
    connection.call("Emulation.setFocusEmulationEnabled", { enabled });
  await emulateFocus(true); // a page behind another window is refused
  try {
    await page.run(`navigator.clipboard.writeText(${JSON.stringify(text)})`);
  } finally {
    await emulateFocus(false);
  }
}
