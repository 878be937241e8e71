import { removeUnfinished } from "../../platform/files/unfinished.ts";
import { LOOSE_DIR, type QualityNeeds, registerQualityIpc } from "./quality-ipc.ts";

/** Makes films better for pages: cleaner, larger, slower or with more frames. */
export function startQuality(needs: QualityNeeds) {
  void removeUnfinished(LOOSE_DIR, Date.now(), false);
  registerQualityIpc(needs);
}
