import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { asRecord } from "../../agents/runtimes/loosely.ts";
import { numberOr } from "../media/picture-source.ts";

/** Ends what a text says; all after it is 0. */
const EOS = 1;
const UNKNOWN = 3;
const SPACE = "▁";
const CONTEXT_LENGTH = 64;
/** Far more than the model takes in. */
const MOST_CHARACTERS = 4096;
const PUNCTUATION = /[!-/:-@[-`{-~]/g;

export type Tokenizer = { encode(text: string): Int32Array };

/** A text as the model learnt them: in small letters, without punctuation. */
export function canonicalText(text: string): string {
  const words = text.normalize("NFC").replaceAll("_", " ").replace(PUNCTUATION, "").toLowerCase();
  return words.split(/\s+/u).filter(Boolean).join(" ");
}

/** Writes texts in the numbers of a vocabulary's pieces. */
export function siglipTokenizer(pieces: string[], contextLength = CONTEXT_LENGTH): Tokenizer {
  const ids = new Map<string, number>();
  for (const [id, piece] of pieces.entries()) if (!ids.has(piece)) ids.set(piece, id);
  const idOf = (piece = "") => ids.get(piece) ?? Number.POSITIVE_INFINITY;

  function partsOf(text: string): string[] {
    const characters = [...text.replaceAll(" ", SPACE)].slice(0, MOST_CHARACTERS);
    return characters.flatMap((one) => (ids.has(one) ? one : [...Buffer.from(one)].map(bytePiece)));
  }

  return {
    encode(text) {
      const parts = partsOf(canonicalText(text));
      const pairs = parts.map((part, at) => idOf(part + parts[at + 1]));
      pairs.pop();
      // The pair with the lowest number goes first.
      for (let at = lowest(pairs); at >= 0; at = lowest(pairs)) {
        const joined = `${parts[at]}${parts[at + 1]}`;
        parts.splice(at, 2, joined);
        pairs.splice(at, 1);
        if (at > 0) pairs[at - 1] = idOf(parts[at - 1] + joined);
        if (at < pairs.length) pairs[at] = idOf(joined + parts[at + 1]);
      }
      const tokens = new Int32Array(contextLength);
      const kept = parts.slice(0, contextLength - 1);
      tokens.set([...kept.map((part) => ids.get(part) ?? UNKNOWN), EOS]);
      return tokens;
    },
  };
}

/** Reads the vocabulary of the frame search's model. */
export async function loadTokenizer(folder: string): Promise<Tokenizer> {
  const [pieces, config] = await Promise.all(
    ["vocab.json", "config.json"].map(async (name) =>
      JSON.parse(await readFile(join(folder, name), "utf8")),
    ),
  );
  return siglipTokenizer(pieces, numberOr(asRecord(config).contextLength, CONTEXT_LENGTH));
}

const bytePiece = (byte: number) => `<0x${byte.toString(16).toUpperCase().padStart(2, "0")}>`;

/** The place of the first lowest number; −1 when none is finite. */
function lowest(numbers: number[]): number {
  let found = -1;
  let least = Number.POSITIVE_INFINITY;
  for (let at = 0; at < numbers.length; at++) {
    const number = numbers[at] as number;
    if (number < least) [found, least] = [at, number];
  }
  return found;
}
