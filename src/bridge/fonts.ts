import { IPC } from "../core/ipc-table.ts";
import { invoke } from "./invoke.ts";

export const fonts = {
  /** The fonts installed on this computer. */
  computer: () => invoke(IPC.fontsComputerList),
  readComputer: (token: string) => invoke(IPC.fontsComputerRead, { token }),
};
