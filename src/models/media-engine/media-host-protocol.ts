/*
 * Describes the messages between the main process and the decoding host. One table gives the
 * fields of each operation and another the results, and the request and result types are derived
 * from both.
 */
import type { MediaAddon, SoundHandle, VideoHandle } from "../runtime/media-engine.ts";
import type { DecodedFrame } from "./native-modules.ts";

type Asks = {
  connect: { name: string };
  open: { path: string };
  frameAt: { source: number; time: number; near: boolean };
  close: { source: number };
  probe: { path: string };
  openSound: { path: string };
  readSound: { source: number; time: number; seconds: number };
  closeSound: { source: number };
  release: { frameId: number };
};
type Results = {
  open: VideoHandle | null;
  frameAt: DecodedFrame;
  probe: Awaited<ReturnType<MediaAddon["probe"]>>;
  openSound: SoundHandle | null;
  readSound: Awaited<ReturnType<MediaAddon["readSound"]>>;
};

export type MediaOp = keyof Asks;
/**
 * Builds one object type for each operation and then picks by `Op`, so "close" | "release" gives a
 * union in which `op` decides whether `source` or `frameId` is there.
 */
export type MediaRequest<Op extends MediaOp = MediaOp> = { [O in Op]: { op: O } & Asks[O] }[Op];
/**
 * Operations without an entry in the results, such as "connect", give unknown.
 */
export type MediaResult<Op extends MediaOp> = Op extends keyof Results ? Results[Op] : unknown;

/** What passes between the main process and the media host. Nobody awaits an answer to id 0. */
export type MediaHostProtocol = {
  toHost: MediaRequest & { id: number };
  fromHost: { id: number; result: unknown } | { id: number; error: string };
};
