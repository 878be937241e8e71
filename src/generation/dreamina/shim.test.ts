/*
 * Checks the command that agents call in place of the service's program. The table tests only
 * planOf, which turns words into a plan or throws. The long test starts the installed command as a
 * real process in a project's workspace and follows it through the tool server's gate to the
 * account. Its steps build on each other: no link, then a link without a region, then a sign-in,
 * then canvases, spending and a signal.
 */
import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { mkdir, readFile, stat } from "node:fs/promises";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import test from "node:test";
import { dreaminaAccount } from "../../../tests/dreamina/account.ts";
import { programsFor, until } from "../../../tests/processes.ts";
import { toolServer } from "../../../tests/tool-server.ts";
import type { Verdict } from "../../agents/tool-server/tool-contract.ts";
import { DreaminaAgentLink, installDreaminaShim } from "./agent-link.ts";
import { planOf } from "./shim.ts";

/**
 * A string is the code of the error thrown; an object is the part of the plan that must match.
 * Several rows turn on which word is an option's value: in "--title -- --credit-ceiling 9" the
 * dashes are the title, so the ceiling still counts, while after "node ls --non-interactive" they
 * end the options and "--yes" passes as a plain word.
 */
const commands: [given: string, planned: object | string][] = [
  ["--help", { kind: "help" }],
  ["node run --help", { kind: "help" }],
  ["--profile x --region=cn", { kind: "help", args: [] }],
  ["help --credit-ceiling 10", { kind: "command", credits: 10 }],
  ["node run --help --credit-ceiling 10", { kind: "command", words: ["node", "run"], credits: 10 }],
  ["auth logout --help=false", "tavren_sign_out_in_app"],
  ["auth logout --format -h", "tavren_sign_out_in_app"],
  ["auth --format json logout", "tavren_sign_out_in_app"],
  ["--format json auth login", { kind: "sign-in", args: ["auth", "status", "--format", "json"] }],
  ["node run --yes", "tavren_yes_refused"],
  ["node run --credit-ceiling 5.5", "tavren_bad_credits"],
  ["node run --max-credits", "tavren_bad_credits"],
  [
    "node run --credit-ceiling=50 --max-credits 120 -x",
    { args: "node run --credit-ceiling=50 --max-credits 120 -x".split(" "), credits: 120 },
  ],
  ["node confirm --title -- --credit-ceiling 9", { credits: 9 }],
  ["node run --title -- --yes", "tavren_yes_refused"],
  [
    "--region cn node ls --non-interactive -- --yes --region",
    { kind: "command", args: ["node", "ls", "--", "--yes", "--region"] },
  ],
];
for (const [given, planned] of commands) {
  test(`an agent's command: dreamina-canvas ${given}`, () => {
    const plan = () => planOf(given.split(" "));
    if (typeof planned === "string") assert.throws(plan, { code: planned });
    else assert.partialDeepStrictEqual(plan(), planned);
  });
}

test("agents' commands reach their project's canvas, and spend only what the creator allows", async () => {
  await using account = await dreaminaAccount();
  await using studio = await toolServer();
  const { folder: userData, global } = account;
  const { service } = account.open();
  const workspaces = ["one", "two"].map((name) => join(userData, name));
  const verdicts: Verdict[] = [];
  const cards: unknown[] = [];
  for (const [at, workspace] of workspaces.entries()) {
    await mkdir(workspace);
    studio.open({ sessionId: `s${at}`, projectId: `p${at}`, workspace }, async (call) => {
      cards.push(call.dreamina);
      // Each question takes the next verdict; with none left the answer is no, so an unexpected
      // question can't spend.
      return verdicts.shift() ?? false;
    });
  }
  const bin = await installDreaminaShim(userData, process.execPath);
  const command = async (at: number, ...args: string[]) => {
    const env = { ...process.env, TAVREN_X: "x", DREAMINA_X: "x" };
    const child = spawn(join(bin, "dreamina-canvas"), args, { cwd: workspaces[at], env });
    // Listened for before the output is read, or an exit in the meantime would be missed. A
    // process ended by a signal gives the signal's name instead of a code.
    const ended = new Promise((resolve) =>
      child.on("exit", (code, signal) => resolve(signal ?? code)),
    );
    const said = await text(child.stdout);
    // Help is printed as plain text, which is passed on as data.
    const { data, error } = said.startsWith("{") ? JSON.parse(said) : { data: said };
    return { exit: await ended, data, code: error?.code, child };
  };
  // No link has started yet, so even help is unavailable.
  assert.deepEqual((await command(0, "--help")).code, "tavren_unavailable");

  let placed = 0;
  const link = new DreaminaAgentLink({
    userData,
    service,
    skillChanged: () => placed++,
    log: (line) => account.log.push(line),
  });
  const gate = studio.server.serveDreamina({
    region: () => link.region(),
    where: (projectId) => link.where(projectId),
    signIn: () => link.signIn(),
    running: () => false,
  });
  await link.start(gate);
  const settings = join(userData, "tools", "dreamina-canvas.json");
  const nothing = { region: null, binary: null, stateDir: null, connected: false, gate };
  assert.deepEqual(JSON.parse(await readFile(settings, "utf8")), nothing);
  // The mask drops the bits for the file's type and leaves the permissions: only the owner may
  // read or write the file, which holds the gate.
  assert.equal((await stat(settings)).mode & 0o777, 0o600);
  // The link runs now, but no region has been chosen to sign in to.
  assert.deepEqual((await command(0, "auth", "login")).code, "tavren_not_set_up");

  // A connect cancelled during the sign-in leaves the region chosen and the account signed out,
  // which is what the agent's own sign-in needs to start from.
  const connected = service.connect("global");
  await until(() => account.opened.length === 1);
  await service.cancel();
  await connected;
  // Not awaited yet: the command stays open until the creator has signed in, which happens two
  // lines below.
  const waiting = command(0, "auth", "login");
  await until(() => account.opened.length === 2);
  global.signIn();
  const signedIn = await waiting;
  assert.deepEqual([signedIn.exit, signedIn.data], [0, { loggedIn: true }]);
  assert.equal(placed, 1);
  assert.match((await command(1, "--help")).data, /^dreamina-canvas for global/);

  // The two commands differ only in the folder they run in, and that decides which project's
  // canvas they get.
  const both = await Promise.all([0, 1].map((at) => command(at, "canvas", "show")));
  const canvases = await Promise.all(["p0", "p1"].map((id) => service.canvasFor(id)));
  assert.deepEqual(
    both.map(({ data }) => data.canvas),
    canvases.map(({ canvasId }) => canvasId),
  );

  // The prompt is a single word to the command, so the "--yes" inside it is not taken for the
  // refused option.
  const { node } = (await command(0, "node", "create", "image", "--prompt", "a --yes")).data;
  const run = ["node", "run", "--node-id", node.nodeId];
  // Without a ceiling the creator is not asked; the first card below is already the one with 9
  // credits.
  assert.equal((await command(0, ...run)).exit, 10); // the program itself wants the credits confirmed
  // One verdict for each of the three spends that follow, in this order.
  verdicts.push("unanswered", false, true);
  const spend = () => command(0, ...run, "--credit-ceiling", "9");
  assert.equal((await spend()).code, "tavren_awaiting_creator");
  assert.equal((await spend()).code, "tavren_declined");
  assert.equal(global.credits, 100);
  assert.equal((await spend()).exit, 0);
  // The run cost 4 credits, less than the ceiling of 9; the two refused ones before it cost
  // nothing.
  assert.equal(global.credits, 96);
  assert.deepEqual(cards[0], { region: "global", credits: 9 });

  global.oddly({ "canvas show": { hangs: true } });
  // Started directly, because the helper above gives its child only after it has ended, and this
  // one must be stopped while it runs.
  const child = spawn(join(bin, "dreamina-canvas"), ["canvas", "show"], { cwd: workspaces[0] });
  const ended = new Promise((resolve) => child.on("exit", (_code, signal) => resolve(signal)));
  const own = "--profile tavren --non-interactive canvas show ";
  // Waits for the real program beneath the command, so that the signal comes when there is
  // something to end.
  await until(() => programsFor(userData).some((line) => line.endsWith(own)));
  child.kill("SIGHUP");
  // The command ends by the same signal it was sent, and the hanging program must go with it.
  assert.equal(await ended, "SIGHUP");
  await until(() => programsFor(userData).length === 0);
});
