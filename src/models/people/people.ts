/*
 * Keeps track of who is seen in each project's media, in one people file for each project, built
 * on face tracks that KeptFaces holds by the medium's sig. A scan first gets the tracks of its
 * sources, then groups them into people in the file and returns a view of them. Naming, merging
 * and splitting change the same file through #edit. What reads or writes it takes its turn in a
 * queue for each project, except identify, which just reads; the slow work on films stays outside
 * that queue. Forgetting stops the project's scans before it deletes.
 */
import { rm } from "node:fs/promises";
import { faultMessage } from "../../core/log.ts";
import { sliceUtf16Safe } from "../../platform/files/file-names.ts";
import { queueByKey } from "../../platform/queue.ts";
import { breather } from "../runtime/breather.ts";
import { type Box, iou } from "../runtime/faces/detections.ts";
import { BREATHE_EVERY_MS } from "./cluster-tracks.ts";
import { groupTracks } from "./group-tracks.ts";
import { type FaceNeeds, KeptFaces, type PeopleSource, type Track } from "./kept-faces.ts";
import {
  addPerson,
  changePeople,
  mediumOf,
  memberKey,
  type PeopleFile,
  readPeople,
} from "./people-file.ts";
import { type PersonView, type Seen, viewPeople } from "./people-view.ts";

type Project = { id: string };
type Needs = FaceNeeds & {
  peopleFile(project: Project): Promise<string>;
  now?: () => number;
};
export type ScanState = {
  running: boolean;
  done: number;
  total: number;
  /** From 0 to 1. */
  progress: number;
  /** The labels of what has no faces. */
  failed: string[];
};
type Moment = { t: number; faces: Box[] };
type Known = { id: string; name?: string };

/**
 * The most that one search looks through; what is left over comes first in the next.
 */
const MAX_SOURCES = 200;
const MAX_NAME_LENGTH = 80;
/**
 * Intersection over union that a face and a track's box need at least to count as the same face.
 */
const LEAST_OVERLAP = 0.3;

/** Who is seen in the films and photos of each project. */
export class People {
  #needs: Needs;
  #now: () => number;
  #faces: KeptFaces;
  /**
   * The state of the search that is shown for a project. It stays after the search has ended, so
   * its failures can still be read, until the people are forgotten.
   */
  #states = new Map<string, ScanState>();
  #inTurn = queueByKey();
  /**
   * Several scans of one project may run at once. Each holds its own state, which can take the
   * place of another's that ends.
   */
  #scans = new Set<{ projectId: string; stop: AbortController; state: ScanState }>();

  constructor(needs: Needs) {
    this.#needs = needs;
    this.#now = needs.now ?? Date.now;
    this.#faces = new KeptFaces(needs);
  }

  get available(): boolean {
    return this.#needs.available();
  }

  state({ id }: Project): ScanState | null {
    // A copy, because a running scan goes on changing its own object.
    return structuredClone(this.#states.get(id) ?? null);
  }

  scanned(sig: string): Promise<boolean> {
    return this.#faces.has(sig);
  }

  /**
   * Looks through what wasn't looked through yet, and says who is in it. Where that is a lot, the next
   * search goes on.
   */
  async scan(
    project: Project,
    sources: PeopleSource[],
    signal: AbortSignal,
  ): Promise<PersonView[]> {
    const all = uniqueOf(sources);
    const total = Math.min(all.length, MAX_SOURCES);
    const state: ScanState = { running: true, done: 0, total, progress: 0, failed: [] };
    this.#states.set(project.id, state);
    const scan = { projectId: project.id, stop: new AbortController(), state };
    this.#scans.add(scan);
    // Either the caller gives up, or #cancel stops this scan from within.
    const stop = AbortSignal.any([signal, scan.stop.signal]);
    try {
      // An empty job that comes to its turn once the earlier ones are through. The loop below then
      // runs outside the queue, so names can be given while films are looked through.
      await this.#inTurn(project.id, async () => {}); // faces that are just being forgotten don't count
      for (const source of await this.#nextOf(all)) {
        stop.throwIfAborted();
        const progress = (fraction: number) => {
          // With one of three sources done and the next one half through, this is 1.5 / 3 = 0.5.
          state.progress = (state.done + fraction) / Math.max(1, total);
        };
        const faces = await this.#faces.of(source, progress, stop).catch((error) => {
          // An abort ends the whole search and mustn't count as a film that failed. Other errors
          // are logged and cost just this one source.
          stop.throwIfAborted();
          this.#needs.log(`[people] ${source.label}: ${faultMessage(error)}`);
          return null;
        });
        // Null covers a failure as well as a source without a result; both count as done, so the
        // progress still reaches 1.
        if (!faces) state.failed.push(source.label);
        state.done++;
        progress(0);
      }
      return await this.#inTurn(project.id, async () => {
        // Checked again because a forget may have come in while this waited for its turn; going on
        // would write the forgotten people back.
        stop.throwIfAborted();
        // Over all sources, not just those of this search, so that the view also shows films from
        // earlier ones.
        const seen = await this.#seen(all);
        // #change and not #edit: this already holds the project's turn, and queueing for it again
        // would wait for itself.
        const people = await this.#change(project, async (file) => {
          const known = await this.#knownElsewhere(file, all);
          await groupTracks(file, new Map([...known, ...tracksIn(seen)]));
          return file.people;
        });
        return viewPeople(people, seen);
      });
    } finally {
      state.running = false;
      this.#scans.delete(scan);
      const other = [...this.#scans].find(({ projectId }) => projectId === project.id);
      // Done only while this scan's state is the one shown. A newer search keeps its own, and a
      // state that forget has deleted doesn't come back.
      if (other && this.#states.get(project.id) === state)
        this.#states.set(project.id, other.state);
    }
  }

  list(project: Project, sources: PeopleSource[]): Promise<PersonView[]> {
    return this.#inTurn(project.id, async () => {
      const { file } = await readPeople(await this.#needs.peopleFile(project));
      return viewPeople(file.people, await this.#seen(uniqueOf(sources)));
    });
  }

  /** Says of faces, found in a medium at some times, whose they are. */
  async identify(
    project: Project,
    sig: string,
    moments: readonly Moment[],
  ): Promise<(Known | null)[][] | null> {
    // Works on what is kept and starts no scan.
    const faces = await this.#faces.kept(sig);
    if (!faces?.tracks.length) return null;
    const { file } = await readPeople(await this.#needs.peopleFile(project));
    if (file.people.length === 0) return null;
    // From a track's member key to the person it belongs to.
    const owners = new Map(
      file.people.flatMap(({ id, name, members }) =>
        members.map((key) => [key, { id, ...(name !== undefined && { name }) }] as const),
      ),
    );
    // Three quarters of a step, so a moment between two samples is in reach of both. With steps of
    // 0.5 this is 0.385: at 1.3 the boxes at 1 and 1.5 both count.
    const tolerance = 0.75 * faces.stepSec + 0.01;
    return moments.map(({ t, faces: boxes }) => {
      const near = faces.tracks
        .filter(({ from, to }) => t >= from - tolerance && t <= to + tolerance)
        .flatMap(({ id, boxes }) =>
          boxes
            .filter(([at]) => Math.abs(at - t) <= tolerance)
            .map(([, x, y, w, h]) => ({ id, box: { x, y, w, h } })),
        );
      return boxes.map((face) => {
        let best: { id: number; overlap: number } | undefined;
        for (const { id, box } of near) {
          const overlap = iou(face, box);
          // The largest overlap wins, and of equal ones the first.
          if (overlap >= LEAST_OVERLAP && overlap > (best?.overlap ?? 0)) best = { id, overlap };
        }
        // A track that belongs to nobody yet gives null, just as a face without a match does.
        return (best && owners.get(memberKey(sig, best.id))) ?? null;
      });
    });
  }

  /** Gives somebody a name, or takes it. Who gets the name of another is the same person. */
  async name(project: Project, personId: string, name: string | null): Promise<boolean> {
    // Null and a name of nothing but spaces both become empty, which takes the name away.
    const wanted = sliceUtf16Safe(name?.trim() ?? "", MAX_NAME_LENGTH);
    const isDone = await this.#edit(project, ({ people }) => {
      const person = people.find(({ id }) => id === personId);
      if (!person) return null;
      const isSame = (other?: string) => other?.toLowerCase() === wanted.toLowerCase();
      // The person is left out of the search, so "ada" can be changed to "Ada". People without a
      // name never match, as undefined isn't equal to any text.
      const other = people.find((one) => one !== person && isSame(one.name));
      if (!wanted) delete person.name;
      else if (other) {
        // The one who had the name first stays, with that id and spelling. The given personId no
        // longer exists afterwards.
        other.members = [...new Set([...other.members, ...person.members])];
        people.splice(people.indexOf(person), 1);
      } else person.name = wanted;
      return true;
    });
    return isDone ?? false;
  }

  /** Makes one of several people: the first, whose id it gives. */
  merge(project: Project, ids: readonly string[]): Promise<string | null> {
    return this.#edit(project, (file) => {
      // Follows the order of the given ids, each once. An unknown id leaves undefined here, and
      // then nothing is merged at all.
      const wanted = [...new Set(ids)].map((id) => file.people.find((one) => one.id === id));
      const [kept, ...others] = wanted;
      if (!kept || others.length === 0 || wanted.includes(undefined)) return null;
      // The kept person's own name comes first, then the first name among the others.
      const name = kept.name ?? others.find((other) => other?.name)?.name;
      if (name !== undefined) kept.name = name;
      kept.members = [...new Set(wanted.flatMap((person) => person?.members ?? []))];
      file.people = file.people.filter((person) => !others.includes(person));
      return kept.id;
    });
  }

  /** Makes somebody new of what one medium shows of a person, and gives the new id. */
  split(project: Project, personId: string, sig: string): Promise<string | null> {
    return this.#edit(project, (file) => {
      const person = file.people.find(({ id }) => id === personId);
      const isThere = (member: string) => mediumOf(member) === sig;
      const moved = person?.members.filter(isThere) ?? [];
      // Nothing to move, or nothing that would stay: either way one of the two would have no
      // members.
      if (!person || moved.length === 0 || moved.length === person.members.length) return null;
      person.members = person.members.filter((key) => !isThere(key));
      return addPerson(file, moved).id;
    });
  }

  /** Forgets a project's people and the faces of some media, which a scan would bring back. */
  forget(project: Project, sigs: readonly string[]): Promise<void> {
    // Before queueing, so that running scans stop at once. A scan that starts after this isn't
    // hit; it waits for the deletion at its empty turn.
    this.#cancel([...this.#scans].filter(({ projectId }) => projectId === project.id));
    return this.#inTurn(project.id, async () => {
      await rm(await this.#needs.peopleFile(project), { force: true });
      for (const sig of sigs) await this.#faces.forget(sig);
      this.#states.delete(project.id);
    });
  }

  /** Stops every scan that is running. */
  cancelAll() {
    this.#cancel([...this.#scans]);
  }

  #cancel(scans: { stop: AbortController }[]) {
    // The error is the signal's reason, and throwIfAborted throws it, so a stopped scan rejects
    // with this text.
    for (const { stop } of scans) stop.abort(new Error("the search for people was stopped"));
  }

  /** The faces by which people are known who are seen in other media. */
  async #knownElsewhere({ people }: PeopleFile, sources: readonly PeopleSource[]) {
    // Lets a film that is scanned alone be compared with people from others: the tracks of film a
    // tell who Ada is in film b. Media among the sources are skipped, since the scan adds their
    // tracks itself.
    const members = new Set(people.flatMap((person) => person.members));
    const here = new Set(sources.map(({ sig }) => sig));
    const known: [key: string, track: Track][] = [];
    for (const sig of new Set([...members].map(mediumOf))) {
      const faces = here.has(sig) ? null : await this.#faces.kept(sig);
      for (const track of faces?.tracks ?? []) known.push([memberKey(sig, track.id), track]);
    }
    // A medium's kept tracks may include some that belong to nobody; those are dropped.
    return known.filter(([key]) => members.has(key));
  }

  /** What one search looks through: first of all what none has. */
  async #nextOf(sources: PeopleSource[]): Promise<PeopleSource[]> {
    if (sources.length <= MAX_SOURCES) return sources;
    // Both lists keep the given order. Of 203 sources with 200 read, the 3 unread come first and
    // 197 read ones fill the rest.
    const [unread, read]: [PeopleSource[], PeopleSource[]] = [[], []];
    for (const source of sources) {
      ((await this.scanned(source.sig)) ? read : unread).push(source);
    }
    return [...unread, ...read].slice(0, MAX_SOURCES);
  }

  /** One after another: pages are answered between them. */
  async #seen(sources: readonly PeopleSource[]): Promise<Seen[]> {
    const breathe = breather(undefined, BREATHE_EVERY_MS);
    const seen: Seen[] = [];
    for (const source of sources) {
      // Sources without kept faces stay in the list with null, so users of it have to allow for
      // that.
      seen.push({ source, faces: await this.#faces.kept(source.sig) });
      await breathe();
    }
    return seen;
  }

  #edit<T>(project: Project, change: (file: PeopleFile) => T): Promise<T> {
    return this.#inTurn(project.id, () => this.#change(project, change));
  }

  /**
   * Takes no turn of its own; the caller must already hold the project's.
   */
  async #change<T>(project: Project, change: (file: PeopleFile) => T | Promise<T>): Promise<T> {
    return changePeople(await this.#needs.peopleFile(project), this.#now, change);
  }
}

function uniqueOf(sources: readonly PeopleSource[]): PeopleSource[] {
  // Of sources with the same sig the first counts, with its label and path, and the order stays.
  // Each group has at least one entry, so the cast holds.
  const bySig = Map.groupBy(sources, ({ sig }) => sig);
  return [...bySig.values()].map(([first]) => first as PeopleSource);
}

function tracksIn(seen: readonly Seen[]) {
  return new Map(
    seen.flatMap(({ source, faces }) =>
      (faces?.tracks ?? []).map((track) => [memberKey(source.sig, track.id), track] as const),
    ),
  );
}
