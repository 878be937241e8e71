import "../../../tests/own-home.ts";
import assert from "node:assert/strict";
import { randomUUID } from "node:crypto";
import test from "node:test";
import { until } from "../../../tests/processes.ts";
import { toolServer } from "../../../tests/tool-server.ts";
import type { HostEvent } from "../../core/answers/agents.ts";
import { appLanguage } from "../../core/settings.ts";
import { createHostedUpstream } from "../tool-server/hosted-upstream.ts";
import { directGenerations } from "./direct-generations.ts";

test("a page's own generation asks that page, and can be stopped while it asks", async () => {
  const made = { content: [{ type: "text", text: "made" }] };
  await using studio = await toolServer({ hosted: () => made });
  // Kept outside the runs, so that "allow-always" in one of them still holds in the next.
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
      // The reaction waits until the handler has returned, so it comes from outside the call that
      // announced the card, as a click would.
      setImmediate(() => onCard(requestId, event.request.approvalId));
    };
    return generations.run(request, hear, signal);
  };

  // Stopping resolves the run with a declined result; it doesn't reject.
  const stopped = await run((requestId) => generations.stop(requestId));
  assert.deepEqual([stopped.isError, stopped.declined], [true, true]);
  const page = new AbortController();
  assert.equal((await run(() => page.abort(), page)).declined, true); // it has gone
  const allowed = await run((requestId, approvalId) => {
    // This must have no effect: if the id of the request were not checked, the rejection would
    // settle the card first and the text "made" would not come back.
    generations.answer(randomUUID(), approvalId, "reject"); // another request's
    generations.answer(requestId, approvalId, "allow-always");
  });
  assert.deepEqual(allowed, { text: "made", isError: false });
  // The answer before has set `spendCredits` to "allow", so this run must finish without a card.
  assert.equal((await run(() => assert.fail("it was asked again"))).text, "made");
});

test("music whose page was loaded again meanwhile is there when it is asked for again", async () => {
  const made = Promise.withResolvers<void>();
  // Counts how often the hosted service is really called, and numbers each result, so a second
  // generation would show as piece 2.
  let pieces = 0;
  await using studio = await toolServer({
    async hosted() {
      const text = JSON.stringify({ ok: true, piece: ++pieces });
      await made.promise;
      return { content: [{ type: "text", text }] };
    },
  });
  const generations = directGenerations({
    call: studio.server.call.bind(studio.server),
    mcpName: "tavren_desktop",
    confirmations: {
      get: async () => ({ spendCredits: "allow" }),
      set: async (next) => next as never,
    },
  });
  const music = { projectId: "p1", name: "generate_audio", args: { prompt: "calm" } } as const;
  const run = (left: AbortSignal) =>
    generations.run({ requestId: randomUUID(), ...music }, () => {}, left);
  const page = new AbortController();
  const lost = run(page.signal);
  // The page may leave only once the service has the call. Aborted earlier, the run might end
  // before there is any music to find again.
  await until(() => pieces === 1);
  page.abort();
  made.resolve();
  // The first run has to be over before the second begins, so that the second meets a finished
  // piece and not one in the making.
  await lost;
  // The request id is new but the project, name and arguments are the same. Piece 1 shows that the
  // earlier result was handed over and nothing was made anew.
  assert.equal((await run(new AbortController().signal)).text, '{"ok":true,"piece":1}');
});

test("a creator without a network reads what to do, but never to pay twice", async (t) => {
  // The language is shared by the whole process, so it is put back even if an assertion fails.
  t.after(() => appLanguage().choose("en"));
  appLanguage().choose("es");
  // With ENOTFOUND the host's name was not resolved, so no request can have arrived and trying
  // again is good advice. A socket error can come after the request was sent, so the text must say
  // that the piece may have been made and charged.
  const faults: [code: string, told: RegExp][] = [
    [
      "ENOTFOUND",
      /^No hay conexión a internet.* vuelve a intentarlo.*\(upstream unreachable: fetch failed\)$/,
    ],
    [
      "UND_ERR_SOCKET",
      /^Es posible que se haya creado y cobrado.*\(upstream unreachable: fetch failed\./,
    ],
  ];
  for (const [code, told] of faults) {
    // Node's `fetch` reports network trouble as a TypeError with the code in `cause`, and this has
    // the same shape.
    const fetch = () => Promise.reject(new TypeError("fetch failed", { cause: { code } }));
    const site = createHostedUpstream({ endpoint: "", fetch });
    const generations = directGenerations({
      call: (ctx, name) => site.forward({ id: 1, method: "tools/call", params: { name } }, ctx),
      mcpName: "tavren_desktop",
      confirmations: {
        // Spending is allowed from the start, so no card comes up and the run gets straight to the
        // failing request.
        get: async () => ({ spendCredits: "allow" }),
        set: async () => ({}) as never,
      },
    });
    const request = { requestId: "r", projectId: "p1", name: "generate_audio", args: {} } as const;
    const { text } = await generations.run(request, () => {}, new AbortController().signal);
    assert.match(text, told);
  }
});
