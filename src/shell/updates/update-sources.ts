/** Who publishes the application names their own addresses and key here. */

/** Newer versions lie there, in a folder for each system. */
export const DEFAULT_UPDATE_FEED_BASE = "https://packages.tavren.example/desktop";

/** Two places that don't fall together, each of which says where the versions have moved to. */
export const UPDATE_BOOTSTRAP_URLS = [
  "https://tavren-updates.one.example/bootstrap.json",
  "https://tavren-updates.two.example/bootstrap.json",
];

/** Whose word counts about versions and where they lie. */
export const UPDATE_BOOTSTRAP_PUBLIC_KEYS = ["526Xmh8/WTtU6RIOxG7jnE3TIX9O5SxBsita+enkp0c="];
