import type { ChildProcess } from "node:child_process";
import { subscribe } from "node:diagnostics_channel";
import { killTrees } from "./process-tree.ts";
import type { FromWorker } from "./worker-process.ts";

const children = new Set<number>();

function tell(about: FromWorker) {
  // Without a callback a message to an owner that has gone would be an uncaught error.
  if (process.connected) process.send?.(about, undefined, undefined, () => {});
}

/** The way to the process that started this one as its worker; null in any other process. */
export const parentPort = process.send
  ? {
      postMessage: (message: unknown) => tell({ message }),
      onMessage(listener: (value: unknown) => void) {
        process.on("message", (told: { message: unknown }) => listener(told.message));
        process.channel?.ref();
      },
      /** From now on the worker may end while it still could get messages. */
      unref: () => process.channel?.unref(),
    }
  : null;

if (parentPort) {
  process.on("disconnect", () => {
    killTrees([...children]);
    process.exit();
  });
  parentPort.unref(); // that listener alone is no reason to stay

  subscribe("child_process", (notice) => {
    const { process: child } = notice as { process: ChildProcess };
    const note = (isRunning: boolean) => {
      if (!child.pid) return;
      children[isRunning ? "add" : "delete"](child.pid);
      tell({ child: child.pid, isRunning });
    };
    child.once("spawn", () => {
      note(true);
      child.stdin?.on("error", () => {}); // a write to a program that has just ended
    });
    child.once("exit", () => note(false));
  });
  tell({ started: true });
}
