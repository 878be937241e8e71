/*
 * Keeps downloaded builds of the editor in one folder and decides which of them is used. An offer
 * is checked, downloaded, compared with its signed digest, unpacked into a staging folder and
 * moved into place, which makes it the current pack. The current pack becomes the running one only
 * through chooseAtLaunch or takeNow, so the two can differ. Offers run one at a time, but abandon
 * can come during any of their waits, so the abandoned list is checked again after the long steps.
 * Changes are written to the state file, and folders no longer referred to are removed.
 */
import { type KeyObject, randomBytes } from "node:crypto";
import { mkdirSync, statSync } from "node:fs";
import { mkdir, readdir, rm } from "node:fs/promises";
import { dirname, join } from "node:path";
import { faultMessage } from "../../core/log.ts";
import { move } from "../../platform/files/move.ts";
import { writeAtomicNow } from "../../platform/files/write-file.ts";
import type { UiPackRef } from "../site-policy.ts";
import {
  lastOf,
  type Pack,
  type PackState,
  readState,
  readUiBuild,
  STATE_FILE,
  type UiBuild,
} from "./pack-state.ts";
import { archiveMatches, signatureOk } from "./ui-pack-signature.ts";
import { PackRefused, unpackTarGz } from "./unpack-tar.ts";

const MIB = 1024 * 1024;
/**
 * The archive size, total size and file count are compared with what an offer claims, before
 * anything is downloaded. The size of a single file is passed on to the unpacking.
 */
const DEFAULT_LIMITS = {
  maxArchiveBytes: 512 * MIB,
  maxBytes: 1024 * MIB,
  maxFiles: 20_000,
  maxFileBytes: 256 * MIB,
};
const DOWNLOADS = "downloads";
const STAGING = ".staging-";

export type Outcome =
  | { kind: "ignored" | "refused" | "failed"; why: string }
  /** It is used from the next start on, or needed now. */
  | { kind: "ready" | "switch"; pack: Pack };

type Needs = {
  /** The folder that holds the packs. */
  root: string;
  /** The editor that came with the application. Without one no pack is used. */
  builtIn: UiBuild | null;
  /**
   * A pack has to match this level exactly; a higher one is no better than a lower one.
   */
  shellLevel: number;
  keys: KeyObject[];
  allowUrl(url: string): boolean;
  /** Fetches a new file of so many bytes at most. */
  download(url: string, target: string, maxBytes: number): Promise<void>;
  log(line: string): void;
  report(message: string, extra: Record<string, unknown>): void;
  limits?: Partial<typeof DEFAULT_LIMITS>;
};

const ignored = (why: string): Outcome => ({ kind: "ignored", why });
const failed = (why: string): Outcome => ({ kind: "failed", why });
const shortCommit = ({ commit }: Pack) => commit.slice(0, 12);

/** Newer builds of the editor that the site has offered, and which of them is used. */
export class UiPacks {
  #needs: Needs;
  #limits: typeof DEFAULT_LIMITS;
  /**
   * Read once when the keeper is made. From then on this copy decides, and the file only follows
   * it.
   */
  #state: PackState;
  #running: Pack | null = null;
  /** The offer that is being looked at. */
  #busy: Promise<unknown> | undefined;
  /**
   * The removal of old downloads that began at launch. A download waits for it, or its new archive
   * could be deleted with the old ones.
   */
  #cleanup: Promise<unknown> = Promise.resolve();
  /** A folder that is about to become the current pack's. */
  #placing: string | undefined;

  constructor(needs: Needs) {
    this.#needs = needs;
    this.#limits = { ...DEFAULT_LIMITS, ...needs.limits };
    this.#state = readState(needs.root);
  }

  get runningPack(): Pack | null {
    return this.#running;
  }

  get currentPack(): Pack | null {
    return this.#state.current;
  }

  dirOf({ dir }: Pack): string {
    return join(this.#needs.root, dir);
  }

  /** The folder of the pack to begin with; nothing for the built-in editor. */
  chooseAtLaunch(): string | null {
    const { root, builtIn, log } = this.#needs;
    const { current } = this.#state;
    const reason = current && this.#unfit(current);
    if (current && reason) {
      log(`not using the downloaded interface ${current.number}: ${reason}`);
      // Without a built-in number no pack can be judged, so the current one is kept for a later
      // version of the application.
      if (builtIn) this.#state.current = null;
      this.#save();
    }
    // An offer at work may have its archive in this folder, so the folder is then left alone.
    if (!this.#busy) {
      this.#cleanup = rm(join(root, DOWNLOADS), { recursive: true, force: true }).catch(() => {});
    }
    const pack = reason ? null : current;
    if (pack) log(`using the downloaded interface ${pack.number} (${shortCommit(pack)})`);
    return this.#run(pack);
  }

  /** Takes the newest pack into use; nothing when there is none that can be. */
  takeNow(): string | null {
    const { current } = this.#state;
    return current && !this.#unfit(current) ? this.#run(current) : null;
  }

  #run(pack: Pack | null): string | null {
    this.#running = pack;
    if (pack) {
      // The last number used, not the highest: a required pack 4 after pack 5 sets it to 4.
      this.#state.taken = pack.number;
      this.#save();
    }
    void this.#prune();
    return pack && this.dirOf(pack);
  }

  /** Never uses the running pack again. False when none runs. */
  abandon(reason: string): boolean {
    const pack = this.#running;
    if (!pack) return false;
    const { number, commit, sha256 } = pack;
    const { log, report } = this.#needs;
    // Cleared at once, so a second call for the same failure returns false.
    this.#running = null;
    if (!this.#state.abandoned.includes(sha256)) {
      this.#state.abandoned.push(sha256);
      const message = "a downloaded interface did not start and was set aside";
      report(message, { number, commit, reason });
    }
    // A newer pack may have become current while this one ran. It has another digest and stays for
    // the next start.
    if (this.#state.current?.sha256 === sha256) this.#state.current = null;
    this.#save();
    log(`set the downloaded interface ${number} aside (${reason}); using the app's own`);
    void this.#prune();
    return true;
  }

  /** Looks at what the site offers, one offer after the other. */
  async offer(ref: UiPackRef | null): Promise<Outcome> {
    // Several offers may wait for the same one. The first to wake sets the field again, so the
    // others have to look again and not just wait once.
    while (this.#busy) await this.#busy;
    const run = this.#consider(ref).finally(() => {
      // The field is cleared before run settles, so those who wait for run find it empty unless
      // another offer has begun.
      if (this.#busy === run) this.#busy = undefined;
    });
    this.#busy = run;
    return run;
  }

  /**
   * Gives the reason why a pack can't be used, or null when it can. The files are looked at last,
   * and on each call, because they may have changed on disk since they were unpacked.
   */
  #unfit(pack: Pack): string | null {
    const { builtIn, shellLevel } = this.#needs;
    if (!builtIn) return "the app's own interface does not say which it is";
    if (pack.shellLevel !== shellLevel) return "it was made for another version of the app";
    if (pack.number <= builtIn.number) return "the app's own interface is as new";
    if (this.#state.abandoned.includes(pack.sha256)) return "it did not start before";
    return isWhole(this.dirOf(pack), pack) ? null : "its files are not whole";
  }

  async #consider(ref: UiPackRef | null): Promise<Outcome> {
    const { builtIn, shellLevel, allowUrl, keys } = this.#needs;
    const { current, refused, taken } = this.#state;
    if (!ref) return ignored("none offered");
    if (!builtIn) return ignored("the app's own interface does not say which it is");
    if (ref.shellLevel !== shellLevel) return ignored("made for another version of the app");
    if (ref.number <= builtIn.number) return ignored("not newer than the app's own");
    if (refused.includes(ref.sha256)) return ignored("refused before");
    if (this.#isAbandoned(ref)) return ignored(ABANDONED);
    // With 5 already used, an offer of 4 passes only when it is required, which lets the site take
    // a version back.
    if (ref.number < taken && !ref.required) return ignored("older than one already used");
    // A current pack whose files are no longer whole falls through here and is downloaded again.
    if (current?.sha256 === ref.sha256 && !this.#unfit(current)) {
      const isNeeded = ref.required && this.#running?.sha256 !== ref.sha256;
      return isNeeded ? { kind: "switch", pack: current } : ignored("already here");
    }
    const { maxArchiveBytes, maxBytes, maxFiles } = this.#limits;
    if (!allowUrl(ref.url)) {
      // Not remembered, like the next two refusals: until the signature holds, the digest is only
      // a claim, and a wrong offer must not block the real pack of that digest.
      return this.#refuse(ref, "its address is not one the app downloads from", false);
    }
    if (ref.size > maxArchiveBytes || ref.unpackedSize > maxBytes || ref.files > maxFiles) {
      return this.#refuse(ref, "larger than a pack may be", false);
    }
    if (!signatureOk(ref, keys)) return this.#refuse(ref, "its signature does not hold", false);
    return this.#fetch(ref);
  }

  async #fetch(ref: UiPackRef): Promise<Outcome> {
    const archive = join(this.#needs.root, DOWNLOADS, `${ref.sha256}.part`);
    await this.#cleanup;
    try {
      await this.#download(ref, archive);
      if (this.#isAbandoned(ref)) return ignored(ABANDONED);
      // This counts as failed and not as refused, because a damaged transfer may succeed the next
      // time.
      if (!(await archiveMatches(archive, ref))) {
        return failed("what arrived is not the signed pack");
      }
      return await this.#place(ref, archive);
    } catch (error) {
      // The archive matched its signed digest by now, so the same contents would fail again and
      // the digest is remembered.
      if (error instanceof PackRefused) return this.#refuse(ref, error.message);
      return failed(faultMessage(error));
    } finally {
      // On success the current pack already names the folder. On failure nothing needs it, and the
      // next pruning may remove it.
      this.#placing = undefined;
      await rm(archive, { force: true }).catch(() => {});
    }
  }

  async #download({ url, size }: UiPackRef, archive: string) {
    try {
      await mkdir(dirname(archive), { recursive: true });
      await rm(archive, { force: true });
      await this.#needs.download(url, archive, size);
    } catch (error) {
      throw new Error(`download: ${faultMessage(error)}`);
    }
  }

  async #place(ref: UiPackRef, archive: string): Promise<Outcome> {
    const { root, log } = this.#needs;
    const { number, commit, sha256, shellLevel, required } = ref;
    // Unpacked beside its final place under a random name, so a half-unpacked build never stands
    // under a pack's folder name.
    const staging = join(root, STAGING + randomBytes(6).toString("hex"));
    try {
      await mkdir(staging);
      await this.#unpack(ref, archive, staging);
      if (this.#isAbandoned(ref)) return ignored(ABANDONED);
      const short = `${number}-${sha256.slice(0, 12)}`;
      // The running pack's files are still being served and must not be replaced. If 7 runs from
      // its name with 12 digits of the digest, the new copy gets the name with all 64.
      const dir = this.#running?.dir === short ? `${number}-${sha256}` : short;
      if (this.#running?.dir === dir) return failed("pack directory is currently in use");
      // Set before the folder exists, because a pruning that runs meanwhile would find no current
      // or running pack with this name and remove it.
      this.#placing = dir;
      await rm(join(root, dir), { recursive: true, force: true });
      await move(staging, join(root, dir));
      const pack = { number, commit, sha256, shellLevel, dir };
      // The pack may have been abandoned during the removal or the move. No wait follows between
      // this check and the new current pack, so abandon can't slip in.
      if (this.#isAbandoned(ref)) {
        await rm(join(root, dir), { recursive: true, force: true }).catch(() => {});
        return ignored(ABANDONED);
      }
      this.#state.current = pack;
      this.#save();
      const when = required ? "needed now" : "ready for the next start";
      const is = required ? "is ready and" : "is";
      log(`downloaded interface ${number} (${shortCommit(pack)}) ${is} ${when}`);
      void this.#prune();
      return { kind: required ? "switch" : "ready", pack };
    } catch (error) {
      // A refusal keeps its type so that #fetch can remember it. Other errors, such as a full
      // disk, end as failed and can be tried again.
      throw error instanceof PackRefused ? error : new Error(`unpack: ${faultMessage(error)}`);
    } finally {
      // After a successful move there is nothing here any more, which force allows.
      await rm(staging, { recursive: true, force: true }).catch(() => {});
    }
  }

  async #unpack(ref: UiPackRef, archive: string, folder: string) {
    // The signed numbers are the limits, so unpacking stops as soon as the archive holds more than
    // it says.
    const { files: maxFiles, unpackedSize: maxBytes } = ref;
    const { maxFileBytes } = this.#limits;
    const { files, bytes } = await unpackTarGz(archive, folder, {
      maxFiles,
      maxBytes,
      maxFileBytes,
    });
    // The limits catch too much, and this catches too little: an offer of 4 files with an archive
    // of 3 is refused.
    if (files !== ref.files || bytes !== ref.unpackedSize) {
      throw new PackRefused("it holds other files than it says");
    }
    if (!isBuild(folder, ref)) throw new PackRefused("what it holds is not the interface it names");
    if (!hasPage(folder)) throw new PackRefused("it has no page");
  }

  #isAbandoned({ sha256 }: UiPackRef): boolean {
    return this.#state.abandoned.includes(sha256);
  }

  /** For good, the same pack is not looked at again. */
  #refuse({ number, sha256 }: UiPackRef, why: string, forGood = true): Outcome {
    if (forGood) {
      if (!this.#state.refused.includes(sha256)) this.#state.refused.push(sha256);
      this.#save();
    }
    this.#needs.log(`refused interface ${number}: ${why}`);
    return { kind: "refused", why };
  }

  #save() {
    const { root, log } = this.#needs;
    const { abandoned, refused } = this.#state;
    // Only the written lists are cut to the newest entries. Those in memory keep every digest
    // until the next start.
    const kept = { ...this.#state, abandoned: lastOf(abandoned), refused: lastOf(refused) };
    try {
      mkdirSync(root, { recursive: true });
      writeAtomicNow(join(root, STATE_FILE), JSON.stringify(kept, null, 2));
    } catch (error) {
      // A failed write is only logged. This run goes on with what is in memory, but the next start
      // reads the older file.
      log(`could not keep what it knows about downloaded interfaces: ${faultMessage(error)}`);
    }
  }

  /** Removes what is no longer needed, which may change between one removal and the next. */
  async #prune() {
    const { root } = this.#needs;
    for (const name of await readdir(root).catch(() => [])) {
      // Collected anew for each name, because every removal is a wait in which a pack can become
      // current, running or about to be placed.
      const inUse = [this.#state.current?.dir, this.#running?.dir, this.#placing];
      // Names that begin with the state file's name stay too. Staging folders stay only while an
      // offer is at work, so those left by an interrupted run are removed.
      const isKept =
        inUse.includes(name) ||
        name === DOWNLOADS ||
        name.startsWith(STATE_FILE) ||
        (this.#busy && name.startsWith(STAGING));
      if (!isKept) await rm(join(root, name), { recursive: true, force: true }).catch(() => {});
    }
  }
}

const ABANDONED = "did not start before";

const isWhole = (folder: string, pack: Pack) => isBuild(folder, pack) && hasPage(folder);

function isBuild(folder: string, { number, shellLevel, commit }: Pack | UiPackRef): boolean {
  const build = readUiBuild(folder);
  // A missing or unreadable ui.json gives null, which matches no number, so the folder counts as
  // no build.
  return build?.number === number && build.shellLevel === shellLevel && build.commit === commit;
}

function hasPage(folder: string): boolean {
  // A missing page gives undefined instead of an error, and a folder of that name doesn't count as
  // a page.
  return statSync(join(folder, "index.html"), { throwIfNoEntry: false })?.isFile() ?? false;
}
