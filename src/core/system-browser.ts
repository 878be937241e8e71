import { openExternal } from "../platform/system.ts";
import { devEnv } from "./dev-env.ts";
import { plainAddress, scoped } from "./log.ts";

const log = scoped("browser");

export function isExternalOpenable(address: string): boolean {
  const scheme = URL.parse(address)?.protocol;
  return scheme === "https:" || scheme === "http:";
}

/** Opens a web address in the system's browser. Any other address is refused without an error. */
export async function openInBrowser(address: string): Promise<void> {
  if (!isExternalOpenable(address)) {
    log.warn("refused to open external URL with unsupported scheme");
  } else if (devEnv("TAVREN_EXTERNAL") === "log") {
    log.info(`would open in the browser: ${plainAddress(address)}`);
  } else {
    await openExternal(address);
  }
}
