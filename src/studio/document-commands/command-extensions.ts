/** The editor's document. `semantics` holds what the project means rather than what it shows. */
export type EditorDocument = { semantics?: Readonly<Record<string, unknown>> };

export type HostCommand = Readonly<Record<string, unknown>>;

type Receipt = {
  commandType: string;
  affectedTrackIds: string[];
  removedTrackIds: string[];
  removedClipIds: string[];
  createdClipIds: string[];
  shiftedClipIds: string[];
};

export type CommandResult =
  | { ok: true; document: EditorDocument; receipt: Receipt }
  | {
      ok: false;
      document: EditorDocument;
      error: { code: "invalid-command"; message: string; path: string };
    };

/** Leaves the document as it was, and gives the very same one when nothing changes. */
export type CommandHandler = (document: EditorDocument, command: HostCommand) => CommandResult;

/** By the type of the commands that they carry out. */
export const EDITOR_COMMAND_EXTENSIONS = new Map<string, CommandHandler>();

export function registerEditorCommandExtension(type: string, handler: CommandHandler) {
  EDITOR_COMMAND_EXTENSIONS.set(type, handler);
}

/** `path` is the field of the command that is wrong. */
export function commandFailure(
  document: EditorDocument,
  path: string,
  message: string,
): CommandResult {
  return { ok: false, document, error: { code: "invalid-command", message, path } };
}

export function emptyCommandReceipt(commandType: string): Receipt {
  return {
    commandType,
    affectedTrackIds: [],
    removedTrackIds: [],
    removedClipIds: [],
    createdClipIds: [],
    shiftedClipIds: [],
  };
}
