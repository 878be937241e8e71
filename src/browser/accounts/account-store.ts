/*
 * Keeps the accounts as a list in memory, read from a JSON file at first use and written out whole
 * after each change. Every change goes through #change, which applies them one at a time and
 * queues their writes in the same order. A change is in memory before it is on disk, and its
 * caller waits for its own write. Callers get clones, so they can't alter the shared list.
 */
import { randomUUID } from "node:crypto";
import { mkdir, readFile, writeFile } from "node:fs/promises";
import { dirname } from "node:path";
import { z } from "zod";
import type { ConnectorAccount } from "../../core/answers/connectors.ts";
import { IN_APP } from "../../core/payloads/browser.ts";
import { keepDamaged } from "../../platform/files/keep-damaged.ts";
import { buildFile } from "../../platform/files/write-file.ts";

/**
 * Keys not named here, such as handle or createdAt, pass unchecked and survive the next write. A
 * row that fails these checks is left out when reading.
 */
const AccountRow = z.looseObject({
  accountId: z.string(),
  platform: z.string(),
  displayName: z.string(),
  transport: z.enum([IN_APP, "chrome-cdp"]),
  status: z.enum(["connected", "expired", "disabled"]),
});

type NewAccount = Omit<ConnectorAccount, "accountId" | "createdAt" | "lastVerifiedAt"> &
  Partial<ConnectorAccount>;

/**
 * A UUID without its dashes has 32 hex digits; the first 16 are kept, so an id is 20 characters
 * long.
 */
const newAccountId = () => `acc_${randomUUID().replaceAll("-", "").slice(0, 16)}`;

/** The creator's connected accounts, in one small file. */
export class ConnectorAccountStore {
  #file: string;
  #now: () => number;
  #newId: () => string;
  /**
   * One promise serves all callers. It is undefined before the first read and again after a failed
   * one.
   */
  #accounts: Promise<ConnectorAccount[]> | undefined;
  #isDamaged = false;
  /** Settles when the change before has been made. */
  #changed: Promise<unknown> = Promise.resolve();
  /**
   * Settles when the last queued write has ended, whether or not it worked.
   */
  #written: Promise<unknown> = Promise.resolve();

  constructor(file: string, now = Date.now, newId = newAccountId) {
    this.#file = file;
    this.#now = now;
    this.#newId = newId;
  }

  createAccountId(): string {
    return this.#newId();
  }

  async list(platform?: string): Promise<ConnectorAccount[]> {
    // A failed read looks like an empty list here, whereas a change passes the error on.
    const accounts = await this.#load().catch((): ConnectorAccount[] => []);
    const asked = platform ? accounts.filter((one) => one.platform === platform) : accounts;
    return structuredClone(asked);
  }

  async get(accountId: string): Promise<ConnectorAccount | null> {
    return (await this.list()).find((one) => one.accountId === accountId) ?? null;
  }

  /** Saves an account whole: what is left out here is gone. */
  upsert(input: NewAccount): Promise<ConnectorAccount> {
    return this.#change((accounts) => {
      const now = this.#now();
      const { accountId = this.#newId(), platform, displayName, handle, avatarDataUrl } = input;
      const stored = accounts.find((one) => one.accountId === accountId);
      // createdAt comes from the input, else the stored row, else now. lastVerifiedAt skips the
      // stored row, so saving again without it counts as verified now.
      const account: ConnectorAccount = {
        accountId,
        platform,
        displayName,
        ...(handle && { handle }),
        ...(avatarDataUrl && { avatarDataUrl }),
        transport: input.transport,
        status: input.status,
        createdAt: input.createdAt ?? stored?.createdAt ?? now,
        lastVerifiedAt: input.lastVerifiedAt ?? now,
      };
      // A known account keeps its place in the list; a new one goes to the end.
      const next = accounts.map((one) => (one === stored ? account : one));
      return { changed: account, next: stored ? next : [...next, account] };
    });
  }

  updateStatus(
    accountId: string,
    status: ConnectorAccount["status"],
    patch: Partial<ConnectorAccount> = {},
  ): Promise<ConnectorAccount | null> {
    return this.#change((accounts) => {
      const stored = accounts.find((one) => one.accountId === accountId);
      // Without "next" nothing is written, and the caller gets null.
      if (!stored) return { changed: null };
      // Status and time come after the patch, so the patch can't override them.
      const changed = { ...stored, ...patch, status, lastVerifiedAt: this.#now() };
      return { changed, next: accounts.map((one) => (one === stored ? changed : one)) };
    });
  }

  remove(accountId: string): Promise<ConnectorAccount | null> {
    return this.#change((accounts) => {
      const removed = accounts.find((one) => one.accountId === accountId) ?? null;
      return {
        changed: removed,
        ...(removed && { next: accounts.filter((one) => one !== removed) }),
      };
    });
  }

  /** Each change begins with what the one before has left. */
  async #change<T extends ConnectorAccount | null>(
    change: (accounts: ConnectorAccount[]) => { changed: T; next?: ConnectorAccount[] },
  ): Promise<T> {
    // This runs before the first await, so turns follow the order of the calls.
    const before = this.#changed;
    const turn = Promise.withResolvers<void>();
    this.#changed = turn.promise;
    let changed: T;
    let written: Promise<unknown> | undefined;
    try {
      await before;
      const made = change(await this.#load());
      changed = made.changed;
      if (made.next) {
        // The next change builds on this list without waiting for the disk. If the write fails,
        // the list in memory still holds the change.
        this.#accounts = Promise.resolve(made.next);
        const { next } = made;
        written = this.#written.then(() => this.#write(next));
        // Only the queue swallows the error, so that later writes still run; the caller awaits the
        // uncaught promise below.
        this.#written = written.catch(() => {});
      }
    } finally {
      // The turn ends even when loading or changing threw, otherwise all later changes would wait
      // forever.
      turn.resolve();
    }
    await written;
    return structuredClone(changed);
  }

  /** What can't be read now must not be taken for gone. */
  #load(): Promise<ConnectorAccount[]> {
    // Forgetting a failed read lets the next call try the file again.
    this.#accounts ??= this.#read().catch((error) => {
      this.#accounts = undefined;
      throw error;
    });
    return this.#accounts;
  }

  async #read(): Promise<ConnectorAccount[]> {
    let text: string;
    try {
      text = await readFile(this.#file, "utf8");
    } catch (error) {
      // Only a file that isn't there counts as an empty list.
      if ((error as NodeJS.ErrnoException).code === "ENOENT") return [];
      throw error;
    }
    try {
      const { accounts } = z.object({ accounts: z.array(z.unknown()) }).parse(JSON.parse(text));
      // A row that fails has no data and becomes an empty array, which flatMap drops, so one bad
      // row doesn't cost the others.
      return accounts.flatMap((row) => (AccountRow.safeParse(row).data as ConnectorAccount) ?? []);
    } catch {
      this.#isDamaged = true; // it is kept beside its place before the next change
      return [];
    }
  }

  async #write(accounts: ConnectorAccount[]) {
    await mkdir(dirname(this.#file), { recursive: true, mode: 0o700 });
    // This must come before the new file takes the old one's place. The flag is cleared only after
    // it succeeded, so a failure is tried again at the next write.
    if (this.#isDamaged) await keepDamaged(this.#file);
    this.#isDamaged = false;
    const text = `${JSON.stringify({ schemaVersion: 1, accounts }, null, 2)}\n`;
    await buildFile(this.#file, (part) => writeFile(part, text, { mode: 0o600, flush: true }));
  }
}
