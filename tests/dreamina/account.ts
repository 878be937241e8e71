import { mkdtempDisposable } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { DreaminaState } from "../../src/core/answers/dreamina.ts";
import { fetchDownload } from "../../src/generation/dreamina/download.ts";
import { createDreaminaInstaller } from "../../src/generation/dreamina/installer.ts";
import { createDreaminaCli } from "../../src/generation/dreamina/program.ts";
import { createDreaminaService } from "../../src/generation/dreamina/service.ts";
import { startSite } from "../site/site.ts";
import { DreaminaStandIn } from "./stand-in.ts";

/**
 * A creator's account at the stand-in service, with all that the studio has for it. `open` gives the
 * account as a newly started studio has it.
 */
export async function dreaminaAccount() {
  // If a later step throws, this stack clears up what was already made. `move` below hands
  // everything to `all`, so a normal return disposes nothing and the caller's disposal stops the
  // site first, then removes the folder.
  await using steps = new AsyncDisposableStack();
  const temp = steps.use(await mkdtempDisposable(join(tmpdir(), "tavren-dreamina-")));
  const site = steps.use(await startSite());
  const global = new DreaminaStandIn(temp.path);
  const cn = new DreaminaStandIn(temp.path, "cn");
  const releases = { global: global.offer(site), cn: cn.offer(site) };
  const root = join(temp.path, "dreamina");
  const log: string[] = [];
  const note = (line: string) => void log.push(line);
  const opened: string[] = [];
  const all = steps.move();

  // Each call makes a new installer and service over the same `root`, so what an earlier one left
  // on disk is still there, while `states` starts empty.
  function open(now?: () => number) {
    const download = fetchDownload(fetch);
    const installer = createDreaminaInstaller({ root, releases, download, log: note });
    const service = createDreaminaService({
      root,
      installer,
      run: createDreaminaCli({ root, binary: installer.path, log: note }),
      // Addresses are only collected, so a test can read them and no browser starts.
      openBrowser: async (url) => void opened.push(url),
      projectTitle: async (id) => `--title of ${id}`,
      log: note,
      ...(now && { now }),
    });
    const states: DreaminaState[] = [];
    service.subscribe((state) => states.push(state));
    return { installer, service, states };
  }
  return {
    folder: temp.path,
    root,
    site,
    releases,
    global,
    cn,
    log,
    opened,
    open,
    [Symbol.asyncDispose]: () => all.disposeAsync(),
  };
}
