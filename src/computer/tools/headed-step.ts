import { faultMessage } from "../../core/log.ts";
import type { Point } from "../geometry-guard.ts";
import type { ComputerTarget } from "../trust/target.ts";
import type { ComputerToolNeeds } from "./needs.ts";

type Step = {
  chatId: string;
  target: ComputerTarget;
  signal: AbortSignal;
  /** With the real pointer and keyboard, which the creator can take back. */
  headed: boolean;
  syntheticTarget?: Point | undefined;
  sendsEscapeKey?: boolean;
};

/** Runs a step in another application. That the creator took over is told before any other failure. */
export async function stepIn<Result>(
  { takeover, permissions }: Pick<ComputerToolNeeds, "takeover" | "permissions">,
  { chatId, target, signal, headed, ...lease }: Step,
  run: (signal: AbortSignal) => Promise<Result>,
): Promise<Result> {
  const { appName } = target;
  const held = headed ? await takeover.beginHeadedLease(chatId, appName, signal, lease) : null;
  try {
    const result = await run(held?.signal ?? signal);
    held?.checkTripped();
    return result;
  } catch (error) {
    held?.checkTripped();
    throw permissions.translateNativeError(faultMessage(error), appName) ?? error;
  } finally {
    held?.release();
  }
}
