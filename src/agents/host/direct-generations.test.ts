import assert from "node:assert/strict";
import { randomUUID } from "node:crypto";
import test from "node:test";
import { toolServer } from "../../../tests/tool-server.ts";
import type { HostEvent } from "../../core/answers/agents.ts";
import { directGenerations } from "./direct-generations.ts";

test("a page's own generation asks that page, and can be stopped while it asks", async () => {
  const made = { content: [{ type: "text", text: "made" }] };
  await using studio = await toolServer({ hosted: () => made });
  let spendCredits: "ask" | "allow" = "ask";
  const generations = directGenerations({
    call: studio.server.call.bind(studio.server),
    mcpName: "tavren_desktop",
    confirmations: {
      get: async () => ({ spendCredits }),
      async set(next) {
        spendCredits = next.spendCredits ?? spendCredits;
        return { spendCredits };
      },
    },
  });
  /** Runs one, and does something as soon as its card is there. */
  const run = (
    onCard: (requestId: string, approvalId: string) => void,
    { signal } = new AbortController(),
  ) => {
    const requestId = randomUUID();
    const request = { requestId, projectId: "p1", name: "generate_image", args: {} } as const;
    const hear = (event: HostEvent) => {
      if (event.type !== "approval_requested") return;
      setImmediate(() => onCard(requestId, event.request.approvalId));
    };
    return generations.run(request, hear, signal);
  };

  const stopped = await run((requestId) => generations.stop(requestId));
  assert.deepEqual([stopped.isError, stopped.declined], [true, true]);
  const page = new AbortController();
  assert.equal((await run(() => page.abort(), page)).declined, true); // it has gone
  const allowed = await run((requestId, approvalId) => {
    generations.answer(randomUUID(), approvalId, "reject"); // another request's
    generations.answer(requestId, approvalId, "allow-always");
  });
  assert.deepEqual(allowed, { text: "made", isError: false });
  assert.equal((await run(() => assert.fail("it was asked again"))).text, "made");
});
