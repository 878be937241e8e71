import { expose, invoke } from "../../src/platform/page-side/bridge-world.ts";

expose("studio", {
  echo: (value: unknown) => invoke("echo", value),
  tools: async () => ({ run() {} }),
});
