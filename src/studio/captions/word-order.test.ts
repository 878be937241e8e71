/*
 * Runs spoken word lists through orderOf and shownWords and compares the joined boxes with the
 * expected row, then pins emoji and vertical punctuation for which orderOf must give false.
 */
import assert from "node:assert/strict";
import test from "node:test";
import { orderOf, shownWords } from "./word-order.ts";

/** As boxes stand from the line's beginning: at the right in Arabic and Hebrew. */
const lines: [said: string, shown: string][] = [
  ["سنتحدث عن iPhone 15 Pro. غدا", "سنتحدث عن Pro 15 iPhone. غدا"],
  ["قال لي “Hello you” ثم عاد 3 مرات", "قال لي “you Hello” ثم عاد 3 مرات"],
  ["We say שלום לכולם, to 3 friends", "We say לכולם שלום, to 3 friends"],
  ["מדברים על C# ועל GPT 5", "מדברים על C# ועל 5 GPT"],
  ["Only one مرحبا here", "Only one مرحبا here"],
];
for (const [said, shown] of lines) {
  test(`'${said}' is read in its order`, () => {
    const words = said.split(" ").map((text) => ({ text }));
    const boxes = shownWords(words, orderOf(words));
    // isSpaced describes the gap after a position, so joining by it also catches a space that
    // wrongly moved along with its turned word.
    assert.equal(boxes.map(({ text, isSpaced }) => text + (isSpaced ? " " : "")).join(""), shown);
  });
}

for (const text of ["Love ❤️❤️❤️", "1️⃣ 2️⃣ 3️⃣", "︽竖排标点︾﹁引號﹂", "好﹐走﹗"]) {
  test(`'${text}' is read from the left`, () => assert.equal(orderOf([{ text }]), false));
}
