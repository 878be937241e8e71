import { createCursorRig } from "./cursor-rig.ts";
import type { PointerTrace } from "./pointer-trace.ts";

/** What the pages of agents find. Several recordings in one page share the rig. */
const page = globalThis as {
  TAVREN_POINTERS?: { [assetId: string]: PointerTrace };
  TavrenCursorRig?: { create: typeof createCursorRig };
};
page.TAVREN_POINTERS ??= {};
page.TavrenCursorRig ??= { create: createCursorRig };
