/**
 * Parses the text of a ".cube" file into a lattice of colours, and builds such lattices from
 * functions. parseCube sorts the lines into number rows and keywords, and checks domain, size and
 * count once the whole text is read. A lattice is returned as it stands, while a table for
 * separate channels goes through expand1d, which interpolates it and has lutFromFunction sample
 * the result. Unusable input ends in a LutParseError.
 */
export type Rgb = [red: number, green: number, blue: number];

/** A lattice of colours: red runs fastest, then green, then blue. */
export type CubeLut = {
  /** Points along each axis. */
  size: number;
  data: Float32Array;
  /** The colours that the first and the last point of each axis stand for. */
  domainMin: Rgb;
  domainMax: Rgb;
  title?: string;
};

type Reason = "value" | "size" | "keyword" | "domain" | "count" | "empty";

const LUT_MIN_SIZE = 2;
const LUT_MAX_SIZE = 65;
const LUT_1D_MAX_SIZE = 65536;
const EXPANDED_1D_SIZE = 33;

export class LutParseError extends Error {
  /**
   * The bare reason, so callers can branch on it without taking the message apart.
   */
  readonly reason: Reason;
  /** Counted from 1; absent for what only the whole file shows. */
  readonly line?: number;

  constructor(reason: Reason, line?: number) {
    super(line === undefined ? `cube_${reason}` : `cube_${reason}@${line}`);
    this.name = "LutParseError";
    this.reason = reason;
    if (line !== undefined) this.line = line;
  }
}

/** A "#" inside quotes belongs to a title. */
export function stripComment(line: string): string {
  if (!line.includes("#")) return line.trim();
  let quoted = false;
  for (let i = 0; i < line.length; i++) {
    if (line[i] === '"') quoted = !quoted;
    else if (line[i] === "#" && !quoted) return line.slice(0, i).trim();
  }
  return line.trim();
}

function numbers(text: string, count: number, reason: Reason, line: number): number[] {
  const words = text.split(/\s+/);
  const values = words.map(Number);
  // A word such as "red" becomes NaN and fails the finite check; too few or too many words fail
  // the count.
  if (!words[0] || values.length !== count || !values.every(Number.isFinite)) {
    throw new LutParseError(reason, line);
  }
  return values;
}

const triple = (text: string, line: number) => numbers(text, 3, "domain", line) as Rgb;

function sizeOf(text: string, max: number, line: number): number {
  const size = Number(text);
  // A missing size becomes 0 through Number and is refused by the lower limit, just as 17.5 is by
  // the integer check.
  if (Number.isInteger(size) && size >= LUT_MIN_SIZE && size <= max) return size;
  throw new LutParseError("size", line);
}

/**
 * Lets "-.5" and "+1e-3" through as data, while "e5" has no leading digit and is treated as a
 * keyword.
 */
const isData = (line: string) => /^[+-]?\.?\d/.test(line);

/** Reads a ".cube" file; a table for each channel alone becomes a lattice too. */
export function parseCube(text: string): CubeLut {
  const values: number[] = [];
  // Zero means that no size was given, which sizeOf can't return.
  let size3d = 0;
  let size1d = 0;
  let domainMin: Rgb = [0, 0, 0];
  let domainMax: Rgb = [1, 1, 1];
  let title = "";

  function keyword(content: string, line: number) {
    const [word = ""] = content.split(/\s/, 1);
    const argument = content.slice(word.length).trim();
    switch (word.toUpperCase()) {
      case "TITLE":
        title = argument.replace(/^"/, "").replace(/"$/, "");
        break;
      case "LUT_3D_SIZE":
        size3d = sizeOf(argument, LUT_MAX_SIZE, line);
        break;
      case "LUT_1D_SIZE":
        size1d = sizeOf(argument, LUT_1D_MAX_SIZE, line);
        break;
      case "DOMAIN_MIN":
        domainMin = triple(argument, line);
        break;
      case "DOMAIN_MAX":
        domainMax = triple(argument, line);
        break;
      case "LUT_3D_INPUT_RANGE":
      case "LUT_1D_INPUT_RANGE": {
        const [low, high] = numbers(argument, 2, "domain", line) as [number, number];
        domainMin = [low, low, low];
        domainMax = [high, high, high];
        break;
      }
      default:
        throw new LutParseError("keyword", line);
    }
  }

  const lines = text.replace(/^\uFEFF/, "").split("\n");
  for (const [i, whole] of lines.entries()) {
    // Trimming also removes the "\r" of Windows line ends, so splitting at "\n" is enough.
    const content = stripComment(whole);
    if (isData(content)) values.push(...numbers(content, 3, "value", i + 1));
    else if (content) keyword(content, i + 1);
  }

  // Runs after the loop because the two bounds may come in either order. Equal bounds are refused
  // as well, since through divides by their difference.
  if (domainMax.some((max, channel) => !(max > (domainMin[channel] as number)))) {
    throw new LutParseError("domain");
  }
  // The lattice size wins when a file gives both.
  const size = size3d || size1d;
  if (!size) throw new LutParseError(values.length ? "size" : "empty");
  // Size 2 needs 8 * 3 = 24 numbers as a lattice, but 2 * 3 = 6 as a table for each channel.
  if (values.length !== (size3d ? size ** 3 : size) * 3) throw new LutParseError("count");
  const data = Float32Array.from(values);
  if (!size3d) return expand1d(data, size, domainMin, domainMax, title);
  return { size, data, domainMin, domainMax, ...(title && { title }) };
}

/** Makes a lattice of a curve for each channel. */
function expand1d(
  curve: ArrayLike<number>,
  size: number,
  domainMin: Rgb,
  domainMax: Rgb,
  title?: string,
): CubeLut {
  function through(value: number, channel: 0 | 1 | 2) {
    const [low, high] = [domainMin[channel], domainMax[channel]];
    const at = Math.min(1, Math.max(0, (value - low) / (high - low))) * (size - 1);
    // Stops one short of the last point so that point + 1 exists. At the upper end of a table of
    // 2, at is 1, point 0 and part 1, which yields the last entry exactly.
    const point = Math.min(size - 2, Math.floor(at));
    const part = at - point;
    const [before, after] = [curve[point * 3 + channel], curve[(point + 1) * 3 + channel]];
    return (before as number) * (1 - part) + (after as number) * part;
  }
  return lutFromFunction(
    EXPANDED_1D_SIZE,
    ([red, green, blue]) => [through(red, 0), through(green, 1), through(blue, 2)],
    { domainMin, domainMax, title },
  );
}

/** Samples a colour function at every point of a lattice. */
export function lutFromFunction(
  size: number,
  colorOf: (color: Rgb) => Rgb,
  options: { domainMin?: Rgb; domainMax?: Rgb; title?: string } = {},
): CubeLut {
  const { domainMin = [0, 0, 0], domainMax = [1, 1, 1], title } = options;
  // Spreads the points evenly from one bound to the other, both included; size must be at least 2,
  // or this divides by zero.
  const input = (i: number, channel: 0 | 1 | 2) =>
    domainMin[channel] + (i / (size - 1)) * (domainMax[channel] - domainMin[channel]);
  const data = new Float32Array(size ** 3 * 3);
  let at = 0;
  // The nesting fixes the layout that CubeLut promises: red has to stay innermost.
  for (let blue = 0; blue < size; blue++) {
    for (let green = 0; green < size; green++) {
      for (let red = 0; red < size; red++) {
        data.set(colorOf([input(red, 0), input(green, 1), input(blue, 2)]), at);
        at += 3;
      }
    }
  }
  return { size, data, domainMin, domainMax, ...(title && { title }) };
}
