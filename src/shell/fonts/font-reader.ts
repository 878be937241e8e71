/**
 * Gives checked, big-endian reads over the bytes of a font file. Each read passes one check first,
 * so a wrong offset in a font ends as a FontFileError with a code and not as a RangeError. Slices
 * share memory with the file.
 */
export type FontFault = "damaged_font" | "not_a_font" | "compressed_font";

export class FontFileError extends Error {
  readonly code: FontFault;
  constructor(code: FontFault) {
    super(code);
    this.code = code;
  }
}

/** Numbers of a font file. Whoever reads outside of it learns that the font is damaged. */
export class FontReader {
  readonly bytes: Uint8Array;
  #view: DataView;

  constructor(bytes: Uint8Array) {
    this.bytes = bytes;
    // A Buffer can lie within a larger block of memory; without its offset, positions would count
    // from the start of that block.
    this.#view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  }

  u16(at: number): number {
    this.#check(at, 2);
    return this.#view.getUint16(at);
  }

  i16(at: number): number {
    this.#check(at, 2);
    return this.#view.getInt16(at);
  }

  u32(at: number): number {
    this.#check(at, 4);
    return this.#view.getUint32(at);
  }

  /** A number with 16 bits behind the point. */
  fixed(at: number): number {
    this.#check(at, 4);
    // The bytes 02 BC 00 00 give 700.
    return this.#view.getInt32(at) / 65536;
  }

  tag(at: number): string {
    return Buffer.from(this.slice(at, 4)).toString("latin1");
  }

  slice(at: number, length: number): Uint8Array {
    this.#check(at, length);
    return this.bytes.subarray(at, at + length);
  }

  #check(at: number, length: number) {
    // An empty slice exactly at the end is allowed.
    if (at < 0 || at + length > this.bytes.length) throw new FontFileError("damaged_font");
  }
}
