/*
 * Checks the tokenizer with a tiny vocabulary, where a piece's place is its number, and the
 * cleaning of a query.
 */
import assert from "node:assert/strict";
import test from "node:test";
import { canonicalText, siglipTokenizer } from "./query-tokenizer.ts";

/**
 * "a" stands at 4 and at 9, and the first place counts. Rows hold six numbers, so eight letters
 * become five and the end mark.
 */
const PIECES = ["<pad>", "<eos>", "<bos>", "<unk>", "a", "▁", "b", "▁b", "ab", "a", "<0xC3>", "ba"];
const { encode } = siglipTokenizer(PIECES, 6);

const texts: [text: string, tokens: number[]][] = [
  ["?!", [1, 0, 0, 0, 0, 0]],
  ["A_b", [4, 7, 1, 0, 0, 0]],
  ["aba", [8, 4, 1, 0, 0, 0]], // "ab" has a lower number than "ba"
  ["ä", [10, 3, 1, 0, 0, 0]], // its second byte is unknown
  ["aaaaaaaa", [4, 4, 4, 4, 4, 1]],
];
for (const [text, tokens] of texts) {
  test(`"${text}" in numbers`, () => assert.deepEqual([...encode(text)], tokens));
}

test("a query is read without its punctuation", () =>
  assert.equal(
    canonicalText(" It's  A\u3000wet—Street,\nat\ufeffnight_time. "),
    "its a wet—street at night time",
  ));
