/*
 * Asks once while loading; every later call gets that same answer.
 */
import { askNow, expose } from "../../src/platform/page-side/bridge-world.ts";

const answer = askNow("answer");
expose("told", { answer: () => answer });
