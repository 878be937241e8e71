/*
 * Publishes one film from the command line, using the same browser control service as a normal run
 * would be given. It takes the single-instance lock, sets up the service over the user-data
 * folder, refreshes the adapters, sees to it that an account is connected, and then runs the
 * publisher. Afterwards it stays alive while a handoff is active. What was opened is closed again
 * on success and on failure alike.
 */
import { basename, dirname, extname, join, resolve } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { devEnv } from "../core/dev-env.ts";
import { app } from "../platform/app.ts";
import { defaultSession } from "../platform/browser/session.ts";
import { closePartitions } from "../platform/guests/partition.ts";
import { folder } from "../platform/identity.ts";
import { uiPackKeys } from "../shell/packs/ui-pack-signature.ts";
import { PUBLISH_INTENTS, type PublishIntent } from "./adapters/adapter-document.ts";
import { createBrowserControlService } from "./browser-control.ts";

const LOOK_EVERY_MS = 500;

/** `npm run browse -- publish`: gives a film to one of the creator's accounts, with the studio closed. */
export async function publishFilm([platform = "", film = "", how = "handoff", ...title]: string[]) {
  const intent = PUBLISH_INTENTS.find((one) => one === how);
  if (!platform || !film || !intent) {
    throw new Error("say a platform, a film, and one of handoff, draft and publish");
  }
  if (!(await app.requestSingleInstance())) throw new Error("quit the studio first");
  const path = resolve(film);
  const userDataDir = folder("userData");
  const manifestUrl = devEnv("TAVREN_ADAPTERS_URL");
  // Disposed of in reverse order: the control service first, then the partitions, and the session
  // they may still need last.
  await using steps = new AsyncDisposableStack();
  steps.defer(() => defaultSession.close());
  steps.defer(closePartitions);
  const control = createBrowserControlService({
    userDataDir,
    adapterStoreOptions: {
      keys: uiPackKeys(),
      cachePath: join(userDataDir, "connectors", "adapter-manifest-cache.json"),
      ...(manifestUrl && { manifestUrl }),
      // Adapters are fetched through the session's network but without its cookies.
      fetchImpl: (url, init) => defaultSession.fetch(url, { ...init, credentials: "omit" }),
    },
    // Whatever asset is asked for, the answer is the film from the command line, so the identifier
    // in the request is a mere label.
    resolveAssetPaths: async () => [{ path, label: basename(path) }],
    projectFolder: () => dirname(path),
  });
  steps.defer(() => control.dispose());
  await control.adapters.refreshNow();
  const { accounts } = control.profiles;
  if ((await accounts.listAccounts(platform)).length === 0) {
    console.log(`sign in to ${platform} in the window that opens`);
    await accounts.connectAccount(platform);
  }
  // Without words for a title the file's name serves, less its ending: holiday.mp4 becomes
  // holiday.
  await run(control, { platform, intent, title: title.join(" ") || basename(path, extname(path)) });
  // What is left to the creator stays until they close its window.
  while (control.workbench.handoffState().active) await wait(LOOK_EVERY_MS);
}

async function run(
  { publishRunner }: ReturnType<typeof createBrowserControlService>,
  asked: { platform: string; intent: PublishIntent; title: string },
) {
  const authContext = { projectId: "browse", sessionId: "browse" };
  // The title doubles as the description, as the command line has no place for another.
  const request = { ...asked, description: asked.title, videoAssetId: "film", authContext };
  // Nothing aborts this signal; the run ends by itself or with the program.
  const result = await publishRunner.run(
    request,
    ({ fraction, phase }) => console.log(`${Math.round(fraction * 100)} % ${phase}`),
    new AbortController().signal,
  );
  console.log(result);
}
