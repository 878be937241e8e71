/*
 * Remembers, chat by chat, which element each ref in a snapshot stood for, so that a later command
 * naming only the ref can be tied to an application, its facts and its place. A payload is walked
 * recursively and each qualified ref is written into the map handed in, which `refMap` supplies
 * and `getRef` later reads. Payloads are untyped, so a field of the wrong kind is passed over and
 * doesn't fail the walk.
 */
import { asList, asRecord } from "../agents/runtimes/loosely.ts";
import { isRecord } from "../core/payloads/fields.ts";
import type { Bounds } from "./geometry-guard.ts";
import type { ElementFacts } from "./trust/element-risk.ts";
import type { ComputerTarget } from "./trust/target.ts";

export const QUALIFIED_REF_RE = /^@[A-Za-z0-9_-]+:e\d+$/;
const MAX_CACHED_REFS_PER_SESSION = 2048;
const FACTS = ["role", "subrole", "name", "title", "value", "description"] as const;

/** What a ref stands for. */
export type RefMeta = { target: ComputerTarget; element: ElementFacts; bounds?: Bounds };
type Refs = Map<string, RefMeta>;

/** The elements of other applications that chats have seen, by their refs. */
export class ComputerSessionState {
  #refsBySession = new Map<string, Refs>();

  refMap(sessionId: string): Refs {
    // The new map is stored at once, so what a collector writes into it is found by `getRef`,
    // which itself creates nothing for an unknown chat.
    const refs = this.#refsBySession.get(sessionId) ?? new Map();
    this.#refsBySession.set(sessionId, refs);
    return refs;
  }

  getRef(sessionId: string, ref: string): RefMeta | undefined {
    return this.#refsBySession.get(sessionId)?.get(ref);
  }

  clearSession(sessionId: string) {
    this.#refsBySession.delete(sessionId);
  }
}

/** Keeps what an answer of agent-desktop tells of each element in it. */
export function collectRefsFromPayload(payload: unknown, target: ComputerTarget, into: Refs) {
  if (Array.isArray(payload)) {
    for (const item of payload) collectRefsFromPayload(item, target, into);
  }
  if (!isRecord(payload)) return;
  const { ref, children, elements, matches, tree } = payload;
  if (typeof ref === "string" && QUALIFIED_REF_RE.test(ref)) {
    // A Map iterates in order of insertion, so its first key has been held longest. It goes before
    // the new one enters, which keeps the map from growing past 2048.
    const [oldest] = into.keys();
    if (oldest && into.size >= MAX_CACHED_REFS_PER_SESSION) into.delete(oldest);
    const bounds = boundsOf(payload.bounds);
    // Incomplete bounds leave the key out altogether; the element is still known by its facts.
    into.set(ref, { target, element: factsOf(payload), ...(bounds && { bounds }) });
  }
  for (const list of [children, elements, matches]) {
    collectRefsFromPayload(asList(list), target, into);
  }
  // A tree is a single node, not a list, so it is walked apart from the three lists.
  if (isRecord(tree)) collectRefsFromPayload(tree, target, into);
}

function factsOf(node: Record<string, unknown>): ElementFacts {
  const texts = FACTS.flatMap((fact) =>
    typeof node[fact] === "string" ? [[fact, node[fact]]] : [],
  );
  // Keeps the strings of a mixed list: ["focused", 3, "enabled"] becomes ["focused", "enabled"].
  // Without a list there is no `states` key at all.
  const states = Array.isArray(node.states)
    ? { states: node.states.filter((state) => typeof state === "string") }
    : {};
  return { ...Object.fromEntries(texts), ...states };
}

export function boundsOf(value: unknown): Bounds | null {
  const { x, y, width, height } = asRecord(value);
  // One missing side spoils the whole rectangle, since a centre or an edge can't be worked out
  // from three.
  const isWhole = [x, y, width, height].every((side) => typeof side === "number");
  return isWhole ? ({ x, y, width, height } as Bounds) : null;
}

/** Takes the bounds out of a snapshot whose reader didn't ask for them. */
export function stripNodeBoundsInPlace(node: unknown) {
  // Changes the caller's own object, so refs have to be collected before this runs if their bounds
  // are to be remembered.
  if (Array.isArray(node)) for (const item of node) stripNodeBoundsInPlace(item);
  if (!isRecord(node)) return;
  delete node.bounds;
  stripNodeBoundsInPlace(asList(node.children));
  stripNodeBoundsInPlace(asList(node.elements));
  if (isRecord(node.tree)) stripNodeBoundsInPlace(node.tree);
}
