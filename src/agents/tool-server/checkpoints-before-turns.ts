import { randomUUID } from "node:crypto";
import { faultMessage } from "../../core/log.ts";
import { v3ToolCanMutate } from "../../studio/tool-table.ts";
import { asRecord, asText } from "../runtimes/loosely.ts";
import { bareToolName } from "../runtimes/tool-permission.ts";
import type { EditorBridge } from "./editor-upstream.ts";
import type { RpcRequest } from "./json-rpc.ts";

const PAGE_WAIT_MS = 10_000;
const RELEASE_MS = 60_000;

type Needs = {
  /** When the turn that a session is in began, or the last one ended; null before the first. */
  turnOf(sessionId: string): number | null;
  keep(projectId: string, turnAt: number): Promise<unknown>;
  log(message: string): void;
};

/** Keeps the project as it is before the first call of a turn that can change it. */
export function checkpointsBeforeTurns(
  editors: EditorBridge,
  { turnOf, keep, log }: Needs,
): EditorBridge {
  /** The last copy for each session and project. */
  const kept = new Map<string, { turnAt: number; done: Promise<void> }>();

  async function keepCopy(projectId: string, sessionId: string, turnAt: number) {
    try {
      // The editor first stores what it has; what it answers says nothing more.
      const id = `checkpoint-${randomUUID()}`;
      const request = { jsonrpc: "2.0", id, method: "tavren/release" };
      const patience = { waitMs: PAGE_WAIT_MS, timeoutMs: RELEASE_MS, sessionId };
      await editors.ask(projectId, request, patience);
      await keep(projectId, turnAt);
    } catch (error) {
      log(`the edit of ${projectId} before this turn was not kept: ${faultMessage(error)}`);
    }
  }

  return {
    async ask(projectId, request, patience) {
      const { sessionId } = patience;
      const turnAt = sessionId && canChange(request) ? turnOf(sessionId) : null;
      if (sessionId && turnAt !== null) {
        const key = `${sessionId}\n${projectId}`;
        let copy = kept.get(key);
        if (copy?.turnAt !== turnAt) {
          copy = { turnAt, done: keepCopy(projectId, sessionId, turnAt) };
          kept.set(key, copy);
        }
        await copy.done;
      }
      return editors.ask(projectId, request, patience);
    },
  };
}

function canChange({ method, params }: RpcRequest): boolean {
  return method === "tools/call" && v3ToolCanMutate(bareToolName(asText(asRecord(params).name)));
}
