/*
 * Starts the editor's browser at once, but the service that controls browsers for accounts only
 * when it is first needed. `control()` starts that load and gives later callers the same promise,
 * while `loaded` shows without waiting whether it is done. Asset paths are resolved by a function
 * that is bound later, since agents start after this.
 */
import { tmpdir } from "node:os";
import { join } from "node:path";
import { startBrowser } from "../browser/app-browser/app-browser.ts";
import type { BrowserControlService } from "../browser/browser-control.ts";
import { registerConnectorIpc } from "../browser/connector-ipc.ts";
import type { UploadDeps } from "../browser/tools/upload-sources.ts";
import { devEnv } from "../core/dev-env.ts";
import { scoped } from "../core/log.ts";
import { onShutdown } from "../core/shutdown.ts";
import { defaultSession } from "../platform/browser/session.ts";
import type { SessionRequest } from "../platform/browser/session-fetch.ts";
import { removePassingPartitions } from "../platform/guests/partition.ts";
import { folder } from "../platform/identity.ts";
import { uiPackKeys } from "../shell/packs/ui-pack-signature.ts";
import type { StudioStorage } from "./storage.ts";

type ResolveAssetPaths = NonNullable<UploadDeps["resolveAssetPaths"]>;
export type Browsing = ReturnType<typeof startBrowsing>;

/** Starts the browser in the editor, and what looks after the creator's accounts elsewhere. */
export function startBrowsing({ storage }: { storage: StudioStorage }) {
  const userDataDir = folder("userData");
  const appBrowser = startBrowser();
  void removePassingPartitions();
  // Stands in until `bindAssetPathResolver` is called: no asset has a path yet.
  let resolve: ResolveAssetPaths = async () => [];
  const manifestUrl = devEnv("TAVREN_ADAPTERS_URL");
  const options = {
    userDataDir,
    adapterStoreOptions: {
      keys: uiPackKeys(),
      cachePath: join(userDataDir, "connectors", "adapter-manifest-cache.json"),
      ...(manifestUrl && { manifestUrl }),
      // Adapter requests go out without cookies or other credentials and skip the cache, whatever
      // `init` says, because these keys come after it.
      fetchImpl: (url: string, init: SessionRequest) =>
        defaultSession.fetch(url, {
          ...init,
          credentials: "omit",
          cache: "no-store",
          pastOwnSchemes: true,
        }),
      log: scoped("adapters"),
    },
    projectFolder: storage.projectFolder,
    scratchRoots: [...new Set([tmpdir(), "/tmp", userDataDir])],
    // The wrapper reads `resolve` on each call. Passing `resolve` itself would hold on to the
    // first, empty resolver for good.
    resolveAssetPaths: (...asked: Parameters<ResolveAssetPaths>) => resolve(...asked),
  };

  let loading: Promise<BrowserControlService> | undefined;
  let loaded: BrowserControlService | undefined;
  /** No first page waits for it. */
  async function load() {
    const { createBrowserControlService } = await import("../browser/browser-control.ts");
    loaded = createBrowserControlService(options);
    return loaded;
  }
  const control = () => {
    // Two calls during the load share one promise, so no second service is created.
    loading ??= load();
    return loading;
  };
  registerConnectorIpc(control);
  // Reads `loaded` and doesn't call `control()`, so that quitting never loads the service just to
  // dispose of it.
  onShutdown("browser control", () => loaded?.dispose());
  return {
    appBrowser,
    // Doesn't start a load either: before the service exists, the set is empty.
    managedBrowserPids: () => loaded?.profiles.managedBrowserPids() ?? new Set<number>(),
    // Unlike the two above, this does load the service if need be and waits for it.
    releaseProject: async (id: string) => (await control()).profiles.releaseProject(id),
    /** Agents know which files a project's media are. They start later. */
    bindAssetPathResolver(resolver: ResolveAssetPaths) {
      resolve = resolver;
    },
  };
}
