/*
 * Runs whole tool calls through a studio made by the toolServer helper and checks what the agent
 * reads, which cards the creator saw and what was forwarded. Scripted verdicts stand in for the
 * creator, and scripted checks for the generation services. Both are used up in order, so the
 * number and order of calls within a test matter.
 */
import assert from "node:assert/strict";
import test from "node:test";
import { localTool, toolServer } from "../../../tests/tool-server.ts";
import type {
  Confirm,
  ConfirmCall,
  GenerationCheck,
  GenerationHooks,
  LocalTool,
  Verdict,
} from "./tool-contract.ts";

const DECLINED = /^The creator did not allow "\w+", so nothing was changed/;

/** A creator who gives these answers to the cards, and remembers them. */
function creator(...verdicts: Verdict[]) {
  const cards: ConfirmCall[] = [];
  const confirm: Confirm = async (call) => {
    cards.push(call);
    // Once the given answers are used up, a further card is refused, so a card that a test didn't
    // expect can't let its call through.
    return verdicts.shift() ?? false;
  };
  return { cards, confirm };
}

/**
 * Where the verdict is true, the creator would have agreed: those rows show that the refusal comes
 * from a gate that no consent can open. Only the creator who is away leads to an answer that isn't
 * an error, because the agent is to call again.
 */
const refusals: [
  what: string,
  ctx: { mode?: "plan" },
  tool: string,
  args: object,
  verdict: Verdict,
  text: RegExp,
  isError: boolean,
][] = [
  [
    "plan mode",
    { mode: "plan" },
    "generate_image",
    {},
    true,
    /^Tool "generate_image" is not allowed in plan mode \(read-only\)/,
    true,
  ],
  ["a creator who says no", {}, "generate_image", {}, false, DECLINED, true],
  [
    "a creator who is away",
    {},
    "generate_image",
    {},
    "unanswered",
    /"awaiting_creator".*Call generate_image again/,
    false,
  ],
  [
    "the agent's own eyes",
    {},
    "inspect_media",
    { mode: "question" },
    true,
    /"not_here".*read_footage/,
    true,
  ],
  [
    "the agent's own hands",
    {},
    "apply_component",
    { generate: true },
    true,
    /"not_here".*compose_component/,
    true,
  ],
];
test("a refused call never runs, and its agent reads why", async () => {
  for (const [what, ctx, name, args, verdict, text, isError] of refusals) {
    await using studio = await toolServer();
    const { call } = studio.open(ctx, creator(verdict).confirm);
    const answer = await call(name, args);
    assert.match(answer.text, text, what);
    assert.equal(answer.isError ?? false, isError, what);
    // Only a forwarded tools/call would run the tool, so requests of other methods don't count
    // here.
    const reached = studio.forwarded.filter(({ method }) => method === "tools/call");
    assert.equal(reached.length, 0, what);
  }
});

test("a card names the price, and what the creator allows is made", async () => {
  await using studio = await toolServer({
    hosted({ method, params }) {
      if (method === "tavren/canvas") return { canvas: "16:9" };
      if (method === "tavren/quote") return { quote: { credits: 5, ...(params as object) } };
      return { content: [{ type: "text", text: "made" }] };
    },
  });
  // The second yes is a spare: a needless card for get_state would be allowed and not fail the
  // call, so the count of cards at the end has to catch it.
  const { cards, confirm } = creator(true, true);
  const { call } = studio.open({}, confirm);
  assert.equal((await call("generate_image", { prompt: "sea" })).text, "made");
  // The price is fetched only when the card asks for it. The fake site sends the quote's params
  // back beside the credits, which shows that the name, the arguments and the canvas "16:9" were
  // all sent along.
  const quote = await cards[0]?.quote?.();
  const args = { prompt: "sea" };
  assert.deepEqual(quote, { credits: 5, name: "generate_image", arguments: args, canvas: "16:9" });
  assert.equal((await call("get_state")).text, "made");
  assert.equal(cards.length, 1);
});

test("a session that nobody watches gets nothing that needs a card", async () => {
  await using studio = await toolServer();
  const { call } = studio.open({ helper: true });
  // The agent reads the same text as after a creator's no, so it needs no special case for such
  // sessions.
  assert.match((await call("generate_image")).text, DECLINED);
});

test("a tool of this computer has its own say", async () => {
  const calls: unknown[] = [];
  // Declaring waitSec among the properties lets the pipeline add the model gate's 9 to the
  // arguments. Each call that gets through leaves its arguments and the chosen option in calls.
  const own = (more: Partial<LocalTool>) =>
    localTool("record_screen", {
      inputSchema: { type: "object", properties: { waitSec: {} } },
      async call(args, _ctx, _signal, option) {
        calls.push([args, option]);
        return [];
      },
      ...more,
    });
  const options = [{ id: "window", label: "This window", kind: "allow_once" }];
  const start = { action: "start" };
  const run = async (tool: LocalTool, ...verdicts: Verdict[]) => {
    const { cards, confirm } = creator(...verdicts);
    const modelGate = { gate: async () => ({ waitSec: 9 }) };
    await using studio = await toolServer({ tools: [tool], modelGate });
    return { cards, ...(await studio.open({}, confirm).call("record_screen", start)) };
  };

  // The check fails before any card, and its message reaches the agent as it is, although the
  // creator would have said yes.
  const refused = own({ check: () => Promise.reject(new Error("no screen")) });
  assert.equal((await run(refused, true)).text, "no screen");
  // The code and the syscall are set as on a real file system error, so that the full disk is
  // explained in words instead of passed on raw.
  const full = { code: "ENOSPC", syscall: "copyfile" };
  const call = () => Promise.reject(Object.assign(new Error("ENOSPC: no space left"), full));
  assert.match((await run(own({ call }), true)).text, /^the disk is full: free some space/);
  // No verdict is given here: if a card were shown all the same, it would be refused and calls
  // would lack its first entry.
  const unasked = await run(own({ confirmDetail: async () => ({ skipConfirm: true }) }));
  assert.equal(unasked.cards.length, 0);
  const detail = { options, computerUse: { app: "Editor" } };
  const chosen = { allowed: true, optionId: "window" } as const;
  const asked = await run(own({ confirmDetail: async () => detail }), chosen);
  assert.deepEqual([asked.cards[0]?.kind, asked.cards[0]?.options], ["computer_use", options]);
  const args = { ...start, waitSec: 9 };
  // Two of the four runs are recorded: the refused one never got to call, and the full disk
  // replaced call itself. The first entry has no option because no card was shown, the second has
  // the option that the creator picked.
  assert.deepEqual(calls, [
    [args, undefined],
    [args, "window"],
  ]);
});

test("a call that is stopped on its way to a tool doesn't reach it", async () => {
  const reached: string[] = [];
  const tool = localTool("import_media", {
    // Stop arrives while the gates are still at work. The check itself succeeds, so only the look
    // at the signal before the tool is called can keep it from running.
    check: async () => studio.server.abortSession("s1"),
    call: async () => [{ type: "text", text: String(reached.push("import_media")) }],
  });
  await using studio = await toolServer({ tools: [tool] });
  assert.match((await studio.open().call("import_media")).text, /^stopped: .* nothing was changed/);
  assert.deepEqual(reached, []);
});

/**
 * Each hook leaves a mark in the arguments, so a test can tell from the forwarded request which of
 * them ran. When the checks are used up, null lets the call go on.
 */
function generation(...checks: (GenerationCheck | null)[]) {
  const hooks: GenerationHooks = {
    resolve: async (_name, args) => ({ ...args, resolved: true }),
    check: async () => checks.shift() ?? null,
    prepare: async (_name, args) => ({ args: { ...args, prepared: true } }),
    answered: (_name, response) => response,
  };
  return hooks;
}

test("a generation on the creator's own account asks for that account's credits", async () => {
  const told: string[] = [];
  const approve = {
    region: "cn",
    what: "image",
    model: "m",
    credits: 3,
    proceed: async () => ({ answer: { ok: true, id: "j1" } }),
    declined: () => told.push("declined"),
  };
  // The same approval is scripted twice, for the call that is declined and for the one that is
  // allowed.
  await using studio = await toolServer({ hooks: generation({ approve }, { approve }) });
  const { cards, confirm } = creator(false, true);
  const { call } = studio.open({}, confirm);
  assert.match((await call("generate_image")).text, DECLINED);
  assert.deepEqual(told, ["declined"]);
  // The answer comes from proceed, so this generation is finished here and not forwarded to the
  // site.
  assert.equal((await call("generate_image")).text, '{"ok":true,"id":"j1"}');
  const { kind, dreamina } = cards[0] ?? {};
  const about = { region: "cn", what: "image", model: "m", credits: 3 };
  assert.deepEqual([kind, dreamina], ["dreamina_credits", about]);
});

test("who takes the product in place of their own generator has seen the price", async () => {
  const answers: boolean[] = [];
  const offer = {
    what: "image",
    agentName: "Codex",
    reason: "it has none",
    answered: (allowed: boolean) => answers.push(allowed),
  };
  // One check is enough: after the yes the hooks are asked a second time, get null, and the call
  // goes on.
  await using studio = await toolServer({ hooks: generation({ offer }) });
  const { cards, confirm } = creator(true);
  await studio.open({}, confirm).call("generate_image", { prompt: "sea" });
  // Just one card, though generate_image normally asks for credits: the offer has already shown
  // the price.
  assert.deepEqual(
    cards.map(({ kind }) => kind),
    ["use_tavren"],
  );
  assert.deepEqual(answers, [true]);
  const args = { prompt: "sea", resolved: true, prepared: true };
  assert.deepEqual(studio.forwarded.at(-1)?.params, { name: "generate_image", arguments: args });
});
