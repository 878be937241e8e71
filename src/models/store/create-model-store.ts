/*
 * Builds the model store from the pinned packages and settings of the environment, and decides
 * where downloads come from. It then logs how many packages are there or missing, and starts
 * removing unused folders without waiting for that.
 */
import { join } from "node:path";
import { devEnv } from "../../core/dev-env.ts";
import { scoped } from "../../core/log.ts";
import { SITE_ORIGIN } from "../../core/origins.ts";
import type { SessionRequest } from "../../platform/browser/session-fetch.ts";
import { application, folder } from "../../platform/identity.ts";
import { modelsDir } from "../../shell/app-tools.ts";
import { DESKTOP_SHELL_LEVEL, type Fetch as SiteFetch } from "../../shell/update-rule.ts";
import type { Fetch } from "./download-file.ts";
import { MODEL_PINS, modelUrl } from "./model-pins.ts";
import { ModelStore } from "./model-store.ts";
import { createTicketModelFetcher, ticketRequestUrl } from "./model-tickets.ts";

const log = scoped("models");

/** The application's model store. */
export function createModelStore(needs: {
  /** Asks the product's site. */
  siteFetch: SiteFetch;
  /** Asks anybody. */
  fetch: (url: string, init: SessionRequest) => Promise<Response>;
}): ModelStore {
  // These options come after init, so they win over whatever the caller of fetch passes.
  const downloadFetch: Fetch = (url, init) =>
    needs.fetch(url, { ...init, credentials: "omit", cache: "no-store", pastOwnSchemes: true });
  // Decides both addresses and fetch below, and the two have to change together: ticket addresses
  // go with the ticket fetcher, and the addresses of one's own server with the plain download.
  const ownServer = devEnv("TAVREN_MODELS_CDN");
  const store = new ModelStore({
    root: devEnv("TAVREN_MODEL_STORE") ?? join(folder("userData"), "models"),
    shipped: modelsDir(),
    pins: MODEL_PINS,
    addresses: ownServer
      ? modelUrl(ownServer)
      : ({ id, rev }, file) => [ticketRequestUrl(id, rev, file)],
    fetch: ownServer
      ? downloadFetch
      : createTicketModelFetcher({
          siteOrigin: SITE_ORIGIN,
          version: application.version,
          platform: process.platform,
          shellLevel: DESKTOP_SHELL_LEVEL,
          secret: devEnv("TAVREN_MODEL_SECRET"),
          ticketFetch: needs.siteFetch,
          downloadFetch,
        }),
    downloads: devEnv("TAVREN_MODEL_DOWNLOADS") !== "0",
    log: log.info,
  });

  // Listed once, so the three counts below describe the same moment.
  const states = store.list().map(({ state }) => state);
  const count = (wanted: string) => states.filter((state) => state === wanted).length;
  log.info(
    `${count("shipped")} model package(s) shipped, ${count("installed")} downloaded, ` +
      `${count("missing")} to download on first use`,
  );
  // The store is returned while this is still going on. Nothing is logged when nothing was
  // removed.
  store.prune().then((removed) => {
    if (removed) log.info(`removed ${removed} model folder(s) this version no longer uses`);
  });
  return store;
}
