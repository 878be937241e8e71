/*
 * Builds skill packages as gzipped tars and serves them, together with an account's own skills,
 * through the routes of a site. A package is packed from files in a temporary folder, a shelf
 * holds the results and answers by path, and offering the shelf registers one route for each path
 * it knows. Those paths are taken at that moment, so the shelf must be filled first, though each
 * answer reads the shelf's current contents.
 */
import { createHash } from "node:crypto";
import { mkdir, mkdtempDisposable, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { promisify } from "node:util";
import { gunzip } from "node:zlib";
import { run } from "../../src/platform/run.ts";
import { userOf } from "./routes.ts";
import type { Site } from "./site.ts";

const LIST = "/api/desktop/skills";
const ACCOUNT = "/api/me/skills";

export type SkillPackage = {
  name: string;
  version: string;
  /**
   * Digest of the unpacked tar, not of the gzipped bytes in `archive`, so whoever checks it has to
   * unpack first.
   */
  sha256: string;
  needs?: string[];
  archive: Buffer;
};

/** Makes a package as the maker does: its files lie in a folder of its name. */
export async function skillPackage(
  name: string,
  files: Record<string, string>,
  { version = "1", needs }: { version?: string; needs?: string[] } = {},
): Promise<SkillPackage> {
  // The folder goes when the function leaves, also after an error, so the archive has to be in
  // memory by then.
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-package-"));
  for (const [path, text] of Object.entries(files)) {
    const place = join(temp.path, name, path);
    await mkdir(dirname(place), { recursive: true });
    await writeFile(place, text);
  }
  // `-C` enters the temporary folder first, so entries begin with the package's name and not with
  // a path of this machine.
  const packed = ["--format=ustar", "-czf", "-", "-C", temp.path, name];
  const archive = await run("tar", packed, AbortSignal.timeout(30_000));
  const tar = await promisify(gunzip)(archive);
  const sha256 = createHash("sha256").update(tar).digest("hex");
  return { name, version, sha256, ...(needs && { needs }), archive };
}

/** What the site has of skills: the maker's packages, and what the account keeps. */
export class SkillShelf {
  packages: SkillPackage[] = [];
  account: { id: string; status: string; title: string; body: string; summary?: string }[] = [];
  /**
   * Turning this off refuses even a request whose headers name a user. Such a request is still
   * added to `asked`, whereas one that `offerSkills` refuses never gets this far.
   */
  isSignedIn = true;
  /** The paths that were asked for. */
  readonly asked: string[] = [];

  answer(path: string): Response {
    this.asked.push(path);
    if (!this.isSignedIn) return new Response("", { status: 401 });
    if (path === LIST) {
      // The list tells everything but the bytes; those come from a package's own path.
      const packages = this.packages.map(({ archive: _, ...listed }) => listed);
      return Response.json({ packages });
    }
    if (path === ACCOUNT) return Response.json({ skills: this.account });
    // Splits at the last slash: `/api/desktop/skills/directing` gives the folder
    // `/api/desktop/skills` and the name `directing`. Without a match both are undefined, and the
    // answer ends as a 404.
    const [, folder, name] = /^(.+)\/([^/]+)$/.exec(path) ?? [];
    const found = folder === LIST && this.packages.find((one) => one.name === name);
    if (found) return new Response(new Uint8Array(found.archive));
    const skill = folder === ACCOUNT && this.account.find(({ id }) => id === name);
    return skill ? Response.json({ skill }) : new Response("", { status: 404 });
  }
}

/** Lets a site have skills. Who isn't signed in there gets none. */
export function offerSkills(site: Site, shelf: SkillShelf) {
  const answer = (request: Request) => {
    if (!userOf(request.headers)) return new Response("", { status: 401 });
    return shelf.answer(new URL(request.url).pathname);
  };
  // A package or skill added to the shelf after this shows up in the lists, but gets no route of
  // its own.
  const names = [...shelf.packages.map(({ name }) => `${LIST}/${name}`), LIST];
  const saved = [...shelf.account.map(({ id }) => `${ACCOUNT}/${id}`), ACCOUNT];
  for (const path of [...names, ...saved]) site.routes[`GET ${path}`] = answer;
}

/** A few packages to try things with. */
export async function sampleSkills(): Promise<SkillShelf> {
  const shelf = new SkillShelf();
  const skill = (name: string, description: string) => ({
    "SKILL.md": `---\nname: ${name}\ndescription: ${description}\n---\n# ${name}\n\n${description}\n`,
  });
  const noir = `---
name: creative-style-noir
description: Hard light and deep shadows.
methods:
  timeline: directing
  code: ./code.md
colours: ground, light
---
# Noir

Hard light from one side, deep shadows, rain on glass.
`;
  shelf.packages = await Promise.all([
    skillPackage("code-stage", skill("code-stage", "How a stage is made as code.")),
    skillPackage("directing", {
      ...skill("directing", "What to show, and how it moves."),
      "references/ideas.md": "# Ideas\n\nBegin with the end.\n",
    }),
    skillPackage(
      "create-skill-from-conversation",
      skill("create-skill-from-conversation", "Keeps how a film was made for the next one."),
    ),
    skillPackage("creative-style-noir", {
      "SKILL.md": noir,
      "code.md": "# Noir as code\n\nDraw the light as a gradient.\n",
      "textures/grain.svg": "<svg xmlns='http://www.w3.org/2000/svg'/>",
    }),
  ]);
  shelf.account = [
    {
      id: `usk_${"c0ffee".repeat(4)}`,
      status: "active",
      title: "My openings",
      summary: "How I begin a film.",
      body: "# My openings\n\nStart on a face.",
    },
  ];
  return shelf;
}
