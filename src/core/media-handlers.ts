import { windowOf } from "../platform/browser/windows.ts";
import { openDialog } from "../platform/dialogs.ts";
import type { PublicMediaEntry } from "./answers/media.ts";
import { handFileToPage } from "./file-handover.ts";
import { handle } from "./handle.ts";
import { IPC } from "./ipc-table.ts";
import { faultMessage, scoped } from "./log.ts";
import { shellLanguage } from "./settings.ts";
import { shellText } from "./shell-messages.ts";

const RESOLVE_CONCURRENCY = 8;

type Kind = "video" | "audio" | "image";
type Media = {
  extensionsFor(kinds: Kind[]): string[];
  /** Leaves out what can't be registered and, without `anyFile`, what is no media. */
  register(paths: string[], anyFile?: boolean): Promise<PublicMediaEntry[]>;
  findBySig(sig: string): Promise<PublicMediaEntry | null>;
  /** A photo as a JPEG; null when pages can show it as it is, or nothing here can turn it into one. */
  stillOf(path: string): Promise<PublicMediaEntry | null>;
};

const stillsLog = scoped("stills");

/** Answers what pages ask about the media files of this computer. */
export function registerMediaHandlers(media: Media) {
  handle(IPC.mediaPick, async ({ sender }, options = {}) => {
    const { multiple, anyFile, kinds = ["video", "audio", "image"] } = options;
    const name = shellText(shellLanguage(), "dialog.media");
    const paths = await openDialog({
      parent: windowOf(sender),
      files: true,
      multi: multiple,
      filters: anyFile ? [] : [{ name, extensions: media.extensionsFor(kinds) }],
    });
    return media.register(paths ?? [], anyFile);
  });
  handle(IPC.mediaRegister, (_call, { paths, anyFile }) => media.register(paths, anyFile));

  handle(IPC.mediaStill, async (_call, { path }) => {
    try {
      return await media.stillOf(path);
    } catch (error) {
      stillsLog.warn(`could not make a JPEG of a photo: ${faultMessage(error)}`);
      return null;
    }
  });

  handle(IPC.mediaResolveBySig, async (_call, { sigs }) => {
    const left = [...new Set(sigs)];
    const found: [sig: string, entry: PublicMediaEntry | null][] = [];
    while (left.length) {
      const next = left.splice(0, RESOLVE_CONCURRENCY);
      const entries = await Promise.all(next.map((sig) => media.findBySig(sig)));
      for (const [i, sig] of next.entries()) found.push([sig, entries[i] ?? null]);
    }
    return Object.fromEntries(found);
  });
  handle(IPC.mediaFile, async ({ sender }, { sig, ticket }) => {
    const entry = await media.findBySig(sig);
    if (entry) await handFileToPage(sender, ticket, entry.path);
    return entry;
  });
}
