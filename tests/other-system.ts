import { delimiter } from "node:path";

/** Until then this computer passes for one with another system, whose programs lie in a folder. */
export function otherSystem(system: string, programs?: string): Disposable {
  const { platform, env } = process;
  const { PATH } = env;
  Object.defineProperty(process, "platform", { value: system });
  if (programs) env.PATH = [programs, PATH].join(delimiter);
  return {
    [Symbol.dispose]() {
      Object.defineProperty(process, "platform", { value: platform });
      env.PATH = PATH;
    },
  };
}
