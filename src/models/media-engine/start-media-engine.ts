/*
 * Chooses at startup who answers the pages' requests for media: an engine with its native
 * decoders, or fixed answers that say there is nothing. While `SHARE_TEXTURE` is null the fixed
 * answers are used on every platform, macOS included.
 */
import { handle } from "../../core/handle.ts";
import { IPC } from "../../core/ipc-table.ts";
import { scoped } from "../../core/log.ts";
import { onShutdown } from "../../core/shutdown.ts";
import { ffprobePath, mediaEngineDir } from "../../shell/app-tools.ts";
import { probeWith } from "../../storage/media/media-facts.ts";
import type { Registry } from "./host-video-ipc.ts";
import type { MediaEngine, ShareTexture } from "./media-engine.ts";

/** The browser takes no textures of other processes yet: without them there is no engine. */
const SHARE_TEXTURE: ShareTexture | null = null;

const log = scoped("media-engine");

/** Lets pages play media through the system's own decoders, which only macOS offers. */
export async function startMediaEngine(registry: Registry): Promise<MediaEngine | null> {
  if (process.platform !== "darwin" || !SHARE_TEXTURE) {
    answerWithoutEngine();
    return null;
  }
  // Loaded here and not at the top, so the engine's code is read only when it is going to be used.
  // The import of its types above leaves nothing at run time.
  const { MediaEngine } = await import("./media-engine.ts");
  const { registerHostVideoIpc } = await import("./host-video-ipc.ts");
  const engine = new MediaEngine(mediaEngineDir(), log.warn, SHARE_TEXTURE);
  // Stopping releases the frames still held and ends the worker process.
  onShutdown("media engine", () => engine.stop());
  registerHostVideoIpc(engine, registry, probeWith(ffprobePath));
  return engine;
}

/**
 * Gives each of these channels an answer in its usual empty form, so a page's call resolves and
 * the page can turn to its own decoding.
 */
function answerWithoutEngine() {
  handle(IPC.hostVideoOpen, () => null);
  handle(IPC.hostVideoFrame, () => null);
  handle(IPC.hostVideoClose, () => {});
  handle(IPC.hostVideoProbe, () => null);
  handle(IPC.hostSoundOpen, () => ({ found: false }));
  handle(IPC.hostSoundRead, () => null);
}
