import { randomBytes } from "node:crypto";
import { existsSync } from "node:fs";
import { createRequire } from "node:module";
import { join } from "node:path";
import type { HostFrame, HostSound, HostVideo } from "../../core/answers/media.ts";
import { whilePageAsks } from "../../core/page-asks.ts";
import type { Page } from "../../platform/browser/pages.ts";
import { LeftIdle, MediaHostProcess } from "./media-host-process.ts";
import type { MediaOp, MediaRequest, MediaResult } from "./media-host-protocol.ts";
import type { DecodedFrame, PresenterModule, Surface } from "./native-modules.ts";

const FRAME_PATIENCE_MS = 1000;

type Size = { width: number; height: number };

/** A frame on the graphics card, as the browser wants it described. */
export type Texture = {
  pixelFormat: string;
  colorSpace: unknown;
  codedSize: Size;
  visibleRect: Size & { x: number; y: number };
  /** In microseconds. */
  timestamp: number;
  handle: Pick<Surface, "ioSurface">;
};

/**
 * Brings a frame into the browser without copying it, and says when nobody has it any more: neither
 * a page nor, after `release`, this side.
 */
export type ShareTexture = (texture: Texture, unused: () => void) => SharedTexture;
export type SharedTexture = {
  /** Gives it to the page's main frame, which knows it by the ticket. */
  sendTo(page: Page, ticket: string): Promise<void>;
  release(): void;
};

type Kind = "video" | "sound";
type Source = {
  /** The page's number. */
  owner: number;
  engineId: number;
  generation: number;
  kind: Kind;
};

/**
 * The system's own decoders, for pages: a worker decodes, and its frames reach the pages as textures.
 * There is one where macOS has the application's modules and the browser takes such textures.
 */
export class MediaEngine {
  readonly serviceName = `com.tavren.media.${process.pid}.${randomBytes(6).toString("hex")}`;
  #dir: string | null;
  #onLine: (line: string) => void;
  #shareTexture: ShareTexture | null;
  #platform: string;
  #child: { host: MediaHostProcess; ready: Promise<void> } | null = null;
  #presenter: PresenterModule | null = null;
  /** By the names that pages know them by. */
  #sources = new Map<string, Source>();
  /** What releases each frame that came from the presenter. */
  #heldFrames = new Set<() => void>();
  /** How many hosts have been started. What one had open is gone with it. */
  #generation = 0;

  constructor(
    dir: string | null,
    onLine: (line: string) => void,
    shareTexture: ShareTexture | null,
    platform: string = process.platform,
  ) {
    this.#dir = dir;
    this.#onLine = onLine;
    this.#shareTexture = shareTexture;
    this.#platform = platform;
  }

  get available(): boolean {
    if (this.#platform !== "darwin" || !this.#dir || !this.#shareTexture) return false;
    return existsSync(this.#module("media")) && existsSync(this.#module("present"));
  }

  /** Makes sure that the host runs, and gives the number of its start. */
  async start(): Promise<number> {
    if (!this.available) throw new Error("no media engine on this computer");
    this.#presenter ??= this.#loadPresenter();
    this.#child ??= this.#startHost();
    await this.#child.ready;
    return this.#generation;
  }

  async request<Op extends MediaOp>(request: MediaRequest<Op>): Promise<MediaResult<Op>> {
    if (!this.#child) throw new Error("the media engine is not running");
    return this.#child.host.request(request);
  }

  async open(owner: number, path: string): Promise<HostVideo | null> {
    const { generation, result } = await this.#ask({ op: "open", path });
    return result && this.#named(result, { owner, generation, kind: "video" });
  }

  /** Null when the file has no sound. */
  async openSound(owner: number, path: string): Promise<HostSound | null> {
    const { generation, result } = await this.#ask({ op: "openSound", path });
    return result && this.#named(result, { owner, generation, kind: "sound" });
  }

  async probe(path: string) {
    return (await this.#ask({ op: "probe", path })).result;
  }

  async readSound(owner: number, source: string, time: number, seconds: number) {
    const { engineId } = this.#live("sound", owner, source);
    return this.request({ op: "readSound", source: engineId, time, seconds });
  }

  /** Gives a page one frame, under the page's own ticket. Null when the page has left meanwhile. */
  frame(
    owner: number,
    target: Page,
    source: string,
    time: number,
    ticket: string,
    near: boolean,
  ): Promise<HostFrame | null> {
    return whilePageAsks(target, undefined, async (left) => {
      const { engineId } = this.#live("video", owner, source);
      const frame = await this.request({ op: "frameAt", source: engineId, time, near });
      const texture = await this.#textureOf(frame, left);
      try {
        await texture.sendTo(target, ticket);
      } finally {
        texture.release();
      }
      const { duration, width, height } = frame;
      return { time: frame.time, duration, width, height };
    });
  }

  close(owner: number, source: string) {
    const found = this.#sources.get(source);
    if (found?.owner !== owner) return;
    this.#sources.delete(source);
    if (found.generation !== this.#generation) return;
    const op = found.kind === "video" ? "close" : "closeSound";
    this.#child?.host.tell({ op, source: found.engineId });
  }

  /** The page has left its document, or has gone. */
  closeAllFor(owner: number) {
    for (const [name, source] of this.#sources) {
      if (source.owner === owner) this.close(owner, name);
    }
  }

  releaseHeldFrames() {
    for (const release of this.#heldFrames) release();
  }

  async stop() {
    const child = this.#child;
    this.#child = null;
    this.releaseHeldFrames();
    await child?.host.kill();
  }

  #module(name: "media" | "present"): string {
    return join(this.#dir ?? "", `tavren-${name}.node`);
  }

  #loadPresenter(): PresenterModule {
    const presenter: PresenterModule = createRequire(import.meta.url)(this.#module("present"));
    presenter.listen(this.serviceName);
    return presenter;
  }

  #startHost() {
    const host = new MediaHostProcess(this.#dir ?? "", {
      onLine: this.#onLine,
      onExit: () => {
        if (this.#child !== child) return;
        this.#child = null;
        this.releaseHeldFrames();
      },
    });
    const connect = async () => {
      await host.begun;
      await host.request({ op: "connect", name: this.serviceName });
    };
    const child = { host, ready: connect() };
    child.ready.catch(() => host.kill()); // the next one may reach the presenter
    this.#generation++;
    return child;
  }

  /** Asks once more when the host was just leaving. */
  async #ask<Op extends MediaOp>(request: MediaRequest<Op>) {
    const ask = async () => ({
      generation: await this.start(),
      result: await this.request(request),
    });
    return ask().catch((error) => {
      if (error instanceof LeftIdle) return ask();
      throw error;
    });
  }

  /** Pages never see the engine's own ids. */
  #named<Opened extends { id: number }>(
    { id, ...facts }: Opened,
    source: Omit<Source, "engineId">,
  ): Omit<Opened, "id"> & { source: string } {
    const name = randomBytes(12).toString("hex");
    this.#sources.set(name, { ...source, engineId: id });
    return { source: name, ...facts };
  }

  #live(kind: Kind, owner: number, name: string): Source {
    const source = this.#sources.get(name);
    if (source?.owner !== owner || source.kind !== kind) throw new Error(`no such ${kind}`);
    if (!this.#child || source.generation !== this.#generation) throw new Error(`${kind} closed`);
    return source;
  }

  async #textureOf(frame: DecodedFrame, left: AbortSignal): Promise<SharedTexture> {
    const { frameId, pixelFormat, colorSpace, width, height, time } = frame;
    const release = this.#releaseOnce(frameId);
    try {
      const surface = await this.#presenter?.take(frameId, FRAME_PATIENCE_MS);
      if (!surface || !this.#shareTexture) throw new Error("the frame did not arrive");
      left.throwIfAborted();
      this.#heldFrames.add(release);
      const texture = {
        pixelFormat,
        colorSpace,
        codedSize: { width: surface.width, height: surface.height },
        visibleRect: { x: 0, y: 0, width, height },
        timestamp: Math.round(time * 1_000_000),
        handle: { ioSurface: surface.ioSurface },
      };
      return this.#shareTexture(texture, release);
    } catch (error) {
      release();
      throw error;
    }
  }

  /** Ids begin anew with each host: a frame of an earlier one must not release a later one's. */
  #releaseOnce(frameId: number): () => void {
    const generation = this.#generation;
    let isReleased = false;
    const release = () => {
      if (isReleased) return;
      isReleased = true;
      this.#heldFrames.delete(release);
      this.#presenter?.release(frameId);
      if (generation === this.#generation) this.#child?.host.tell({ op: "release", frameId });
    };
    return release;
  }
}
