import { realpath, stat } from "node:fs/promises";
import { isAbsolute, join, relative, sep } from "node:path";
import { asOnDisk } from "../../platform/files/file-names.ts";
import { fromShell } from "../../platform/files/shell-path.ts";
import { plainLink } from "../../platform/plain-link.ts";
import { documentPath } from "../../storage/documents/document-path.ts";
import { DOCS_DIR } from "../../storage/project/project-layout.ts";

type Places = {
  /** Where a relative path may start, the likeliest first. */
  bases: (string | null)[];
  /** The project folder. */
  documents: string | null;
  home: string;
};
type AgentFile =
  { kind: "document"; path: string } | { kind: "reveal"; full: string } | { kind: "missing" };

/** Finds the file that an agent means by what it wrote in a reply. */
export async function resolveAgentFile(written: string, places: Places): Promise<AgentFile> {
  const candidates = spellingsOf(written.trim()).flatMap((path) => candidatesOf(path, places));
  for (const candidate of candidates) {
    const full = await realpath(await asOnDisk(candidate)).catch(() => null);
    if (full === null) continue;
    const path = await documentAt(full, places.documents);
    return path ? { kind: "document", path } : { kind: "reveal", full };
  }
  return { kind: "missing" };
}

/** A text may be an address, be percent-encoded, and end in a line number: or only look so. */
function spellingsOf(text: string): string[] {
  const isAddress = /^file:\/\//i.test(text);
  const path = isAddress
    ? plainLink(text.replace(/^file:\/\/(localhost(?=\/))?/i, "")).replace(/^\/(?=[a-z]:)/i, "")
    : text;
  const whole = [path, plainLink(path)];
  const withoutLine = whole.map((one) => one.replace(/(:\d+(:\d+)?|#L\d+(-L\d+)?)$/, ""));
  return [...new Set([...whole, ...withoutLine])];
}

function candidatesOf(path: string, { bases, home }: Places): string[] {
  if (path === "~" || path.startsWith("~/")) return [join(home, path.slice(1))];
  if (isAbsolute(path) || /^[a-z]:[\\/]/i.test(path)) return [fromShell(path)];
  return bases.flatMap((base) => (base ? [join(base, path)] : []));
}

/** The path of a listed document in its project; null for any other file. */
async function documentAt(full: string, project: string | null): Promise<string | null> {
  const docs = project && (await realpath(join(project, DOCS_DIR)).catch(() => null));
  if (!docs || !full.startsWith(docs + sep)) return null;
  const path = documentPath([DOCS_DIR, ...relative(docs, full).split(sep)].join("/"));
  if (!path) return null;
  const file = await stat(full).catch(() => null);
  return file?.isFile() ? path : null;
}
