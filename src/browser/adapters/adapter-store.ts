/*
 * Hands out platform documents, where those of a verified remote bundle go before the built-in
 * ones. A question first loads the cache file, starts a fetch if the last one is long enough ago,
 * and answers from what is in memory without waiting for that fetch. Fetched and cached bundles
 * pass the same verification, and a bundle older than the one held is never taken, so the version
 * in use does not go down while the store lives.
 */
import type { KeyObject } from "node:crypto";
import { mkdir, readFile, writeFile } from "node:fs/promises";
import { dirname } from "node:path";
import { faultMessage } from "../../core/log.ts";
import type { SessionRequest } from "../../platform/browser/session-fetch.ts";
import { parse } from "../../platform/files/read-files.ts";
import { buildFile } from "../../platform/files/write-file.ts";
import { DESKTOP_SHELL_LEVEL } from "../../shell/update-rule.ts";
import { type AdapterBundlePayload, verifySignedAdapterEnvelope } from "./adapter-bundle.ts";
import type { PlatformAdapter } from "./adapter-document.ts";
import { loadBundledPublishAdapters } from "./built-in.ts";

export const DEFAULT_ADAPTER_MANIFEST_URL =
  "https://packages.tavren.example/desktop/adapters/manifest.json";
export const ADAPTER_REFRESH_TTL_MS = 15 * 60_000;
const FETCH_MS = 8000;

type Options = {
  /** Whose signatures count. */
  keys: KeyObject[];
  manifestUrl?: string;
  shellLevel?: number;
  ttlMs?: number;
  now?: () => number;
  cachePath?: string;
  fetchImpl(url: string, init: SessionRequest): Promise<Response>;
  log?: { warn(text: string): void };
};

/** Answers from what it has, and looks for newer documents meanwhile. */
export class Ed25519AdapterStore {
  #options: Options;
  #bundled = loadBundledPublishAdapters();
  #remotePayload: AdapterBundlePayload | undefined;
  /**
   * Belongs to `#remotePayload`, and the two change together. At 0 no bundle has been taken yet,
   * as versions start at 1.
   */
  #remoteVersion = 0;
  #lastCheckedAt = 0;
  #loadedDiskCache = false;
  /**
   * Set while a fetch is running, so that callers share it.
   */
  #inflightRefresh: Promise<boolean> | undefined;

  constructor(options: Options) {
    this.#options = options;
  }

  async getPublishAdapter(platform: string): Promise<PlatformAdapter | null> {
    await this.#maybeRefreshInBackground();
    const newer = own(this.#remotePayload?.publishPlatforms, platform);
    return newer ?? this.#bundled.get(platform) ?? null;
  }

  async listPublishAdapters(): Promise<PlatformAdapter[]> {
    await this.#maybeRefreshInBackground();
    const newer = Object.entries(this.#remotePayload?.publishPlatforms ?? {});
    // A later entry with the same key replaces the document but keeps its place in the map, so
    // newer documents don't reorder the built-in platforms.
    return [...new Map([...this.#bundled, ...newer]).values()];
  }

  /** How a provider's pages are read, when the newest documents say it and `validate` takes that. */
  async getWebProviderRecipe<T>(
    providerId: string,
    validate: (recipe: unknown) => T | null,
    fallback: T,
  ): Promise<T> {
    await this.#maybeRefreshInBackground();
    const recipes = this.#remotePayload?.webProviders;
    // The id is tried as written and then in camel case: "some-site" also finds "someSite".
    const recipe = own(recipes, providerId) ?? own(recipes, camelKey(providerId));
    // The fallback is used both when there is no recipe and when `validate` turns it down with
    // null.
    return (recipe ? validate(recipe) : null) ?? fallback;
  }

  /** Says whether newer documents are there now, or the same ones again. */
  async refreshNow(signal?: AbortSignal): Promise<boolean> {
    // The cache comes first, so that its version is known before a fetched one is compared with
    // it.
    await this.#ensureCacheLoaded();
    // Cleared after success and failure alike. Otherwise later calls would get the old result
    // again and no new fetch would start.
    this.#inflightRefresh ??= this.#fetch(signal).finally(() => {
      this.#inflightRefresh = undefined;
    });
    return this.#inflightRefresh;
  }

  async #maybeRefreshInBackground() {
    const { ttlMs = ADAPTER_REFRESH_TTL_MS } = this.#options;
    await this.#ensureCacheLoaded();
    // Not awaited, so a slow network doesn't hold up the answer. What the fetch brings counts from
    // a later question on.
    if (this.#now() - this.#lastCheckedAt >= ttlMs) void this.refreshNow();
  }

  #now(): number {
    return (this.#options.now ?? Date.now)();
  }

  #verify(raw: unknown) {
    const { keys, shellLevel = DESKTOP_SHELL_LEVEL } = this.#options;
    return verifySignedAdapterEnvelope(raw, keys, shellLevel);
  }

  async #ensureCacheLoaded() {
    const { cachePath } = this.#options;
    if (this.#loadedDiskCache || !cachePath) return;
    this.#loadedDiskCache = true;
    try {
      // The file is verified like a fetched bundle, so one that was edited or cut short is
      // ignored.
      const kept = this.#verify(JSON.parse(await readFile(cachePath, "utf8")));
      // The same version would bring nothing new here, whereas `#fetch` does take it and reports
      // success.
      if (!kept.ok || kept.envelope.version <= this.#remoteVersion) return;
      this.#remoteVersion = kept.envelope.version;
      this.#remotePayload = kept.payload;
    } catch {
      // there is none, and the next fetch brings one
    }
  }

  async #fetch(signal?: AbortSignal): Promise<boolean> {
    const { manifestUrl = DEFAULT_ADAPTER_MANIFEST_URL, fetchImpl, cachePath, log } = this.#options;
    // Noted before the request, so a failed attempt also waits out the time to live before the
    // background tries again.
    this.#lastCheckedAt = this.#now();
    const limit = AbortSignal.timeout(FETCH_MS);
    let told: unknown;
    try {
      const response = await fetchImpl(manifestUrl, {
        headers: { accept: "application/json", "cache-control": "no-cache" },
        signal: signal ? AbortSignal.any([signal, limit]) : limit,
      });
      if (!response.ok) {
        await response.body?.cancel();
        return false;
      }
      const text = await response.text();
      told = parse(text);
    } catch (error) {
      log?.warn(`[adapters] manifest fetch failed: ${faultMessage(error)}`);
      return false;
    }
    const verdict = this.#verify(told);
    // A refused bundle leaves the documents in memory and the cache file as they were.
    if (!verdict.ok) {
      log?.warn(`[adapters] rejected remote manifest: ${verdict.reason}`);
      return false;
    }
    const { envelope, payload } = verdict;
    // A signature proves where a bundle comes from but not that it is the newest: with version 5
    // held, a correctly signed version 4 is still ignored.
    if (envelope.version < this.#remoteVersion) {
      const older = `v${envelope.version} < v${this.#remoteVersion}`;
      log?.warn(`[adapters] ignored older remote manifest ${older}`);
      return false;
    }
    this.#remoteVersion = envelope.version;
    this.#remotePayload = payload;
    // The whole envelope is kept and not just the payload, because the next start needs the digest
    // and signature to verify it again.
    if (cachePath) await keep(cachePath, envelope).catch(() => {}); // they hold until the studio quits
    return true;
  }
}

async function keep(path: string, envelope: object) {
  await mkdir(dirname(path), { recursive: true, mode: 0o700 });
  const text = `${JSON.stringify(envelope, null, 2)}\n`;
  // Only the owner can read or write the file, and its text is flushed to disk before the write is
  // done.
  await buildFile(path, (part) => writeFile(part, text, { mode: 0o600, flush: true }));
}

/** What a record has by itself, and not as every record has it. */
function own<T>(record: Record<string, T> | undefined, key: string): T | undefined {
  // Without this check a platform called "constructor" would find the function that plain objects
  // inherit.
  return record && Object.hasOwn(record, key) ? record[key] : undefined;
}

/**
 * Changes only a hyphen before a small letter: "a-b" becomes "aB", while "a-1" stays.
 */
const camelKey = (text: string) => text.replace(/-([a-z])/g, (_, letter) => letter.toUpperCase());
