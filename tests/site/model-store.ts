/*
 * Sets up what a test of the model store needs: a site with a ticket host, a folder of its own,
 * and settings with very short waits. Stores opened here fetch through signed tickets, and
 * disposing of the result removes the folder and then stops the site.
 */
import { mkdtempDisposable } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { ModelStore, type StoreNeeds } from "../../src/models/store/model-store.ts";
import {
  createTicketModelFetcher,
  ticketRequestUrl,
} from "../../src/models/store/model-tickets.ts";
import { ModelHost } from "./model-host.ts";
import { asStudio, startSite } from "./site.ts";

const SECRET = "5".repeat(64);
/**
 * The pattern shows a part from the wrong place: byte 0 is 0, but byte 1000 is 247.
 */
export const GRAPH = Uint8Array.from({ length: 300_000 }, (_, at) => at % 251);
export const WORDS = Uint8Array.from({ length: 5000 }, (_, at) => at % 7);

/** A store over the stand-in site, which offers one package of two files. */
export async function startStore(own: Partial<StoreNeeds> = {}) {
  const steps = new AsyncDisposableStack();
  const site = steps.use(await startSite());
  const temp = steps.use(await mkdtempDisposable(join(tmpdir(), "tavren-store-")));
  const host = new ModelHost(site, SECRET);
  const files = host.offer("whisper", "2", { "graph.onnx": GRAPH, "b16/words.json": WORDS });
  const root = own.root ?? join(temp.path, "models");
  const who = { version: "1.0.0", platform: "linux", shellLevel: 12 };
  const lines: string[] = [];
  // A file without a known digest; the host doesn't offer it either.
  const unknown = { "graph.onnx": [null, 10] } as const;
  const needs: StoreNeeds = {
    root,
    shipped: null,
    pins: [
      { id: "whisper", name: "Whisper", rev: "2", files, bundled: false },
      { id: "unknown", name: "Unknown", rev: "1", files: unknown, bundled: false },
    ],
    addresses: ({ id, rev }, file) => [ticketRequestUrl(id, rev, file)],
    fetch: createTicketModelFetcher({
      ...who,
      siteOrigin: site.origin,
      secret: SECRET,
      ticketFetch: asStudio,
      downloadFetch: fetch,
    }),
    retryMs: [1, 1, 1, 1],
    stallMs: 1000,
    progressMs: 0,
    log: (line) => lines.push(line),
    ...own,
  };
  // Settings given here win over those of `startStore`, which win over the defaults. Each call
  // makes a new store on the same root unless told otherwise, so a test can see what a later store
  // finds there.
  const open = (other: Partial<StoreNeeds> = {}) => new ModelStore({ ...needs, ...other });
  const row = (store: ModelStore) => store.list()[0];
  return {
    host,
    root,
    files,
    lines,
    open,
    row,
    temp: temp.path,
    [Symbol.asyncDispose]: () => steps.disposeAsync(),
  };
}
