/**
 * Values between a page and the main process: lists, records, texts, numbers (NaN and the infinities
 * too), nothing and null as two things, typed arrays as themselves, shared parts and cycles.
 *
 * A message is a JSON text and its typed arrays as binary parts beside it. The text lists the
 * records and lists one by one; where one holds another, a list of one position stands for it.
 */

const ARRAYS = {
  Uint8Array,
  Int8Array,
  Uint8ClampedArray,
  Uint16Array,
  Int16Array,
  Uint32Array,
  Int32Array,
  Float32Array,
  Float64Array,
  BigInt64Array,
  BigUint64Array,
};
type ArrayName = keyof typeof ARRAYS;

export type Encoded = { text: string; parts: Uint8Array<ArrayBuffer>[] };

type Container = Record<string, unknown> | unknown[];

/** Own members only, whatever they are called: assigning "__proto__" would be something else. */
function put(target: Container, key: string, value: unknown) {
  if (key === "__proto__") {
    const member = { value, enumerable: true, configurable: true, writable: true };
    Object.defineProperty(target, key, member);
  } else {
    (target as Record<string, unknown>)[key] = value;
  }
}

export function encode(value: unknown): Encoded {
  const nodes: Container[] = [];
  const parts: Uint8Array<ArrayBuffer>[] = [];
  const waiting: object[] = [];
  const places = new Map<object, unknown>();

  function stand(item: unknown): unknown {
    switch (typeof item) {
      case "string":
      case "boolean":
        return item;
      case "number":
        if (Object.is(item, -0)) return ["number", "-0"];
        return Number.isFinite(item) ? item : ["number", String(item)];
      case "undefined":
        return ["nothing"];
      case "bigint":
        return ["bigint", String(item)];
      case "object": {
        if (item === null) return null;
        const known = places.get(item);
        if (known) return known;
        const place = ArrayBuffer.isView(item) ? part(item) : [waiting.push(item) - 1];
        places.set(item, place);
        return place;
      }
      default:
        throw new TypeError(`a ${typeof item} can't be sent`);
    }
  }

  function part(array: ArrayBufferView): unknown {
    const tag = Object.prototype.toString.call(array).slice(8, -1);
    if (!Object.hasOwn(ARRAYS, tag)) throw new TypeError(`a ${tag} can't be sent`);
    const { buffer, byteOffset, byteLength } = array;
    parts.push(new Uint8Array(buffer as ArrayBuffer, byteOffset, byteLength));
    return [tag, parts.length - 1];
  }

  const root = stand(value);
  for (let at = 0; at < waiting.length; at++) {
    const item = waiting[at] as Container;
    if (Array.isArray(item)) {
      nodes.push(Array.from(item, stand));
      continue;
    }
    const tag = Object.prototype.toString.call(item).slice(8, -1);
    if (tag !== "Object") throw new TypeError(`a ${tag} can't be sent`);
    const node: Container = {};
    for (const key of Object.keys(item)) put(node, key, stand(item[key]));
    nodes.push(node);
  }
  return { text: JSON.stringify([root, nodes]), parts };
}

/** The parts become the arrays' own memory, except where their bytes are not aligned for it. */
export function decode(text: string, parts: Uint8Array<ArrayBuffer>[]): unknown {
  const [root, nodes] = JSON.parse(text) as [unknown, Container[]];
  const arrays = new Map<number, unknown>();

  function restore(item: unknown): unknown {
    if (!Array.isArray(item)) return item;
    const [kind, detail] = item as [number | "nothing" | "number" | "bigint" | ArrayName, unknown];
    if (typeof kind === "number") return nodes[kind];
    if (kind === "nothing") return undefined;
    if (kind === "number") return Number(detail);
    if (kind === "bigint") return BigInt(detail as string);
    const place = detail as number;
    if (!arrays.has(place)) arrays.set(place, typed(kind, parts[place]));
    return arrays.get(place);
  }

  for (const node of nodes) {
    if (Array.isArray(node)) {
      for (let at = 0; at < node.length; at++) node[at] = restore(node[at]);
    } else {
      for (const key of Object.keys(node)) {
        const item = node[key];
        if (Array.isArray(item)) put(node, key, restore(item));
      }
    }
  }
  return restore(root);
}

function typed(name: ArrayName, part: Uint8Array<ArrayBuffer> | undefined): ArrayBufferView {
  if (!part || !Object.hasOwn(ARRAYS, name)) throw new TypeError("the message is incomplete");
  const Kind = ARRAYS[name];
  // Node's buffers don't copy when they are sliced.
  const own = part.byteOffset % Kind.BYTES_PER_ELEMENT === 0 ? part : new Uint8Array(part);
  return new Kind(own.buffer, own.byteOffset, own.byteLength / Kind.BYTES_PER_ELEMENT);
}
