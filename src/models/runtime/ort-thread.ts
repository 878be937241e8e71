import { parentPort, workerData } from "node:worker_threads";
import { InferenceSession, listSupportedBackends, Tensor } from "onnxruntime-node";
import { giveBack } from "./give-back.ts";
import type { Ask, Opening, Tensors, Told } from "./ort.ts";

/** One session in a thread: opening it and running it hold up whoever does it. */

const port = parentPort;
const { path, options }: Opening = workerData;

function tell(told: Told, transfer: ArrayBuffer[] = []) {
  port?.postMessage(told, transfer);
}

/** The runtime leaves out what it lacks, and says nothing. */
function checkProviders() {
  const known = listSupportedBackends().map(({ name }) => name);
  for (const provider of options.executionProviders ?? []) {
    const name = typeof provider === "string" ? provider : provider.name;
    if (!known.includes(name)) throw new Error("not in this runtime");
  }
}

async function open() {
  checkProviders();
  const session = await InferenceSession.create(path, options);
  port?.on("message", async (ask: Ask) => {
    if ("release" in ask) {
      port.close();
      await session.release();
      return;
    }
    try {
      const places = ask.outputs.map((name) => [name, null]);
      const fetches = { ...Object.fromEntries(places), ...tensorsOf(ask.into) };
      const made = Object.entries(await session.run(tensorsOf(ask.feeds), fetches));
      const given = made.filter(([name]) => !Object.hasOwn(ask.into, name));
      // What was written `into` its place comes a second time, as a copy that nobody needs.
      for (const [name, { data }] of made) if (name in ask.into) giveBack(data as Uint8Array);
      const outputs = given.map(([name, { type, data, dims }]) => [name, { type, data, dims }]);
      const buffers = new Set(given.map(([, { data }]) => (data as Uint8Array).buffer));
      tell({ id: ask.id, outputs: Object.fromEntries(outputs) }, [...buffers] as ArrayBuffer[]);
    } catch (error) {
      tell({ id: ask.id, error: messageOf(error) });
    }
  });
  tell({ opened: { inputNames: session.inputNames, outputNames: session.outputNames } });
}

function tensorsOf(tensors: Tensors): Record<string, Tensor> {
  const own = Object.entries(tensors).map(([name, { type, data, dims }]) => [
    name,
    new Tensor(type, data as Float32Array, dims),
  ]);
  return Object.fromEntries(own);
}

/** The runtime's messages have several lines. */
function messageOf(error: unknown): string {
  return (error instanceof Error ? error.message : String(error)).replace(/\s+/g, " ").trim();
}

open().catch((error) => tell({ failed: messageOf(error) }));
