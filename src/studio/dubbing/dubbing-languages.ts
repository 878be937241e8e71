/*
 * Holds one table of the languages for generated speech and derives the exported list from it.
 * Each entry carries an id, a code, a Chinese and an English name, and the names that two outside
 * services go by. When the module loads, every entry is copied once and given its names in
 * Traditional Chinese, Japanese, Korean and Spanish from the label maps, with a fallback where a
 * map has none. The exported list keeps the order of the table.
 */
import { DUBBING_LANGUAGE_LABELS_ZH_TW } from "../dubbing-labels-zh-tw.ts";
import {
  DUBBING_LANGUAGE_LABELS_ES,
  DUBBING_LANGUAGE_LABELS_JA,
  DUBBING_LANGUAGE_LABELS_KO,
} from "./labels.ts";

type RawLanguage = {
  /**
   * Also the first key into the label maps, so changing an id can lose its translated names. It is
   * not always English: Chinese, Japanese and Korean have their own names here.
   */
  id: string;
  /**
   * The second key into the label maps. Not always two letters: Cantonese is "yue".
   */
  code: string;
  /**
   * Stands in for a missing Traditional Chinese name too.
   */
  zh: string;
  /**
   * Stands in for a missing Japanese, Korean or Spanish name too.
   */
  en: string;
  /** Its name in a speech service's list of languages to favour. */
  boost: string;
  /** Its name for machine translation. */
  mt: string;
};

/**
 * The names of one language may differ from field to field and cannot be derived from each other:
 * Filipino is "Tagalog" for translation, Persian is "Western Persian", and Cantonese has the boost
 * "Chinese,Yue", one string with its comma. The two kinds of Norwegian are separate entries, "nb"
 * and "nn".
 */
const RAW_DUBBING_LANGUAGES: readonly RawLanguage[] = [
  { id: "English", code: "en", zh: "英语", en: "English", boost: "English", mt: "English" },
  {
    id: "中文",
    code: "zh",
    zh: "中文（普通话）",
    en: "Chinese (Mandarin)",
    boost: "Chinese",
    mt: "Chinese",
  },
  { id: "日本語", code: "ja", zh: "日语", en: "Japanese", boost: "Japanese", mt: "Japanese" },
  { id: "한국어", code: "ko", zh: "韩语", en: "Korean", boost: "Korean", mt: "Korean" },
  {
    id: "Cantonese",
    code: "yue",
    zh: "粤语",
    en: "Cantonese",
    boost: "Chinese,Yue",
    mt: "Cantonese",
  },
  { id: "Spanish", code: "es", zh: "西班牙语", en: "Spanish", boost: "Spanish", mt: "Spanish" },
  { id: "French", code: "fr", zh: "法语", en: "French", boost: "French", mt: "French" },
  { id: "German", code: "de", zh: "德语", en: "German", boost: "German", mt: "German" },
  {
    id: "Portuguese",
    code: "pt",
    zh: "葡萄牙语",
    en: "Portuguese",
    boost: "Portuguese",
    mt: "Portuguese",
  },
  { id: "Russian", code: "ru", zh: "俄语", en: "Russian", boost: "Russian", mt: "Russian" },
  { id: "Italian", code: "it", zh: "意大利语", en: "Italian", boost: "Italian", mt: "Italian" },
  { id: "Arabic", code: "ar", zh: "阿拉伯语", en: "Arabic", boost: "Arabic", mt: "Arabic" },
  {
    id: "Indonesian",
    code: "id",
    zh: "印尼语",
    en: "Indonesian",
    boost: "Indonesian",
    mt: "Indonesian",
  },
  {
    id: "Vietnamese",
    code: "vi",
    zh: "越南语",
    en: "Vietnamese",
    boost: "Vietnamese",
    mt: "Vietnamese",
  },
  { id: "Thai", code: "th", zh: "泰语", en: "Thai", boost: "Thai", mt: "Thai" },
  { id: "Malay", code: "ms", zh: "马来语", en: "Malay", boost: "Malay", mt: "Malay" },
  { id: "Hindi", code: "hi", zh: "印地语", en: "Hindi", boost: "Hindi", mt: "Hindi" },
  { id: "Filipino", code: "tl", zh: "菲律宾语", en: "Filipino", boost: "Filipino", mt: "Tagalog" },
  { id: "Turkish", code: "tr", zh: "土耳其语", en: "Turkish", boost: "Turkish", mt: "Turkish" },
  { id: "Dutch", code: "nl", zh: "荷兰语", en: "Dutch", boost: "Dutch", mt: "Dutch" },
  {
    id: "Ukrainian",
    code: "uk",
    zh: "乌克兰语",
    en: "Ukrainian",
    boost: "Ukrainian",
    mt: "Ukrainian",
  },
  { id: "Polish", code: "pl", zh: "波兰语", en: "Polish", boost: "Polish", mt: "Polish" },
  {
    id: "Romanian",
    code: "ro",
    zh: "罗马尼亚语",
    en: "Romanian",
    boost: "Romanian",
    mt: "Romanian",
  },
  { id: "Greek", code: "el", zh: "希腊语", en: "Greek", boost: "Greek", mt: "Greek" },
  { id: "Czech", code: "cs", zh: "捷克语", en: "Czech", boost: "Czech", mt: "Czech" },
  { id: "Finnish", code: "fi", zh: "芬兰语", en: "Finnish", boost: "Finnish", mt: "Finnish" },
  {
    id: "Bulgarian",
    code: "bg",
    zh: "保加利亚语",
    en: "Bulgarian",
    boost: "Bulgarian",
    mt: "Bulgarian",
  },
  { id: "Danish", code: "da", zh: "丹麦语", en: "Danish", boost: "Danish", mt: "Danish" },
  { id: "Hebrew", code: "he", zh: "希伯来语", en: "Hebrew", boost: "Hebrew", mt: "Hebrew" },
  {
    id: "Persian",
    code: "fa",
    zh: "波斯语",
    en: "Persian",
    boost: "Persian",
    mt: "Western Persian",
  },
  { id: "Slovak", code: "sk", zh: "斯洛伐克语", en: "Slovak", boost: "Slovak", mt: "Slovak" },
  { id: "Swedish", code: "sv", zh: "瑞典语", en: "Swedish", boost: "Swedish", mt: "Swedish" },
  {
    id: "Croatian",
    code: "hr",
    zh: "克罗地亚语",
    en: "Croatian",
    boost: "Croatian",
    mt: "Croatian",
  },
  {
    id: "Hungarian",
    code: "hu",
    zh: "匈牙利语",
    en: "Hungarian",
    boost: "Hungarian",
    mt: "Hungarian",
  },
  {
    id: "Norwegian",
    code: "nb",
    zh: "挪威语（书面语）",
    en: "Norwegian (Bokmål)",
    boost: "Norwegian",
    mt: "Norwegian Bokmål",
  },
  {
    id: "Slovenian",
    code: "sl",
    zh: "斯洛文尼亚语",
    en: "Slovenian",
    boost: "Slovenian",
    mt: "Slovenian",
  },
  { id: "Catalan", code: "ca", zh: "加泰罗尼亚语", en: "Catalan", boost: "Catalan", mt: "Catalan" },
  {
    id: "Nynorsk",
    code: "nn",
    zh: "挪威语（新挪威语）",
    en: "Norwegian (Nynorsk)",
    boost: "Nynorsk",
    mt: "Norwegian Nynorsk",
  },
  { id: "Tamil", code: "ta", zh: "泰米尔语", en: "Tamil", boost: "Tamil", mt: "Tamil" },
  {
    id: "Afrikaans",
    code: "af",
    zh: "南非语",
    en: "Afrikaans",
    boost: "Afrikaans",
    mt: "Afrikaans",
  },
];

function withLabels(language: RawLanguage) {
  const { id, code, zh, en } = language;
  // Tries the id, then the code, then the fallback. For Cantonese the Spanish map is asked for
  // "Cantonese", then for "yue", and failing both the label is the English "Cantonese". An empty
  // string in a map would count as found, since `??` passes over only null and undefined.
  const label = (labels: ReadonlyMap<string, string>, otherwise: string) =>
    labels.get(id) ?? labels.get(code) ?? otherwise;
  // A new object, so the raw entry stays as it is. Another studio language needs its own line
  // here, with a map and a fallback that its readers understand.
  return {
    ...language,
    "zh-TW": label(DUBBING_LANGUAGE_LABELS_ZH_TW, zh),
    ja: label(DUBBING_LANGUAGE_LABELS_JA, en),
    ko: label(DUBBING_LANGUAGE_LABELS_KO, en),
    es: label(DUBBING_LANGUAGE_LABELS_ES, en),
  };
}

/** The languages in which speech can be generated, with their names in each of the studio's. */
export const DUBBING_LANGUAGES = RAW_DUBBING_LANGUAGES.map(withLabels);
