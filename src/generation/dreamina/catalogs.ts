/*
 * Lists the models and voices that the connected account offers, by running listing commands
 * through the connection and keeping the answers for a while. Both listings first need a connected
 * region, which throws when nobody is signed in, and then look in a FreshLists under a key made of
 * whatever changes the answer. A list is dropped when the connection's epoch has moved, when it
 * has grown old, or when its load failed.
 */
import { asList, asRecord } from "../../agents/runtimes/loosely.ts";
import type { DreaminaKind, DreaminaModel, DreaminaVoice } from "../../core/answers/dreamina.ts";
import { isRecord } from "../../core/payloads/fields.ts";
import { dreaminaAudioModel, dreaminaModel, orderDreaminaModels, wordOf } from "./catalog.ts";
import type { DreaminaConnection } from "./connection.ts";

const MODELS_FRESH_MS = 10 * 60_000;
const VOICES_FRESH_MS = 30 * 60_000;
const MAX_VOICES = 500;
const VOICES_PER_PAGE = 100;

/** What the creator's account can make things with. */
export function createCatalogs(connection: DreaminaConnection, now: () => number) {
  const models = new FreshLists<DreaminaModel>(MODELS_FRESH_MS, now);
  const voices = new FreshLists<DreaminaVoice>(VOICES_FRESH_MS, now);

  async function listModels(kind: DreaminaKind): Promise<DreaminaModel[]> {
    const region = await connection.connectedRegion();
    // Read after connectedRegion() has settled, because the first look at the connection is what
    // makes isMember known.
    const { epoch, isMember } = connection;
    // Membership goes into how models are read and ordered, so a known non-member has a key of
    // their own, such as "global:image:open". An unknown membership shares "all" with members.
    const key = `${region}:${kind}:${isMember === false ? "open" : "all"}`;
    return models.get(key, epoch, async () => {
      const data = await connection.ask(region, ["model", "ls", "--type", kind, "--refresh"]);
      // A row without a textual type is kept; a row is dropped here only when it names another
      // kind.
      const rows = asList(data.items)
        .filter(isRecord)
        .filter(({ type }) => typeof type !== "string" || type === kind);
      const read = (row: Record<string, unknown>) =>
        kind === "audio" ? dreaminaAudioModel(row) : dreaminaModel(row, isMember);
      return orderDreaminaModels(
        rows.map(read).filter((model) => model !== null),
        isMember,
      );
    });
  }

  async function listVoices(modelId: string): Promise<DreaminaVoice[]> {
    const region = await connection.connectedRegion();
    return voices.get(`${region}:${modelId}`, connection.epoch, async () => {
      const found = new Map<string, DreaminaVoice>();
      for (let offset = 0; found.size < MAX_VOICES; ) {
        const from = offset > 0 ? ["--offset", String(offset)] : [];
        const command = ["voice", "ls", "--model", modelId, "--count", String(VOICES_PER_PAGE)];
        const { models } = await connection.ask(region, [...command, ...from]);
        const { items, hasMore, nextOffset } = asRecord(asRecord(models)[modelId]);
        for (const { voiceId, voiceName } of asList(items).filter(isRecord)) {
          const id = wordOf(voiceId);
          // The first entry for an id wins, so pages that overlap add no duplicates. A voice
          // without a usable name goes by its id.
          if (id && !found.has(id)) found.set(id, { id, name: wordOf(voiceName) ?? id });
        }
        const isLast = hasMore !== true || asList(items).length === 0;
        // The offset has to grow strictly, or the same page would be asked for endlessly: at
        // offset 100, a nextOffset of 100 ends the loop.
        if (isLast || typeof nextOffset !== "number" || !(nextOffset > offset)) break;
        offset = nextOffset;
      }
      // The last page can overshoot: 450 voices plus a page of 100 make 550, which are cut to 500.
      return [...found.values()].slice(0, MAX_VOICES);
    });
  }

  return { listModels, listVoices };
}

/** Lists that are asked for anew after some time, or when another account may be signed in. */
class FreshLists<T> {
  #freshMs: number;
  #now: () => number;
  #epoch = -1;
  #lists = new Map<string, { list: Promise<T[]>; at: number }>();

  constructor(freshMs: number, now: () => number) {
    this.#freshMs = freshMs;
    this.#now = now;
  }

  get(key: string, epoch: number, load: () => Promise<T[]>): Promise<T[]> {
    if (epoch !== this.#epoch) this.#lists.clear();
    this.#epoch = epoch;
    const known = this.#lists.get(key);
    if (known && this.#now() - known.at < this.#freshMs) return known.list;
    // While a load is pending, its age is minus infinity, which counts as fresh, so callers with
    // the same key share one run. The time starts to count once the load has succeeded.
    const entry = { list: load(), at: Number.POSITIVE_INFINITY };
    this.#lists.set(key, entry);
    entry.list.then(
      () => {
        entry.at = this.#now();
      },
      () => {
        // A load that fails late may already have been replaced after a change of epoch; the
        // comparison keeps it from deleting its successor.
        if (this.#lists.get(key) === entry) this.#lists.delete(key);
      },
    );
    return entry.list;
  }
}
