/*
 * Connects the pages' video and sound calls to the media engine. A page names a file by its
 * signature, which the registry turns into a path, but only while the engine is available. Opening
 * yields a source; later calls pass it on together with the caller's ownerId, by which the engine
 * tells whose it is. Facts about a file's picture are shared between opening and probing.
 */
import { type Call, handle } from "../../core/handle.ts";
import { IPC } from "../../core/ipc-table.ts";
import { whilePageAsks } from "../../core/page-asks.ts";
import type { MediaFacts, MediaProbe } from "../../storage/media/media-facts.ts";
import type { MediaEngine } from "./media-engine.ts";

export type Registry = { resolveBySig(sig: string): Promise<{ path: string } | null> };

/** Codecs whose transparent films the browser shows itself. */
const TRANSPARENT_IN_PAGES = new Set(["vp8", "vp9"]);

/** Lets pages play films and sounds through the media engine, where there is one. */
export function registerHostVideoIpc(engine: MediaEngine, registry: Registry, facts: MediaProbe) {
  /** By signature: another file may come to the same path. */
  const known = new Map<string, Promise<MediaFacts["video"]>>();

  function videoFacts(sig: string, path: string) {
    // The promise itself is kept, so calls that come together share one probe. A failed probe
    // counts as no facts, and that answer is kept too.
    const asked =
      known.get(sig) ??
      facts(path)
        .then((found) => found?.video)
        .catch(() => undefined);
    known.set(sig, asked);
    return asked;
  }

  async function pathOf(sig: string): Promise<string | undefined> {
    return engine.available ? (await registry.resolveBySig(sig))?.path : undefined;
  }

  /**
   * Undefined when nobody knows the file. What is opened for a page that has left meanwhile is closed
   * again.
   */
  function openFor<Opened extends { source: string }>(
    { sender, ownerId }: Call,
    sig: string,
    open: (path: string) => Promise<Opened | null>,
  ): Promise<Opened | null | undefined> {
    // The page may leave during either wait, so this is checked last. A source that opens after
    // the page's others were closed would otherwise stay open.
    return whilePageAsks(sender, undefined, async (left) => {
      const path = await pathOf(sig);
      const opened = path === undefined ? undefined : await open(path);
      if (opened && left.aborted) engine.close(ownerId, opened.source);
      return opened;
    });
  }

  handle(IPC.hostVideoOpen, async (call, { sig }) => {
    const opened = await openFor(call, sig, async (path) => {
      const video = await videoFacts(sig, path);
      // Transparent VP9 gives null without asking the engine, while opaque VP9, or transparency in
      // another codec, goes to the engine.
      const isForPages = video?.alpha && TRANSPARENT_IN_PAGES.has(video.codec);
      return isForPages ? null : engine.open(call.ownerId, path);
    });
    return opened ?? null;
  });
  handle(IPC.hostVideoFrame, ({ sender, ownerId }, { source, time, ticket, near }) =>
    engine.frame(ownerId, sender, source, time, ticket, near === true),
  );
  handle(IPC.hostVideoClose, ({ ownerId }, { source }) => engine.close(ownerId, source));
  handle(IPC.hostVideoProbe, async (_call, { sig }) => {
    const path = await pathOf(sig);
    if (path === undefined) return null;
    const [told, video] = await Promise.all([engine.probe(path), videoFacts(sig, path)]);
    return { ...told, fullRange: video?.colorRange === "full" };
  });

  handle(IPC.hostSoundOpen, async (call, { sig }) => {
    const sound = await openFor(call, sig, (path) => engine.openSound(call.ownerId, path));
    // Undefined means an unknown file; null means a known file that has no sound.
    return sound === undefined ? { found: false } : { found: true, sound };
  });
  handle(IPC.hostSoundRead, ({ ownerId }, { source, time, seconds }) =>
    engine.readSound(ownerId, source, time, seconds),
  );
}
