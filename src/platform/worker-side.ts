import { ProgramFamily } from "./program-family.ts";
import type { SocketPort } from "./socket-port.ts";
import type { FromWorker, ToWorker } from "./worker-process.ts";

/** Resolves when it is written, or nobody is there any more to read it. */
function tell(about: FromWorker): Promise<void> {
  return new Promise((resolve) => {
    if (!process.connected) resolve();
    else process.send?.(about, undefined, undefined, () => resolve());
  });
}

/** The way to the process that started this one as its worker; null in any other process. */
export const parentPort = process.send
  ? {
      /** A worker that ends before this resolves takes a large message with it. */
      postMessage: (message: unknown) => tell({ message }),
      onMessage(listener: (value: unknown) => void) {
        process.on("message", (told: ToWorker) => {
          if ("message" in told) listener(told.message);
        });
        process.channel?.ref();
      },
      /** Hears of pages that have a way here of their own, past the main process. */
      onPort(listener: (port: SocketPort) => void) {
        process.on("message", async (told: ToWorker) => {
          if (!("port" in told)) return;
          const { acceptPort } = await import("./worker-ports.ts");
          acceptPort(told.port, listener);
        });
        process.channel?.ref();
      },
      /** From now on the worker may end while it still could get messages. */
      unref: () => process.channel?.unref(),
    }
  : null;

if (parentPort) {
  process.on("disconnect", () => {
    ProgramFamily.own().kill();
    process.kill(process.pid, "SIGKILL"); // an ordinary exit waits for threads that calculate
  });
  parentPort.unref(); // that listener alone is no reason to stay
  void tell({ started: true });
}
