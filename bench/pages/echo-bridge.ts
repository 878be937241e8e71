/*
 * Gives a page functions that pass their argument on through `invoke`.
 */
import { expose, invoke } from "../../src/platform/page-side/bridge-world.ts";

expose("studio", {
  echo: (value: unknown) => invoke("echo", value),
  say: (text: unknown) => invoke("say", text),
  tools: async () => ({ run() {} }),
});
