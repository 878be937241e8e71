import type { PublishIntent } from "./adapters/adapter-document.ts";

type Level = "read" | "interact";

/** What a chat may do on which sites, as the creator has allowed it once. */
export class BrowserSessionGrantStore {
  #levels = new Map<string, Map<string, Level>>();

  has(sessionId: string, origin: string, level: Level): boolean {
    const granted = this.#levels.get(sessionId)?.get(origin);
    return granted === "interact" || (granted !== undefined && granted === level);
  }

  /** What was granted is never taken back by a lower grant. */
  grant(sessionId: string, origin: string, level: Level) {
    if (this.has(sessionId, origin, "interact")) return;
    const levels = this.#levels.get(sessionId) ?? new Map<string, Level>();
    this.#levels.set(sessionId, levels.set(origin, level));
  }

  clearSession(sessionId: string) {
    this.#levels.delete(sessionId);
  }
}

/** What a chat may do with which accounts. Publishing is asked about each time. */
export class PublishSessionGrantStore {
  #keys = new Map<string, Set<string>>();

  keyOf(platform: string, accountId: string | undefined, intent: PublishIntent): string {
    return `${platform}:${accountId || "*"}:${intent}`;
  }

  has(
    sessionId: string,
    platform: string,
    accountId: string | undefined,
    intent: PublishIntent,
  ): boolean {
    if (intent === "publish") return false;
    return this.#keys.get(sessionId)?.has(this.keyOf(platform, accountId, intent)) ?? false;
  }

  grant(sessionId: string, platform: string, accountId: string | undefined, intent: PublishIntent) {
    if (intent === "publish") return;
    const keys = this.#keys.get(sessionId) ?? new Set<string>();
    this.#keys.set(sessionId, keys.add(this.keyOf(platform, accountId, intent)));
  }

  clearSession(sessionId: string) {
    this.#keys.delete(sessionId);
  }
}
