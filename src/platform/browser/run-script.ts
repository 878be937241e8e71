import type { DebuggerConnection } from "./debugger-pipe.ts";

/** Runs a script in a page's world, as if the user had done it, and gives its plain result. */
export async function runScript(
  connection: DebuggerConnection,
  script: string,
  /** Another world than the page's own. */
  contextId?: number,
): Promise<unknown> {
  const { result, exceptionDetails } = await connection.call("Runtime.evaluate", {
    expression: script,
    ...(contextId !== undefined && { contextId }),
    awaitPromise: true,
    returnByValue: true,
    userGesture: true,
  });
  const thrown = exceptionDetails?.exception;
  if (!thrown) return result.value;
  if (!thrown.objectId) throw new Error(String(thrown.value));
  const { result: message } = await connection.call("Runtime.callFunctionOn", {
    objectId: thrown.objectId,
    functionDeclaration: "function () { return String(this.message ?? this); }",
  });
  throw new Error(message.value);
}
