/*
 * Reads what fonts say of themselves and builds single faces as files. The first four bytes decide
 * the format, and each readable format becomes a lookup from a table's tag to its bytes, so
 * faceInfo need not know the container. The other way round, collectionFace and loadableFont pass
 * through faceAt, which picks a face's tables and has assembleFace lay them out anew. WOFF2 is
 * recognized but refused.
 */
import { inflateSync } from "node:zlib";
import { scriptsCovered } from "./character-map.ts";
import { readNames } from "./font-names.ts";
import { FontFileError, FontReader } from "./font-reader.ts";

const MAX_TABLES = 512;
export const MAX_FACES = 256;
const HEADER_BYTES = 12;
const RECORD_BYTES = 16;
const WOFF_HEADER_BYTES = 44;
const WOFF_RECORD_BYTES = 20;

const FAMILY = 1;
const SUBFAMILY = 2;
const FULL_NAME = 4;
const POSTSCRIPT_NAME = 6;
/** These two say it better where there are more than four styles. */
const TYPOGRAPHIC_FAMILY = 16;
const TYPOGRAPHIC_SUBFAMILY = 17;

/**
 * The keys are the first four bytes read as Latin-1. The last one is the number 0x00010000, with
 * which most TrueType files begin.
 */
const FORMATS: Record<string, "collection" | "woff" | "woff2" | "opentype" | "truetype"> = {
  ttcf: "collection",
  wOFF: "woff",
  wOF2: "woff2",
  OTTO: "opentype",
  true: "truetype",
  "\0\x01\0\0": "truetype",
};

export type FaceInfo = {
  family: string;
  /** Its Chinese name, where that is another. */
  localizedFamily: string | null;
  subfamily: string;
  fullName: string;
  postscriptName: string;
  weight: number;
  /** What a variable font can be set to. */
  weights: [min: number, max: number] | null;
  italic: boolean;
  scripts: string[];
};

/** A table's bytes, read when they are first asked for. */
type Tables = (tag: string) => Uint8Array | undefined;
export type TableRecord = { tag: string; checksum: number; offset: number; length: number };

export function fontFileFormat(bytes: Uint8Array) {
  // Without this, a file of under four bytes would count as damaged and not as no font.
  if (bytes.length < HEADER_BYTES) return null;
  return FORMATS[new FontReader(bytes).tag(0)] ?? null;
}

export function readFontFile(bytes: Uint8Array) {
  const format = fontFileFormat(bytes);
  if (!format) throw new FontFileError("not_a_font");
  if (format === "woff2") throw new FontFileError("compressed_font");
  if (format === "woff") return { format, faces: [faceInfo(woffTables(bytes))] };
  const offsets = format === "collection" ? faceOffsets(new FontReader(bytes)) : [0];
  // One face that cannot be read makes the whole file fail.
  return { format, faces: offsets.map((offset) => faceInfo(tablesAt(bytes, offset))) };
}

/** One face of a collection as a font file of its own. */
export function collectionFace(bytes: Uint8Array, index: number): Uint8Array {
  if (fontFileFormat(bytes) !== "collection") throw new FontFileError("not_a_font");
  const reader = new FontReader(bytes);
  // An index that the collection does not have gives undefined here and an error below.
  const offset = faceOffsets(reader)[index];
  if (offset === undefined) throw new FontFileError("damaged_font");
  return faceAt(reader, offset);
}

/** A font file that pages can load: browsers refuse those with empty tables, as NanumGothic has them. */
export function loadableFont(bytes: Uint8Array): Uint8Array {
  const reader = new FontReader(bytes);
  // A font without empty tables is given back as it is, not copied.
  return recordsAt(reader, 0).every(({ length }) => length > 0) ? bytes : faceAt(reader, 0);
}

function faceAt(reader: FontReader, offset: number): Uint8Array {
  const tables = recordsAt(reader, offset)
    .filter(({ length }) => length > 0)
    .map((record) => ({ ...record, data: reader.slice(record.offset, record.length) }));
  return assembleFace(reader.slice(offset, HEADER_BYTES), tables);
}

/** Puts tables together behind a face's header. */
export function assembleFace(
  header: Uint8Array,
  tables: (TableRecord & { data: Uint8Array })[],
): Uint8Array {
  const headerBytes = HEADER_BYTES + tables.length * RECORD_BYTES;
  // Each table starts at a multiple of four: 5 bytes take up 8, and the gap stays zero.
  const padded = (length: number) => Math.ceil(length / 4) * 4;
  const size = tables.reduce((sum, { data }) => sum + padded(data.length), headerBytes);
  const face = Buffer.alloc(size);
  face.set(header);
  // The header still has the count of its source, which may be higher when tables were left out.
  face.writeUInt16BE(tables.length, 4);
  let offset = headerBytes;
  for (const [number, { tag, checksum, data }] of tables.entries()) {
    const at = HEADER_BYTES + number * RECORD_BYTES;
    face.write(tag, at, "latin1");
    // The checksum is taken from the record and not computed, while place and length are those of
    // the new file.
    face.writeUInt32BE(checksum, at + 4);
    face.writeUInt32BE(offset, at + 8);
    face.writeUInt32BE(data.length, at + 12);
    face.set(data, offset);
    offset += padded(data.length);
  }
  return face;
}

function faceOffsets(reader: FontReader): number[] {
  const count = reader.u32(8);
  // The count has 32 bits, so a damaged one could ask for billions of entries; it is checked
  // before the array is made.
  if (count === 0 || count > MAX_FACES) throw new FontFileError("damaged_font");
  return Array.from({ length: count }, (_, number) => reader.u32(HEADER_BYTES + number * 4));
}

function checkCount(count: number): number {
  // Zero is refused too, because a face without tables has nothing to read.
  if (count === 0 || count > MAX_TABLES) throw new FontFileError("damaged_font");
  return count;
}

export function recordsAt(reader: FontReader, offset: number): TableRecord[] {
  const length = checkCount(reader.u16(offset + 4));
  return Array.from({ length }, (_, number) => {
    const at = offset + HEADER_BYTES + number * RECORD_BYTES;
    const tag = reader.tag(at);
    return {
      tag,
      checksum: reader.u32(at + 4),
      offset: reader.u32(at + 8),
      length: reader.u32(at + 12),
    };
  });
}

function tablesAt(bytes: Uint8Array, faceOffset: number): Tables {
  const reader = new FontReader(bytes);
  // If a tag occurs twice, the later record wins.
  const records = new Map(recordsAt(reader, faceOffset).map((record) => [record.tag, record]));
  return (tag) => {
    const record = records.get(tag);
    // A table that is missing gives undefined, but one that lies outside of the file throws. A bad
    // record for a table that is not asked for goes unnoticed.
    return record && reader.slice(record.offset, record.length);
  };
}

function woffTables(bytes: Uint8Array): Tables {
  const reader = new FontReader(bytes);
  const count = checkCount(reader.u16(12));
  const places = new Map<string, number>();
  for (let number = 0; number < count; number++) {
    const at = WOFF_HEADER_BYTES + number * WOFF_RECORD_BYTES;
    // Only the place of the record is kept; its numbers are read, and the table unpacked, when it
    // is asked for.
    places.set(reader.tag(at), at);
  }
  return (tag) => {
    const at = places.get(tag);
    if (at === undefined) return;
    const packedBytes = reader.u32(at + 8);
    const sizeBytes = reader.u32(at + 12);
    const data = reader.slice(reader.u32(at + 4), packedBytes);
    // A table is packed only where that saves space: 300 bytes for 1000 are inflated, 1000 for
    // 1000 are taken as they stand.
    return packedBytes < sizeBytes ? inflated(data, sizeBytes) : data;
  };
}

function inflated(data: Uint8Array, sizeBytes: number): Uint8Array {
  try {
    // The stated size is a ceiling: data that unpacks to more throws, and the font counts as
    // damaged.
    return inflateSync(data, { maxOutputLength: sizeBytes });
  } catch {
    throw new FontFileError("damaged_font");
  }
}

function faceInfo(tables: Tables): FaceInfo {
  const read = (tag: string) => {
    const bytes = tables(tag);
    return bytes && new FontReader(bytes);
  };
  const nameTable = read("name");
  if (!nameTable) throw new FontFileError("damaged_font");
  const { name, chineseName } = readNames(nameTable);
  // With "Sans Light" as name 1 and "Sans" as name 16, the family is "Sans", so its styles stay
  // together.
  const family = name(TYPOGRAPHIC_FAMILY) || name(FAMILY);
  if (!family) throw new FontFileError("damaged_font");
  const subfamily = name(TYPOGRAPHIC_SUBFAMILY) || name(SUBFAMILY) || "Regular";
  const localized = chineseName(TYPOGRAPHIC_FAMILY) || chineseName(FAMILY);

  const os2 = read("OS/2");
  const head = read("head");
  const usualWeight = /bold/i.test(subfamily) ? 700 : 400;
  // The first table that is there decides: bit 0 at byte 62 of OS/2, or else bit 1 at byte 44 of
  // head. Only without both does the style's name count.
  const isItalic = os2
    ? (os2.u16(62) & 1) !== 0
    : head
      ? (head.u16(44) & 2) !== 0
      : /italic|oblique/i.test(subfamily);
  const variations = read("fvar");
  const characters = read("cmap");
  // A weight from OS/2 is held between 1 and 1000, so a 0 becomes 1. A Chinese name equal to the
  // family gives null.
  return {
    family,
    localizedFamily: localized && localized !== family ? localized : null,
    subfamily,
    fullName: name(FULL_NAME) || `${family} ${subfamily}`,
    postscriptName: name(POSTSCRIPT_NAME),
    weight: os2 ? Math.min(1000, Math.max(1, os2.u16(4))) : usualWeight,
    weights: variations ? weightRange(variations) : null,
    italic: isItalic,
    scripts: characters ? scriptsCovered(characters) : [],
  };
}

function weightRange(fvar: FontReader): [number, number] | null {
  const [first, count, size] = [fvar.u16(4), fvar.u16(8), fvar.u16(10)];
  for (let number = 0; number < count; number++) {
    // The table states where its axes start and how long each record is, so both are read and not
    // assumed.
    const at = first + number * size;
    if (fvar.tag(at) !== "wght") continue;
    // The default value at byte 8 is passed over: an axis with 100, 400 and 900 gives [100, 900].
    return [Math.round(fvar.fixed(at + 4)), Math.round(fvar.fixed(at + 12))];
  }
  return null;
}
