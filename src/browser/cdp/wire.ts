import { Listeners } from "./listeners.ts";

/** A message of the debugger's protocol as it comes in. */
export type WireMessage = {
  id?: unknown;
  result?: unknown;
  error?: unknown;
  method?: unknown;
  params?: unknown;
  sessionId?: unknown;
};

/** Carries the debugger's messages both ways, and knows nothing of what they say. */
export type CdpWire = {
  readonly isOpen: boolean;
  sendRaw(message: object): void;
  onPayload(listener: (message: WireMessage) => void): () => void;
  /** Hears once why it closed. */
  onClose(listener: (reason: string) => void): () => void;
  close(): void;
};

export const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === "object" && value !== null && !Array.isArray(value);

/** The listeners of one wire, which closes once. */
export class WireEnd {
  #messages = new Listeners<[WireMessage]>();
  #closings = new Listeners<[string]>();
  isOpen = true;

  readonly onPayload = (listener: (message: WireMessage) => void) => this.#messages.add(listener);
  readonly onClose = (listener: (reason: string) => void) => this.#closings.add(listener);

  /** What is no message is dropped. */
  hear(text: string) {
    if (!this.isOpen) return;
    let message: unknown;
    try {
      message = JSON.parse(text);
    } catch {
      return;
    }
    if (isRecord(message)) this.#messages.tell(message);
  }

  end(reason: string) {
    if (!this.isOpen) return;
    this.isOpen = false;
    this.#closings.tell(reason);
  }
}
