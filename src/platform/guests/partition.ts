import { join } from "node:path";
import { removeProfile } from "../browser/browser-profile.ts";
import { noteGone } from "../browser/debugger-pipe.ts";
import { pages } from "../browser/pages.ts";
import { Session } from "../browser/session.ts";
import { nextSocket } from "../browser/session-socket.ts";
import { deadline } from "../deadline.ts";
import { folder } from "../identity.ts";
import type { Guard } from "../proxy/proxy-guard.ts";
import { GuestPage } from "./guest-page.ts";

/** Only what begins with this outlives the application. */
const KEPT = "persist:";
const FOLDER = "partitions";
/** One page may follow the last at once, as when the page around it is loaded again. */
const REST_AFTER_MS = 3000;
const STUCK_MS = 5000;

export type PartitionRules = {
  /** Where a host outside may be reached, whoever asks: no connection passes this by. */
  addressesOf: Guard;
  savesFiles: boolean;
  /** Hears of each file that begins to come, and when it does no longer. */
  noteFile?(file: string, isComing: boolean): void;
  /** Whether its pages may use something of the browser's. */
  mayUse(permission: string): boolean;
};

/**
 * What pages of outside sites have in common under a name: cookies and storage that no others have. It
 * has a browser of its own, which runs as long as one of them is open.
 */
export class Partition {
  readonly name: string;
  rules: PartitionRules | undefined;
  #session: Session | undefined;
  #closing: Promise<unknown> = Promise.resolve();
  #resting: NodeJS.Timeout | undefined;
  #isGone = false;
  /** What its last browser would have forgotten: creators stay signed in as long as the application runs. */
  #passing: Awaited<ReturnType<Session["cookies"]["passing"]>> = [];
  #givenBack: Promise<void> = Promise.resolve();

  constructor(name: string) {
    this.name = name;
  }

  get isKept(): boolean {
    return this.name.startsWith(KEPT);
  }

  get #folder(): string {
    const kind = this.isKept ? "kept" : "passing";
    return join(FOLDER, kind, this.name.replace(KEPT, "").replaceAll(":", "+"));
  }

  /** Whether a page is one of its own. */
  has(page: { session: Session }): boolean {
    return page.session === this.#session;
  }

  /** Opens a page that nobody sees until it is given a view. */
  async open(size: { width: number; height: number }): Promise<GuestPage> {
    const scripts = await GuestPage.load();
    for (let closing: unknown; closing !== this.#closing; ) {
      closing = this.#closing;
      await this.#closing; // a folder has one browser at a time
    }
    if (this.#isGone) throw new Error("the application is closing");
    this.#session ??= this.#begin();
    const guest = new GuestPage(this.#session, scripts, size);
    await Promise.all([guest.ready, this.#givenBack]);
    return guest;
  }

  #begin(): Session {
    const { rules } = this;
    if (!rules) throw new Error(`nobody has said where the pages of ${this.name} may go`);
    const session = new Session(this.#folder, {
      addressesOf: rules.addressesOf,
      socket: nextSocket("guests"),
    });
    session.savesFiles = rules.savesFiles;
    session.noteFile = (file, isComing) => rules.noteFile?.(file, isComing);
    session.mayUse = (_origin, permission) => rules.mayUse(permission);
    session.allowsDevTools = false;
    this.#givenBack = session.cookies.giveBack(this.#passing).catch(noteGone);
    return session;
  }

  /** A page has gone. Without any, the browser isn't needed once it has saved what they had begun. */
  left() {
    clearTimeout(this.#resting);
    this.#resting = setTimeout(() => {
      if (pages.all().some((page) => this.has(page))) return;
      if (this.#session?.isSavingFiles) this.left();
      else void this.close();
    }, REST_AFTER_MS).unref();
  }

  /** Closes its browser in order: cookies reach the disk only then. */
  close(): Promise<unknown> {
    clearTimeout(this.#resting);
    const session = this.#session;
    this.#session = undefined;
    if (session) {
      this.#closing = this.#closing
        .then(() => this.#keepPassing(session))
        .then(() => session.close())
        .then(() => (this.isKept ? undefined : this.#remove()))
        .catch(() => {});
    }
    return this.#closing;
  }

  async #keepPassing({ cookies }: Session) {
    if (!this.isKept || this.#isGone) return;
    const passing = deadline(cookies.passing(), STUCK_MS, "the browser doesn't answer");
    this.#passing = await passing.catch(() => []);
  }

  /** Forgets all that its pages have left. No browser is started for it. */
  async clear(): Promise<void> {
    const removed = this.close().then(() => this.#remove());
    this.#closing = removed.catch(() => {}); // whoever opens a page meanwhile waits, and gets one
    await removed;
  }

  #remove(): Promise<void> {
    this.#passing = [];
    return removeProfile(join(folder("userData"), this.#folder));
  }

  /** The application ends. */
  async end() {
    this.#isGone = true;
    await this.close();
  }
}

const partitions = new Map<string, Partition>();

pages.on("created", (page) => {
  page.once("destroyed", () => {
    for (const one of partitions.values()) if (one.has(page)) one.left();
  });
});

/** The same name always gives the same one. */
export function partition(name: string): Partition {
  const known = partitions.get(name) ?? new Partition(name);
  partitions.set(name, known);
  return known;
}

/** Ends the browsers of all partitions. */
export async function closePartitions() {
  await Promise.all([...partitions.values()].map((one) => one.end()));
}

/** Removes what an earlier run had to leave of partitions that keep nothing. */
export async function removePassingPartitions() {
  await removeProfile(join(folder("userData"), FOLDER, "passing"));
}
