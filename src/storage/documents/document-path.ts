import { DOCS_DIR, MEDIA_DIR } from "../project/project-layout.ts";

export const DOCUMENT_EXTENSION = /\.(md|markdown|txt|table)$/i;

/** A path of a project document as it is kept, or null when it can't be one. */
export function documentPath(text: string): string | null {
  if (/[\\\0]|^\/|^[a-z]:/i.test(text)) return null;
  const path = text.normalize("NFC");
  const names = path.split("/");
  const isDocument =
    names.length >= 2 &&
    (names[0] === DOCS_DIR || names[0] === MEDIA_DIR) &&
    names.every((name) => name !== "" && !name.startsWith(".")) &&
    DOCUMENT_EXTENSION.test(path);
  return isDocument ? path : null;
}

/** The documents that the creator sees in a list, and whose history is kept. */
export function listedPath(text: string): string | null {
  const path = documentPath(text);
  return path?.startsWith(`${DOCS_DIR}/`) ? path : null;
}
