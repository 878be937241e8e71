import { resolve } from "node:path";
import type { Page } from "../platform/browser/pages.ts";
import { MediaFile } from "./payloads/media.ts";
import { FILE_TICKET_ATTRIBUTE } from "./schemes.ts";

/** Puts a file of this computer into the page's file input that waits for it, as if chosen there. */
export async function handFileToPage(page: Page, ticket: string, path: string): Promise<void> {
  if (!MediaFile.shape.ticket.safeParse(ticket).success) throw new Error("invalid file ticket");
  const selector = `input[type="file"][${FILE_TICKET_ATTRIBUTE}="${ticket}"]`;
  const input = await page.runBeside(`document.querySelector(${JSON.stringify(selector)})`);
  if (!input?.objectId) throw new Error("the page has no input waiting for this file");
  const { objectId } = input;
  const { debugger: connection } = await page.ready;
  await connection.call("DOM.setFileInputFiles", { files: [resolve(path)], objectId });
  await connection.call("Runtime.releaseObject", { objectId });
}
