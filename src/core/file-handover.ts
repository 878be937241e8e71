import { resolve } from "node:path";
import type { Page } from "../platform/pages.ts";
import { queueByKey } from "../platform/queue.ts";
import { MediaFile } from "./payloads/media.ts";
import { FILE_TICKET_ATTRIBUTE } from "./schemes.ts";

const inTurn = queueByKey();

/** Puts a file of this computer into the page's file input that waits for it, as if chosen there. */
export async function handFileToPage(page: Page, ticket: string, path: string): Promise<void> {
  if (!MediaFile.shape.ticket.safeParse(ticket).success) throw new Error("invalid file ticket");
  await inTurn(String(page.id), () => setInput(page.debugger, ticket, resolve(path)));
}

async function setInput(connection: Page["debugger"], ticket: string, path: string) {
  const isOurs = !connection.isAttached;
  if (isOurs) await connection.attach();
  try {
    const { root } = await connection.send("DOM.getDocument", { depth: 0 });
    const selector = `input[type="file"][${FILE_TICKET_ATTRIBUTE}="${ticket}"]`;
    const { nodeId } = await connection.send("DOM.querySelector", {
      nodeId: root.nodeId,
      selector,
    });
    if (!nodeId) throw new Error("the page has no input waiting for this file");
    await connection.send("DOM.setFileInputFiles", { files: [path], nodeId });
  } finally {
    if (isOurs) await connection.detach();
  }
}
