/*
 * Gives tests a web made of a plain record of pages, and repositories packed as zip archives by
 * git. The fetcher looks addresses up exactly as written and notes each one before answering, so
 * failed requests are listed too.
 */
import { execFileSync } from "node:child_process";
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";

/**
 * Text or bytes are sent with status 200, an object gives a bare status, and undefined gives 404.
 */
type Page = string | Uint8Array | { status: number; location?: string } | undefined;

/** A web of a test's own for what fetches skills. `asked` lists the addresses that were asked for. */
export function skillWeb(pages: Record<string, Page | (() => Page)>) {
  const asked: string[] = [];
  return {
    pages,
    asked,
    deps: {
      async fetch(url: string) {
        asked.push(url);
        const found = pages[url];
        // A function is called at each fetch, so a page can change between two requests.
        const page = typeof found === "function" ? found() : found;
        if (page === undefined) return new Response("", { status: 404 });
        if (typeof page === "string" || page instanceof Uint8Array) {
          return new Response(Buffer.from(page));
        }
        const { status, location } = page;
        // A redirect is handed back as it is; following `location` is left to the caller.
        return new Response(null, { status, headers: { ...(location && { location }) } });
      },
      checkUrl: async (address: string) => new URL(address),
      now: () => Date.parse("2026-03-04T05:06:07Z"),
    },
  };
}

/** A repository as its host packs it. */
export function packedRepo(files: Record<string, string>): Buffer {
  const folder = mkdtempSync(join(tmpdir(), "tavren-repo-"));
  try {
    for (const [path, text] of Object.entries(files)) {
      mkdirSync(dirname(join(folder, path)), { recursive: true });
      writeFileSync(join(folder, path), text);
    }
    // Lets the commit work on a machine where git has no user set.
    const who = ["-c", "user.name=a", "-c", "user.email=a@b.c"];
    const git = (...args: string[]) =>
      execFileSync("git", [...who, "-C", folder, ...args], { maxBuffer: 64 * 1024 * 1024 });
    git("init", "-q");
    // `-f` also adds files that an ignore rule would leave out.
    git("add", "-f", ".");
    git("commit", "-qm", "a");
    // Packs the commit, not the folder, so the files must be committed first.
    return git("archive", "--format=zip", "--prefix=repo-main/", "HEAD");
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}
