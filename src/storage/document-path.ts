import { DOCS_DIR, MEDIA_DIR } from "./project-layout.ts";

/** A path of a project document as it is kept, or null when it can't be one. */
export function documentPath(text: string): string | null {
  if (/[\\\0]|^\/|^[a-z]:/i.test(text)) return null;
  const path = text.normalize("NFC");
  const names = path.split("/");
  const isDocument =
    names.length >= 2 &&
    (names[0] === DOCS_DIR || names[0] === MEDIA_DIR) &&
    names.every((name) => name !== "" && !name.startsWith(".")) &&
    /\.(md|markdown|txt|table)$/i.test(path);
  return isDocument ? path : null;
}
