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

/** The same in a world of its own: it sees the frame's document, and nothing that its scripts changed. */
export async function runApart(connection: DebuggerConnection, frameId: string, script: string) {
  const world = { frameId, worldName: "apart" };
  const { executionContextId } = await connection.call("Page.createIsolatedWorld", world);
  return runScript(connection, script, executionContextId);
}
