/*
 * Keeps the times of past posts in memory, by platform and account, and throws when another would
 * come too soon or exceed the hourly number. Checking records nothing: a post counts only once its
 * use has been recorded.
 */
import type { PlatformAdapter } from "../adapters/adapter-document.ts";

const HOUR_MS = 60 * 60_000;

/** How often the creator's accounts have posted lately. Too often looks like a machine to a platform. */
export class RateLimits {
  #now: () => number;
  #publishHistory = new Map<string, number[]>();

  constructor(now: () => number) {
    this.#now = now;
  }

  checkRateLimit(platform: string, accountId: string, { policy }: PlatformAdapter) {
    const { minIntervalSec, maxPerHour } = policy.rateLimit;
    const key = `${platform}:${accountId}`;
    const now = this.#now();
    const times = (this.#publishHistory.get(key) ?? []).filter((time) => now - time < HOUR_MS);
    this.#publishHistory.set(key, times);
    const last = times.at(-1);
    // With an interval of 60 seconds and a last post 45.5 seconds ago, 14.5 seconds are left, and
    // the message says 15.
    const leftMs = last === undefined ? 0 : last + minIntervalSec * 1000 - now;
    if (leftMs > 0) {
      const seconds = Math.ceil(leftMs / 1000);
      const asked = `please wait ${seconds}s before starting another publish on this account`;
      throw new Error(`rate_limited: ${asked}`);
    }
    if (times.length >= maxPerHour) {
      throw new Error(`rate_limited: reached hourly limit (${maxPerHour}) for this account`);
    }
  }

  recordRateLimitUse(platform: string, accountId: string) {
    const key = `${platform}:${accountId}`;
    this.#publishHistory.set(key, [...(this.#publishHistory.get(key) ?? []), this.#now()]);
  }
}
