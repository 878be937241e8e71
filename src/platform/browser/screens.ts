import { defaultSession } from "./session.ts";

export type Box = { x: number; y: number; width: number; height: number };

/** The part of each screen that windows can fill, in the system's order. */
export async function workAreas(): Promise<Box[]> {
  const { root } = (await defaultSession.start()).browser;
  const { screenInfos } = await root.call("Emulation.getScreenInfos");
  return screenInfos.map((screen) => ({
    x: screen.availLeft,
    y: screen.availTop,
    width: screen.availWidth,
    height: screen.availHeight,
  }));
}
