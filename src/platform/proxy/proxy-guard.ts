import { MessageChannel, type MessagePort } from "node:worker_threads";

export type Outside = { host: string; port: number };
/** Gives the network addresses at which a place outside may be reached, none when it may not be. */
export type Guard = (to: Outside) => Promise<string[]>;

type Question = Outside & { id: number };
type Reached = Outside & { address: string };
type Decision = { id: number; addresses: string[] };

/** Answers a proxy's thread, which gets the other end. */
export function standGuard(
  guard: Guard,
  reached?: (to: Outside, address: string) => void,
): MessagePort {
  const { port1: own, port2: threads } = new MessageChannel();
  own.on("message", async (said: Question | Reached) => {
    const { host, port } = said;
    if ("address" in said) return reached?.({ host, port }, said.address);
    const { id } = said;
    const addresses = await guard({ host, port }).catch(() => []);
    own.postMessage({ id, addresses } satisfies Decision);
  });
  own.unref();
  return threads;
}

/** The thread's side. */
export function askGuard(gate: MessagePort): { permitted: Guard; tell(reached: Reached): void } {
  const waiting = new Map<number, (addresses: string[]) => void>();
  let lastId = 0;
  gate.on("message", ({ id, addresses }: Decision) => {
    waiting.get(id)?.(addresses);
    waiting.delete(id);
  });
  return {
    permitted({ host, port }) {
      const id = ++lastId;
      gate.postMessage({ id, host, port } satisfies Question);
      return new Promise((resolve) => waiting.set(id, resolve));
    },
    tell: (reached) => gate.postMessage(reached),
  };
}
