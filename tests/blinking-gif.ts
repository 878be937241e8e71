const frame = (pixel: string) => `21f90400040000002c000000000100010000 0202${pixel}0100`;
const loop = `21ff0b${Buffer.from("NETSCAPE2.0").toString("hex")}0301000000`;
const hex = `474946383961 01000100800000 ff00000000ff ${loop}${frame("44")}${frame("4c")}3b`;
const gif = Buffer.from(hex.replaceAll(" ", ""), "hex").toString("base64");

/** The address of a picture that is red, then blue, and so on. */
export const BLINKING_GIF = `data:image/gif;base64,${gif}`;
