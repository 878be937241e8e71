import type { Readable, Writable } from "node:stream";
import { asFrame, cutMessages } from "../../platform/browser/message-frames.ts";
import { type CdpWire, WireEnd } from "./wire.ts";

/** Speaks with a browser over the two further pipes that it was started with. */
export function createCdpPipeChannel(writer: Writable, reader: Readable): CdpWire {
  const end = new WireEnd();
  const cut = cutMessages((text) => end.hear(text));
  const heard = (chunk: Buffer | string) => cut(Buffer.from(chunk as Buffer));
  const broke = ({ message }: Error) => end.end(`pipe_error:${message}`);
  reader.on("data", heard);
  reader.once("end", () => end.end("pipe_eof"));
  // These stay: a dying browser's pipes may fail after they have closed.
  reader.on("error", broke);
  writer.on("error", broke);
  end.onClose(() => reader.off("data", heard));

  return {
    get isOpen() {
      return end.isOpen && !writer.destroyed;
    },
    sendRaw(message) {
      if (!this.isOpen) throw new Error("target_closed: CDP pipe is closed");
      writer.write(asFrame(message));
    },
    onPayload: end.onPayload,
    onClose: end.onClose,
    close() {
      end.end("closed");
      writer.end();
    },
  };
}
