/** From here on, pairs are remembered: values may hold themselves. */
const DEEP = 32;

/**
 * For each object on the left, those on the right that it has been set against.
 */
type Pairs = Map<object, Set<object>>;

/** Whether two values of a document say the same; a field without a value counts as missing. */
export function structuralEqual(a: unknown, b: unknown): boolean {
  return isEqual(a, b, 0);
}

function isEqual(a: unknown, b: unknown, depth: number, seen?: Pairs): boolean {
  if (a === b || (Number.isNaN(a) && Number.isNaN(b))) return true;
  if (typeof a !== "object" || typeof b !== "object" || !a || !b) return false;
  // Shallow values are spared the map; once made, it is handed down through `inside`.
  const known = depth < DEEP ? undefined : (seen ?? new Map());
  // A pair met before may count as equal: it is either still being compared further up or was
  // found equal, as the first difference ends the whole comparison.
  if (known && wasCompared(a, b, known)) return true;

  const inside = (left: unknown, right: unknown) => isEqual(left, right, depth + 1, known);
  if (Array.isArray(a) || Array.isArray(b)) {
    const areLists = Array.isArray(a) && Array.isArray(b) && a.length === b.length;
    // `keys` also visits holes, so a hole equals undefined.
    return areLists && Array.from(a.keys()).every((i) => inside(a[i], b[i]));
  }
  if (a instanceof Date || b instanceof Date) {
    // The times go through `inside` so that two invalid dates, both NaN, are equal.
    return a instanceof Date && b instanceof Date && inside(a.getTime(), b.getTime());
  }
  if (a instanceof RegExp || b instanceof RegExp) {
    return a instanceof RegExp && b instanceof RegExp && String(a) === String(b);
  }
  if (ArrayBuffer.isView(a) || ArrayBuffer.isView(b)) {
    return ArrayBuffer.isView(a) && ArrayBuffer.isView(b) && haveSameNumbers(a, b);
  }
  const [left, right] = [a, b].map(filledFields) as [Map<string, unknown>, Map<string, unknown>];
  return (
    left.size === right.size &&
    Array.from(left).every(([key, value]) => right.has(key) && inside(value, right.get(key)))
  );
}

/**
 * Tells whether the pair was noted before, and notes it if not: `add` returns the set, so its
 * negation is false.
 */
function wasCompared(a: object, b: object, pairs: Pairs): boolean {
  const partners = pairs.get(a) ?? new Set();
  pairs.set(a, partners);
  return partners.has(b) || !partners.add(b);
}

const filledFields = (record: object) =>
  new Map(Object.entries(record).filter(([, value]) => value !== undefined));

const kindOf = (value: object) => Object.prototype.toString.call(value);

function haveSameNumbers(a: ArrayBufferView, b: ArrayBufferView): boolean {
  // Views of the same kind and byte length hold equally many numbers, so `right[i]` below exists
  // for each number on the left.
  if (kindOf(a) !== kindOf(b) || a.byteLength !== b.byteLength) return false;
  const [left, right] = [a, b].map(numbersIn) as [Numbers, Numbers];
  return left.every((number, i) => isEqual(number, right[i], 0));
}

type Numbers = (number | bigint)[];

function numbersIn(view: ArrayBufferView): Numbers {
  // A DataView cannot be iterated, so its bytes are read, within its own window of the buffer.
  if (!(view instanceof DataView)) return Array.from(view as Uint8Array);
  return Array.from(new Uint8Array(view.buffer, view.byteOffset, view.byteLength));
}
