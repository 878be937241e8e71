import { ProgramFamily } from "./program-family.ts";
import type { FromWorker } from "./worker-process.ts";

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
    ProgramFamily.own().kill();
    process.exit();
  });
  parentPort.unref(); // that listener alone is no reason to stay
  tell({ started: true });
}
