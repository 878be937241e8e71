import { spawn } from "node:child_process";

/** How long a program of the desktop may take to fail before it counts as started. */
const STARTING_MS = 3000;

/** Opens a web address in the user's own browser. */
export async function openExternal(address: string): Promise<void> {
  const url = URL.parse(address);
  if (url?.protocol !== "https:" && url?.protocol !== "http:") {
    throw new Error("only web addresses (http and https) can be opened in the browser");
  }
  await hand(url.href);
}

/** Gives a path or an address to the program that the user's desktop opens it with. */
function hand(target: string): Promise<void> {
  if (process.platform === "darwin") return launch("open", [target]);
  // `start` of the command prompt would read the text as a command.
  if (process.platform === "win32") {
    return launch("rundll32", ["url.dll,FileProtocolHandler", target]);
  }
  return launch("xdg-open", [target]);
}

/** Starts a program that outlives the studio, and fails if it ends badly soon after. */
function launch(program: string, args: string[]): Promise<void> {
  const { promise, resolve, reject } = Promise.withResolvers<void>();
  const child = spawn(program, args, { detached: true, stdio: "ignore" });
  const timer = setTimeout(resolve, STARTING_MS);
  child.on("error", reject);
  child.on("exit", (code) => {
    if (code === 0) resolve();
    else reject(new Error(`${program} could not open it (exit code ${code})`));
  });
  return promise.finally(() => {
    clearTimeout(timer);
    child.unref();
  });
}
