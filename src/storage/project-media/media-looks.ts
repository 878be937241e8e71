import { sideBySide } from "../../platform/files/side-by-side.ts";
import { withinPatience } from "../../platform/within-patience.ts";
import type { MediaFacts, MediaProbe } from "../media/media-facts.ts";
import { isOnlineOnly, reachFile } from "../media/reach-file.ts";

const FILES_AT_ONCE = 4;
/** How long a project that is opened waits for what its new files hold, when they are many. */
const PATIENCE_MS = 500;
const TELL_EVERY_MS = 2000;

export type RegisteredFile = { contentSig: string; mime: string; size: number };

/** What is known of a file. What isn't known yet is undefined, and null can't be told. */
type Known = { file?: RegisteredFile | null; facts?: MediaFacts | null };

type Look = Known & {
  path: string;
  /** The content that the file had: with the same again, nobody asks what it holds. */
  formerSig: string | undefined;
  isOnline: boolean;
  /** No more will be known by this look. */
  isSpent?: boolean;
};

type Needs = {
  register: (file: string) => Promise<RegisteredFile | null>;
  probe: MediaProbe;
  /** Hears that more is known than anybody has asked for since. */
  known: () => void;
};

/** Ends a job in a project's queue that is worth another turn when more is known of new files. */
export class PutOff extends Error {
  until: Promise<unknown>;

  constructor(until: Promise<unknown>) {
    super("new files are being looked at");
    this.until = until;
  }
}

/**
 * What the new files of a project are. To find that out takes a program's run for each, so it is done
 * beside the project's queue.
 */
export class MediaLooks {
  #needs: Needs;
  /** By what tells a file from all others, and from what it was before a change. */
  #looks = new Map<string, Look>();
  #fresh: Look[] = [];
  #running = new Set<Promise<unknown>>();
  #untold = new Set<Look | string>();
  #timer: NodeJS.Timeout | undefined;
  #isStopped = false;

  constructor(needs: Needs) {
    this.#needs = needs;
  }

  get areDone(): boolean {
    return this.#running.size === 0;
  }

  /** What is known of a file as it is now. */
  async at(path: string, formerSig?: string): Promise<Known> {
    const found = await reachFile(path).catch(() => null);
    if (!found) return { file: null };
    const { dev, ino, size, mtimeMs } = found;
    const mark = [dev, ino, size, mtimeMs].join();
    const known = this.#looks.get(mark);
    if (known) {
      this.#untold.delete(known);
      if (known.isSpent) this.#looks.delete(mark); // who asks again asks anew
      // Files that swap names, as films and their small stand-ins, were known at other places.
      if (known.file) await this.#needs.register(path).catch(() => null);
      return known;
    }
    const look: Look = { path, formerSig, isOnline: isOnlineOnly(found) };
    this.#looks.set(mark, look);
    this.#fresh.push(look);
    return look;
  }

  /** Begins to look at the files that were asked for and are new. Answers when to ask again; null for none. */
  begin(): Promise<unknown> | null {
    const fresh = this.#fresh;
    this.#fresh = [];
    if (fresh.length === 0) return null;
    const soon = (work: Promise<unknown>) =>
      withinPatience(work, { signal: AbortSignal.timeout(PATIENCE_MS) });
    const rest = (known: Promise<unknown>) => (fresh.length > FILES_AT_ONCE ? soon(known) : known);
    const online = this.#lookAt(fresh.filter(({ isOnline }) => isOnline));
    const here = this.#lookAt(fresh.filter(({ isOnline }) => !isOnline));
    return Promise.all([
      soon(online.signed).then((isRead) => isRead && rest(online.known)),
      here.signed.then(() => rest(here.known)),
    ]);
  }

  #lookAt(fresh: Look[]) {
    const { register, probe } = this.#needs;
    const each = (looks: Look[], job: (look: Look) => Promise<void>) =>
      sideBySide(looks, FILES_AT_ONCE, async (look) => {
        if (!this.#isStopped) await job(look);
      });
    // All signatures first: by them the files are found that the editor lists already.
    const signed = each(fresh, async (look) => {
      look.file = await register(look.path).catch(() => null);
      look.isSpent = !look.file || look.file.contentSig === look.formerSig;
    });
    const known = signed.then(() => {
      const unknown = fresh.filter(({ isSpent }) => !isSpent);
      return each(unknown, async (look) => {
        look.facts = await probe(look.path).catch(() => null);
        this.#tellSoon(look);
      });
    });
    this.#running.add(known);
    known.finally(() => this.#running.delete(known));
    return { signed, known };
  }

  /** Ends when no file is open any more. */
  async stop() {
    this.#isStopped = true;
    clearTimeout(this.#timer);
    await Promise.all(this.#running);
  }

  /** Nobody hears of a file outside that grows: until it stands, it is looked at again and again. */
  lookAgain(path: string) {
    this.#tellSoon(path);
  }

  #tellSoon(news: Look | string) {
    this.#untold.add(news);
    this.#timer ??= setTimeout(() => {
      this.#timer = undefined;
      if (this.#untold.size > 0 && !this.#isStopped) this.#needs.known();
      this.#untold.clear();
    }, TELL_EVERY_MS).unref();
  }
}
