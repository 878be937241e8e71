import { decode, type Encoded, encode } from "./codec.ts";

/** The largest part of a value is a picture of 8192 by 8192 points. */
const MAX_PART_BYTES = 300 * 1024 * 1024;
/** For the receiver: a text's characters have up to three bytes. */
export const MAX_MESSAGE_BYTES = 3 * MAX_PART_BYTES;

/** What a page's own sockets and those of `ws` have in common. */
type Socket = {
  binaryType: string;
  readonly readyState: number;
  onopen: unknown;
  onmessage: unknown;
  onclose: unknown;
  send(data: string | Uint8Array<ArrayBuffer>): void;
  close(): void;
};
const OPEN = 1;

/** Sends a value: a text first, and after it the typed arrays that belong to it. */
export function sendValue(
  socket: Pick<Socket, "send">,
  value: unknown,
  translate: (text: string) => string = (text) => text,
) {
  const { text, parts } = encodeValue(value);
  sendEncoded(socket, translate(text), parts);
}

export function encodeValue(value: unknown): Encoded {
  const { text, parts } = encode(value);
  const largest = Math.max(text.length, ...parts.map((part) => part.length));
  if (largest > MAX_PART_BYTES) throw new Error("a value may have 300 MiB at most");
  return { text, parts };
}

/** Where an array lies that the receiver can read for itself. */
export type Place = { at: number; length: number };

export function sendEncoded(
  socket: Pick<Socket, "send">,
  text: string,
  parts: (Uint8Array<ArrayBuffer> | Place)[],
) {
  socket.send(`${parts.length}${text}`);
  for (const part of parts) {
    socket.send(part instanceof Uint8Array ? part : `@${part.at},${part.length}`);
  }
}

/** Puts the messages of `sendValue` together again, with the memory that their arrays are in. */
export function valueReader(
  hear: (value: unknown, memory: ArrayBuffer[]) => void,
  translate: (text: string) => string = (text) => text,
  readPlace?: (place: Place) => Uint8Array<ArrayBuffer>,
): (data: string | Uint8Array<ArrayBuffer>) => void {
  let text = "";
  let missing = 0;
  let parts: Uint8Array<ArrayBuffer>[] = [];
  return (data) => {
    if (typeof data === "string" && data.startsWith("@")) {
      const [at = 0, length = 0] = data.slice(1).split(",").map(Number);
      parts.push(readPlace?.({ at, length }) ?? new Uint8Array());
      missing--;
    } else if (typeof data === "string") {
      const start = data.indexOf("[");
      text = data.slice(start);
      missing = Number(data.slice(0, start));
    } else {
      parts.push(data);
      missing--;
    }
    if (missing > 0) return;
    const arrays = parts;
    parts = [];
    const value = decode(translate(text), arrays);
    hear(
      value,
      arrays.map(({ buffer }) => buffer),
    );
  };
}

/** One end of a way between a page and a worker, for values of the codec. */
export class SocketPort {
  onmessage: ((event: { data: unknown }) => void) | null = null;
  /** The other end has gone, or was never there. */
  onclose: (() => void) | null = null;
  #socket: Socket;
  #early: Encoded[] = [];

  constructor(socket: Socket) {
    this.#socket = socket;
    socket.binaryType = "arraybuffer";
    const read = valueReader((data) => this.onmessage?.({ data }));
    socket.onopen = () => {
      for (const { text, parts } of this.#early.splice(0)) sendEncoded(socket, text, parts);
    };
    socket.onmessage = ({ data }: { data: string | ArrayBuffer }) => {
      read(typeof data === "string" ? data : new Uint8Array(data));
    };
    socket.onclose = () => this.onclose?.();
  }

  postMessage(value: unknown) {
    const { text, parts } = encodeValue(value);
    if (this.#socket.readyState >= OPEN) sendEncoded(this.#socket, text, parts);
    // The sender may fill the same memory again before this one can go.
    else this.#early.push({ text, parts: parts.map((part) => part.slice()) });
  }

  close() {
    this.#socket.close();
  }
}
