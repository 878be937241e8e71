/*
 * Sets up People for the running app and answers the pages' requests about it. Scans go to the
 * model process, while faces are kept in the user data folder. For a list or a scan, the asked
 * sources first get their paths, then People does the work, and panel cuts the result down to what
 * a page is sent. Naming and forgetting go straight to People, which startPeople also returns for
 * other callers.
 */
import { join } from "node:path";
import type { PeoplePanel } from "../../core/answers/analysis.ts";
import { handle } from "../../core/handle.ts";
import { IPC } from "../../core/ipc-table.ts";
import { scoped } from "../../core/log.ts";
import { whilePageAsks } from "../../core/page-asks.ts";
import type { PeopleList } from "../../core/payloads/analysis.ts";
import { onShutdown } from "../../core/shutdown.ts";
import { folder } from "../../platform/identity.ts";
import type { ModelProcess } from "../model-process.ts";
import { faceJpeg } from "./face-jpeg.ts";
import type { PeopleSource } from "./kept-faces.ts";
import { People } from "./people.ts";
import { placePeople } from "./people-file.ts";
import type { PersonView } from "./people-view.ts";

type Needs = {
  lane: Pick<ModelProcess, "faceIdAvailable" | "scanFaces">;
  /** The folder of what the studio keeps about a project. */
  dataDirOf(projectId: string): Promise<string | null>;
  pathForSig(sig: string): Promise<string | null>;
};

/** Finds out who is seen in a project's media, for pages and agents. */
export function startPeople({ lane, dataDirOf, pathForSig }: Needs): People {
  const own = (name: string) => join(folder("userData"), name);
  const people = new People({
    // A function, so that each question gets the lane's answer of that moment.
    available: () => lane.faceIdAvailable,
    pathForSig,
    scan: (path, still, progress, signal) => lane.scanFaces(path, still, progress, signal),
    facesDir: own("faces"),
    // Asked for anew at each use, with the folder in the user data as the place for a project that
    // has none yet. Names given early can thus move along once it is stored.
    peopleFile: ({ id }) => placePeople(id, dataDirOf, own("people")),
    jpeg: faceJpeg,
    log: scoped("people").info,
  });
  // Aborts running scans when the app shuts down, so that none goes on to its next film.
  onShutdown("people scans", () => people.cancelAll());
  registerPeopleIpc(people, pathForSig);
  return people;
}

function registerPeopleIpc(people: People, pathForSig: Needs["pathForSig"]) {
  async function found(asked: PeopleList["sources"]): Promise<PeopleSource[]> {
    const sources = await Promise.all(
      asked.map(async ({ kind, ...source }) => {
        const path = await pathForSig(source.sig);
        // A source without a path becomes an empty list, which flat() below removes.
        return path === null ? [] : { ...source, path, still: kind === "image" };
      }),
    );
    return sources.flat();
  }

  async function panel(
    id: string,
    views: PersonView[],
    sources: PeopleSource[],
    total: number,
  ): Promise<PeoplePanel> {
    // Read after the work is done, so a scan that still shows up as running here is another one of
    // the same project.
    const state = people.state({ id });
    const scanned = await Promise.all(sources.map(({ sig }) => people.scanned(sig)));
    // An appearance without an assetId counts in assets but isn't listed, and the boxes are left
    // out of the ranges. total comes from the caller: of three asked sources with one lacking a
    // path, it is 3 while scanned can be 2 at most.
    return {
      people: views.map(({ appearances, ...person }) => ({
        ...person,
        assets: appearances.length,
        appearances: appearances.flatMap(({ assetId, ranges }) =>
          assetId === undefined
            ? []
            : { assetId, ranges: ranges.map(({ from, to }) => ({ from, to })) },
        ),
      })),
      scanned: scanned.filter(Boolean).length,
      total,
      scanning: state?.running
        ? { done: state.done, total: state.total, progress: state.progress }
        : null,
    };
  }

  handle(IPC.peopleList, async (_call, { projectId: id, sources: asked }) => {
    // Null tells the page that faces can't be looked for, which an empty panel wouldn't.
    if (!people.available) return null;
    const sources = await found(asked);
    return panel(id, await people.list({ id }, sources), sources, asked.length);
  });

  handle(IPC.peopleScan, ({ sender }, { projectId: id, sources: asked, ticket }) =>
    whilePageAsks(sender, ticket, async (signal) => {
      if (!people.available) return null;
      const sources = await found(asked);
      // The signal ends this search alone; others of the project go on.
      return panel(id, await people.scan({ id }, sources, signal), sources, asked.length);
    }),
  );

  // Needs no model, as it changes just the stored people.
  handle(IPC.peopleName, (_call, { projectId: id, personId, name }) =>
    people.name({ id }, personId, name),
  );

  // Takes the sigs without looking up paths, so media whose files are gone can be forgotten too.
  handle(IPC.peopleForget, async (_call, { projectId: id, sources }) => {
    await people.forget(
      { id },
      sources.map(({ sig }) => sig),
    );
    return true as const;
  });
}
