/*
 * Reads the instructions with an initialize request and keeps one text for all contexts. The first
 * caller waits for it; later ones get the kept text at once, even while an old one is being
 * renewed. A failed or blank reading gives null and leaves the kept text as it was.
 */
import { faultMessage } from "../../core/log.ts";
import type { Logger } from "../../platform/log.ts";
import { asRecord, asText } from "../runtimes/loosely.ts";
import type { ToolContext, Upstream } from "./tool-contract.ts";

const INSTRUCTIONS_TTL_MS = 10 * 60_000;

type Needs = { upstream: Upstream; log: Pick<Logger, "warn">; now?: () => number };

/** What the hosted tools tell agents about themselves: read once, and again when it has grown old. */
export class ServerInstructions {
  #needs: Needs;
  #cachedInstructions: { text: string; readAt: number } | null = null;
  #fetchingInstructions: Promise<string | null> | null = null;

  constructor(needs: Needs) {
    this.#needs = needs;
  }

  async get(ctx: ToolContext): Promise<string | null> {
    if (!this.#cachedInstructions) return this.#fetchInstructions(ctx);
    const { text, readAt } = this.#cachedInstructions;
    // A text read 11 minutes ago is still returned now, and the new one serves later calls. Nobody
    // awaits this reading, which is possible because #ask turns its failures into null.
    if (this.#now() - readAt >= INSTRUCTIONS_TTL_MS) void this.#fetchInstructions(ctx);
    return text;
  }

  forget() {
    this.#cachedInstructions = null;
    this.#fetchingInstructions = null;
  }

  #now(): number {
    return (this.#needs.now ?? Date.now)();
  }

  #fetchInstructions(ctx: ToolContext): Promise<string | null> {
    // Callers who come during a reading share it, so one request serves them all.
    if (this.#fetchingInstructions) return this.#fetchingInstructions;
    const reading = this.#ask(ctx).then((text) => {
      // Without this check, a reading begun before forget() would fill the cache again.
      if (this.#fetchingInstructions !== reading) return text; // forgotten meanwhile
      this.#fetchingInstructions = null;
      // After an empty reading the old time stays too, so the next get() tries again.
      if (text) this.#cachedInstructions = { text, readAt: this.#now() };
      return text;
    });
    this.#fetchingInstructions = reading;
    return reading;
  }

  async #ask(ctx: ToolContext): Promise<string | null> {
    const { upstream, log } = this.#needs;
    const request = {
      jsonrpc: "2.0",
      id: `instructions-${ctx.sessionId}`,
      method: "initialize",
      params: {
        protocolVersion: "2025-06-18",
        capabilities: {},
        clientInfo: { name: "tavren-desktop", version: "1" },
      },
    };
    try {
      const answer = await upstream.forward(request, ctx);
      const text = asText(asRecord(answer?.result).instructions);
      return text.trim() ? text : null;
    } catch (error) {
      log.warn(`could not read the server's instructions: ${faultMessage(error)}`);
      return null;
    }
  }
}
