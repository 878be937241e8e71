import assert from "node:assert/strict";
import test from "node:test";
import {
  agreedWordSpans,
  isSpacedAt,
  joinWords,
  lexicalWordGroups,
  segmentTokens,
  wordsFromText,
} from "./words.ts";

const texts: [text: string, tokens: string[]][] = [
  ["  ", []],
  ["hello world", ["hello", "world"]],
  ["涨了3.5%", ["涨了", "3.5%"]],
  ["it's a co-op, x86_64 abc-", ["it's", "a", "co-op,", "x86_64", "abc-"]],
  ["花了-3万元和100人民币", ["花了", "-3万元", "和", "100人民币"]],
  ["28歲花了300块钱", ["28", "歲", "花了", "300块钱"]],
  ["2日間で１，２００円", ["2", "日間", "で", "１，２００", "円"]],
  ["2026日本旅行，5分享給3個人", ["2026", "日本", "旅行，", "5", "分享", "給", "3", "個人"]],
  ["食べました。なかったんです", ["食べ", "ました。", "なかったん", "です"]],
  ["2024年，￥1,200", ["2024年，", "￥1,200"]],
  ["好（OK）", ["好", "（OK）"]],
  ["「（你好）」（", ["「（你好）」", "（"]],
  ["…好", ["…", "好"]],
  ["你好!Hello,all we—you", ["你好!", "Hello,", "all", "we—", "you"]],
  ["今日は #東京 #夏休み2026", ["今日", "は", "#東京", "#夏休み2026"]],
  ["件はa.yuta@web.jpへ", ["件", "は", "a.yuta@web.jp", "へ"]],
  ["ご視聴とお届け", ["ご視聴", "と", "お届け"]],
  ["ต้องเตรียมโปรโมชั่น", ["ต้อง", "เตรียม", "โปรโมชั่น"]],
  ["快兩個小時半個小時", ["快", "兩個", "小時", "半個", "小時"]],
  ["010-1234-5678이고 2026/3/15, 20°C", ["010-1234-5678이고", "2026/3/15,", "20°C"]],
];
for (const [text, tokens] of texts) {
  test(`'${text}' in pieces`, () => assert.deepEqual(segmentTokens(text), tokens));
}

for (const text of [
  "¿Qué hora es? Mañana, el 1 de mayo, “será” otro",
  "—¿Vienes? —preguntó Ana—. ¡Claro!",
  `오늘은 iPhone을 3개월(90일) 써 봤고, "좋다!"라고 했습니다`,
  "مرحبًا، كم الساعة؟ «10:30»، نعم؛ في عام ٢٠٢٦، أي ٥٠٪ فقط",
  "Где 5 км? پنج می‌خواهم पाँच गलतियाँ",
  "Er rief „Halt!“ und „Nein“, он сказал: «да!» и «нет» ещё раз",
  `"Fine", she said, 'at "50%" off'`,
  "In the 1990s, at 10:30, 4K & C# – so good 🔥 #travel with @anna 👍🏽 #1",
  "我爱你❤️❤️宝贝，カフェ☕️で待ってる1️⃣",
]) {
  test(`'${text}' keeps its spaces`, () => assert.equal(joinWords(segmentTokens(text)), text));
}

for (const text of [
  "El 1.er vuelo → 12 €, el 2.º • un 50 % más",
  "♪ Música ♪ | 서울 → 부산",
  "今天 ｜ 明天",
  "100%예요, NT$500 (US$16)",
  "₹500, ₩5,000 ou €3 ? « Non ! » dit-il",
  "Er sagte: »Guten Tag« und ging",
  `He said "(laughs) no" and "*wow*", 他说 "你好" 吧`,
  "Er kam morgen.“ Tell ’em ’cause we—all",
  "...and thank you [Applause], the .env file of EU:n, ”hej”",
]) {
  test(`'${text}' is shown as it is written`, () => {
    const words = wordsFromText(text, 0, 1);
    const shown = words.map((word, i) => (isSpacedAt(words, i) ? `${word.text} ` : word.text));
    assert.equal(shown.join(""), text);
  });
}

const heard: [words: string, shown: string][] = [
  ["It costs £5 or (about) €3.50 not $4", "It costs £5 or (about) €3.50 not $4"],
  ["Il dit : « Oui » et part", "Il dit: «Oui» et part"],
  ["dijo ¿ Qué ? ¡ No !", "dijo ¿Qué? ¡No!"],
  ["Er sagte: »Guten Tag« und ging", "Er sagte: »Guten Tag« und ging"],
  ["d 'aujourd 'hui l’ équipe jusqu 'ici nell' arte", "d'aujourd'hui l’équipe jusqu'ici nell'arte"],
  ["un 'core', tell ’em at 5 o 'clock well— you", "un 'core', tell ’em at 5 o'clock well—you"],
  ["Vor- und Nachteile I- I mean the ** is", "Vor- und Nachteile I- I mean the ** is"],
  ["♪ Rock 'n' roll 'em ♪", "♪ Rock 'n' roll 'em ♪"],
  ["At 350° for 15 m² 네~ 좋아요", "At 350° for 15 m² 네~ 좋아요"],
];
for (const [words, shown] of heard) {
  test(`the spaces between the heard words '${words}'`, () =>
    assert.equal(joinWords(words.split(" ")), shown));
}

test("without a segmenter, characters stand two by two and none is cut in half", async () => {
  const { Segmenter } = Intl;
  Reflect.deleteProperty(Intl, "Segmenter");
  try {
    const rough: typeof import("./words.ts") = await import(`./words.ts?${"rough"}`);
    assert.deepEqual(rough.segmentTokens("ok 今天去海边 好𠮷𠮷"), [
      "ok",
      "今天",
      "去海",
      "边",
      "好𠮷",
      "𠮷",
    ]);
  } finally {
    Object.assign(Intl, { Segmenter });
  }
});

test("guessed times fill the span by the length of the words", () => {
  assert.deepEqual(wordsFromText("hello world", 10, 12), [
    { text: "hello", start: 10, end: 11, timing: "estimated" },
    { text: "world", start: 11, end: 12, timing: "estimated" },
  ]);
  const backwards = wordsFromText("one two", 3, 1);
  assert.ok(backwards.every(({ start, end }) => start === 3 && end === 3));
});

const counts: [words: number[], tokens: number[], spans: number[][] | null][] = [
  [
    [1, 1, 2],
    [2, 2],
    [
      [0, 2],
      [2, 3],
    ],
  ],
  [
    [0, 2, 0, 3],
    [2, 3],
    [
      [0, 3],
      [3, 4],
    ],
  ],
  [[4], [2, 2], [[0, 1]]],
  [[0, 0], [0], [[0, 2]]],
  [[1, 2], [2, 2], null],
  [[], [], null],
];
for (const [words, tokens, spans] of counts) {
  test(`words of ${words} letters over tokens of ${tokens}`, () =>
    assert.deepEqual(agreedWordSpans(words, tokens), spans));
}

test("what a recogniser heard in pieces is one word again", () => {
  const heard = ["看", "看", "e", "-mail", "吧"].map((text, i) => ({ text, start: i, end: i + 1 }));
  const groups = lexicalWordGroups(heard).map((group) => joinWords(group.map(({ text }) => text)));
  assert.deepEqual(groups, ["看看", "e-mail", "吧"]);
});

const bound: [text: string, groups: string[]][] = [
  ["Ask Dr. Lee, not St. John.", ["Ask", "Dr. Lee,", "not", "St. John."]],
  ["La Sra. Gil está en EE. UU. hoy.", ["La", "Sra. Gil", "está", "en", "EE. UU.", "hoy."]],
  ["After 5 p. m. in J. K. Smith's", ["After", "5", "p. m.", "in", "J. K. Smith's"]],
  ["월세는 50만 원이에요", ["월세는", "50만 원이에요"]],
  ["10 20 30 a 20 km/h, 24/7", ["10", "20", "30", "a", "20", "km/h,", "24/7"]],
  ["Er wohnt im 2. Stock", ["Er", "wohnt", "im", "2. Stock"]],
  ["Am 3. Oktober ca. 5 Leute", ["Am", "3. Oktober", "ca. 5", "Leute"]],
  ["Por R$ 2.000 ou 1 500 reais", ["Por", "R$ 2.000", "ou", "1", "500", "reais"]],
  ["Na Av. Brasil, a Profa. Rita", ["Na", "Av. Brasil,", "a", "Profa. Rita"]],
  ["Chào tất cả các bạn!", ["Chào", "tất cả", "các bạn!"]],
  ["سنلتقي إن شاء الله غداً", ["سنلتقي", "إن شاء الله", "غداً"]],
  ["No. 1 said no. 5 said I. So", ["No. 1", "said", "no.", "5", "said", "I. So"]],
  ["I was 12. We left.", ["I", "was", "12.", "We", "left."]],
];
for (const [text, groups] of bound) {
  test(`a caption keeps together what belongs so in '${text}'`, () => {
    const found = lexicalWordGroups(wordsFromText(text, 0, 1));
    assert.deepEqual(
      found.map((group) => joinWords(group.map((word) => word.text))),
      groups,
    );
  });
}

test("a bracket that was heard as a word of its own stands with what it holds", () => {
  const heard = ["彼は", "「", "本", "」", "と", "（", "紙", "）"].map((text, start) => ({
    text,
    start,
    end: start + 1,
  }));
  const groups = lexicalWordGroups(heard).map((group) => joinWords(group.map(({ text }) => text)));
  assert.deepEqual(groups, ["彼は", "「本」", "と", "（紙）"]);
});
