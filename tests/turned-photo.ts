import { readFile, writeFile } from "node:fs/promises";

const ORIENTATION = "4d4d002a00000008000101120003000000010006000000000000";

/** Notes in a JPEG that it is to be turned by a quarter, to the right, as phones do. */
export async function noteTurned(photo: string) {
  const jpeg = await readFile(photo);
  const exif = Buffer.concat([Buffer.from("Exif\0\0"), Buffer.from(ORIENTATION, "hex")]);
  const mark = Buffer.from([0xff, 0xe1, 0, exif.length + 2]);
  await writeFile(photo, Buffer.concat([jpeg.subarray(0, 2), mark, exif, jpeg.subarray(2)]));
}
