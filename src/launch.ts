import { faultText, log, setUpLogging } from "./core/log.ts";
import { startCrashReports } from "./core/reports.ts";
import { DESKTOP_APP_SCHEME, MEDIA_SCHEME, WORK_SCHEME } from "./core/schemes.ts";
import { startInStoredLanguage } from "./core/stored-language.ts";
import { registerSchemes } from "./platform/addresses.ts";
import { app } from "./platform/app.ts";
import { keepLargeFilesOffMemory } from "./platform/files/roomy-temp.ts";
import { application } from "./platform/identity.ts";

// Before the first file is read. With the usual four threads, four reads that wait for a download or for a
// disk that doesn't answer would stop all others, and saves too.
process.env.UV_THREADPOOL_SIZE ??= "32";
delete process.env.MALLOC_ARENA_MAX; // "start" sets it for this process alone
keepLargeFilesOffMemory();

// What runs first. The browser takes the longest to start, so the features are loaded meanwhile, and
// nothing is imported here that it doesn't need.
setUpLogging();
startCrashReports();
startInStoredLanguage();
registerSchemes([
  // A new window begins on a host of the first, and the editor then goes on in the same process.
  { scheme: DESKTOP_APP_SCHEME, codeCache: true },
  { scheme: MEDIA_SCHEME },
  { scheme: WORK_SCHEME },
]);
app.quitOnSignals();

async function start() {
  await app.whenReady().catch(() => {}); // `main` waits for it too, and says what is wrong
  const { main } = await import("./main.ts");
  main().catch(failed);
}

async function failed(error: unknown) {
  const { startupFailed } = await import("./shell/startup-failed.ts");
  await startupFailed(error);
}

try {
  if (await app.requestSingleInstance()) await start();
  else leaveToFirst();
} catch (error) {
  await failed(error).catch(async (worse) => {
    log.error(`loading failed: ${faultText(worse)}`);
    await app.exit(1);
  });
}

function leaveToFirst() {
  if (!application.isPackaged) {
    console.log(
      "Tavren is already open, so this copy is closing. Quit the running copy, which may have no window left, and start again.",
    );
  }
  app.quit();
}
