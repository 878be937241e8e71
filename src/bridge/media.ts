import { IPC } from "../core/ipc-table.ts";
import { FILE_TICKET_ATTRIBUTE } from "../core/schemes.ts";
import { sideBySide } from "../platform/files/side-by-side.ts";
import { pathOf } from "../platform/page-side/bridge-world.ts";
import { given, invoke } from "./invoke.ts";

const FILES_AT_ONCE = 8;

type PickOptions = {
  multiple?: boolean;
  kinds?: ("video" | "audio" | "image")[];
  anyFile?: boolean;
};

export const media = {
  pickLocalMedia: (options?: PickOptions) => invoke(IPC.mediaPick, options),

  async registerLocalFiles(files: File[], options?: { anyFile?: boolean }) {
    const paths = await pathsOf(files);
    if (!paths.length) return [];
    return invoke(IPC.mediaRegister, { paths, ...given({ anyFile: options?.anyFile === true }) });
  },

  /** A photo that pages can't show, as one that they can. */
  async stillOf(file: File) {
    const [path] = await pathsOf([file]);
    return path === undefined ? null : invoke(IPC.mediaStill, { path });
  },

  resolveLocalMediaBySig: (sigs: string[]) => invoke(IPC.mediaResolveBySig, { sigs }),

  localFile,
};

/** A file of this computer as if the creator had chosen it in the page. */
export async function localFile(sig: string) {
  const ticket = crypto.randomUUID();
  const input = document.createElement("input");
  input.type = "file";
  input.hidden = true;
  input.setAttribute(FILE_TICKET_ATTRIBUTE, ticket);
  document.documentElement.append(input);
  try {
    const media = await invoke(IPC.mediaFile, { sig, ticket });
    if (!media) return null;
    const file = input.files?.[0];
    if (!file) throw new Error("the app could not hand the file to the page");
    return { file, media };
  } finally {
    input.remove();
  }
}

/** The files of these contents, without those that can't be had any more. */
export async function filesOf(sigs: string[]): Promise<File[]> {
  const found = await sideBySide(sigs, FILES_AT_ONCE, (sig) => localFile(sig).catch(() => null));
  return found.flatMap((one) => one?.file ?? []);
}

/** The files that lie on disk; any other is left out. */
export async function pathsOf(files: File[]): Promise<string[]> {
  const paths = await Promise.all(files.map((file) => pathOf(file).catch(() => null)));
  return paths.filter((path) => path !== null);
}
