/*
 * Passes local speech calls to the page's basic invoke, without the channel types that invoke.ts
 * adds, so a wrong payload would not show up when types are checked.
 */
import { IPC } from "../core/ipc-table.ts";
import { invoke, on } from "../platform/page-side/bridge-world.ts";

/** Nothing answers these channels: each call but `onState` is refused. */
export const localSpeech = {
  state: () => invoke(IPC.localSpeechState),
  download: () => invoke(IPC.localSpeechDownload),
  cancel: () => invoke(IPC.localSpeechCancel),
  remove: () => invoke(IPC.localSpeechRemove),
  voices: () => invoke(IPC.localSpeechVoices),
  cloneVoice: (request: unknown) => invoke(IPC.localSpeechClone, request),
  deleteVoice: (id: string) => invoke(IPC.localSpeechDeleteVoice, { id }),
  // The listener is handed over unwrapped and gets the push as it comes.
  onState: (listener: (state: unknown) => void) => on(IPC.localSpeechChanged, listener),
};
