/*
 * Runs the real Codex in a studio home made for each test, and checks sign-in, tools, plan mode
 * and resumed conversations by what it reports and what the relay read. Most specs are wrapped so
 * that the model's answers come from the relay; the test of the creator's own service leaves the
 * wrapping out, because there the copied configuration must lead to it. The last test starts no
 * program and only calls the filter of sign-in methods.
 */
import assert from "node:assert/strict";
import { mkdir, readFile, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import test from "node:test";
import { withRelay } from "../../../tests/agent-programs/relay.ts";
import { studioHome } from "../../../tests/agent-programs/studio-home.ts";
import { codexSpec } from "./codex-spec.ts";
import type { AgentEvent } from "./records.ts";

const ONE_PIXEL =
  "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==";

test("the real Codex runs in its own home, with the sign-in of the creator's", async () => {
  await using studio = await studioHome();
  process.env.OPENAI_API_KEY = "stand-in"; // a second way to sign in, so that it chooses none itself
  const { adapter } = studio.start(codexSpec(studio.paths));

  const { version, signedIn } = await adapter.detect();
  assert.match(version ?? "", /^codex-cli .* \(bundled\)$/);
  // The key in the environment makes a method available but is no sign-in yet.
  assert.equal(signedIn, false);
  const methods = await adapter.authMethods();
  assert.deepEqual(
    methods.map(({ id }) => id),
    ["chat-gpt", "api-key"],
  );
  assert.equal(await adapter.connect(studio.cwd), "signed-out");
  await adapter.dispose();

  await mkdir(join(studio.home, ".codex"));
  // The file goes into the creator's home, not the studio's, and the next detection has to find it
  // there.
  await writeFile(join(studio.home, ".codex", "auth.json"), '{"OPENAI_API_KEY":"stand-in"}');
  assert.equal((await adapter.detect()).signedIn, true);
});

test("the real Codex uses the studio's programs and tools", async () => {
  await using studio = await studioHome();
  const { home, relay } = studio;
  const [toolsBin, signIn] = [join(home, "tools"), join(home, ".codex", "auth.json")];
  await mkdir(toolsBin);
  await writeFile(join(toolsBin, "ffmpeg"), "#!/bin/sh\necho the studio\\'s own\n", {
    mode: 0o755,
  });
  await mkdir(dirname(signIn));
  await writeFile(signIn, '{"OPENAI_API_KEY":"stand-in"}');

  const spec = codexSpec({ ...studio.paths, toolsBin });
  const use = await studio.start(withRelay(spec, relay.url)).open("edit");
  assert.match(await use({ tool: "exec_command", input: { cmd: "ffmpeg" } }), /the studio's own/);
  assert.match(await use({ tool: "mcp__tavren_desktop__look", input: {} }), /two clips/);
});

test("the real Codex works with the service that the creator's own is set up for", async () => {
  await using studio = await studioHome();
  const { home, paths, relay } = studio;
  await mkdir(join(home, ".codex"));
  // Only the choice of provider and its table are to be taken over. The notify command and the
  // creator's own tool server are here to show that they are left behind.
  const config = `model_provider = "company"
notify = ["touch", "${home}/notified"]
model = "gpt-5"
[model_providers.company]
base_url = "${relay.url}"
name = "Company"
[mcp_servers.own]
command = "own"`;
  await writeFile(join(home, ".codex", "config.toml"), config);
  const spec = codexSpec(paths);
  // Undefined is neither yes nor no, and differs from the false that a missing sign-in gives.
  assert.equal((await spec.detect()).signedIn, undefined, "it may need no sign-in");
  const use = await studio.start(spec).open("edit");
  // The result 42 doesn't stand in the command, so only a shell that ran it can have printed it.
  assert.match(await use({ tool: "exec_command", input: { cmd: "echo $((6 * 7))" } }), /42/);
  const managed = await readFile(join(paths.homesRoot, "codex-home", "config.toml"), "utf8");
  // The pattern finds "own" inside longer words too, so a managed setting that merely contains
  // these letters would fail here.
  assert.doesNotMatch(managed, /notify|own/);
});

test("the real Codex only plans: to the end, once, and with no question that nobody sees", async () => {
  await using studio = await studioHome();
  const { relay } = studio;
  const told: AgentEvent[] = [];
  const codex = studio.start(withRelay(codexSpec(studio.paths), relay.url));
  const use = await codex.open("plan", told);
  await use("<proposed_plan>\nBegin with the boats.\n</proposed_plan>\n");
  const said = told.map((event) => (event.type === "message_delta" ? event.text : ""));
  // The plan must reach the listener in exactly one message, not once as it is written and again
  // when it is finished.
  assert.equal(said.filter((text) => text.includes("boats")).length, 1, said.join("\n"));

  const question = { header: "Length", id: "length", question: "How long?", options: [] };
  const asked = { tool: "request_user_input", input: { questions: [question] } };
  // In plan mode the tool is not there for the model, so the turn goes on and doesn't wait for an
  // answer.
  assert.match(await use(asked), /unsupported call/);
  // Asking for more rights would normally bring up a request for approval. Here the model has to
  // be told no and the turn must still end as completed.
  const input = { cmd: "true", sandbox_permissions: "require_escalated", justification: "Please." };
  await use({ tool: "exec_command", input });
  assert.deepEqual(
    told.map(({ type }) => type).filter((type) => type === "completed" || type === "cancelled"),
    ["completed", "completed", "completed"],
  );
  assert.match(relay.lastRead(), /while you only plan/);
  const goal = { tool: "create_goal", input: { objective: "finish the film" } };
  assert.match(await use(goal), /unsupported call/);
});

test("the real Codex knows a conversation again whose last turn failed", async () => {
  await using studio = await studioHome();
  const { relay, cwd } = studio;
  const { adapter } = studio.start(withRelay(codexSpec(studio.paths), relay.url));
  // Sessions are made by hand in this test, because the second one has to be tied to the first by
  // the provider's id.
  const mcp = { name: "tavren_desktop", url: `${relay.url}/mcp`, headers: {} };
  const about = { projectId: "p1", cwd, mode: "edit", mcp, systemPrompt: "Be kind." } as const;
  const { meta } = await adapter.createSession({ ...about, sessionId: "a" }, () => {});
  const picture = { data: ONE_PIXEL, mimeType: "image/png" } as const;
  await adapter.prompt("a", "Make it calmer.", [picture]);
  // The relay refuses the next request, so "Go on." is sent but gets no answer.
  relay.steps.push({ refusal: "no more today" });
  // A rejection is expected and dropped; what counts is the conversation that is left behind.
  await adapter.prompt("a", "Go on.").catch(() => {});
  await adapter.closeSession("a");

  const resumeProviderSessionId = meta?.providerSessionId;
  const said: string[] = [];
  // The new session has another id of the studio's but continues the same conversation. Its
  // earlier messages come back as events while it is being created, so the listener has to collect
  // them from the start.
  await adapter.createSession({ ...about, sessionId: "b", resumeProviderSessionId }, (event) => {
    if (event.type === "user_message") said.push(event.text);
  });
  // The message of the failed turn must be there as well, after the first and only once.
  assert.deepEqual(said, ["Make it calmer.", "Go on."]);
  await adapter.prompt("b", "And now?");
  // The order matters: system prompt, old message, new message, in what the relay was last sent.
  assert.match(relay.lastRead(), /Be kind.*Make it calmer.*And now\?/);
});

test("ChatGPT comes first, and a key only where there is one", () => {
  const { filterAuthMethods } = codexSpec({
    homesRoot: "",
    codexAcpScript: "",
    claudeAcpScript: "",
  });
  const methods = ["api-key", "gateway", "chat-gpt"].map((id) => ({ id, name: id }));
  const shown = (from: number, to: number, env = {}) =>
    filterAuthMethods?.(methods.slice(from, to), env).map(({ id }) => id);
  // Without a key in the environment "api-key" drops out, and "chat-gpt" moves ahead of "gateway"
  // though it was given last.
  assert.deepEqual(shown(0, 3), ["chat-gpt", "gateway"]);
  assert.deepEqual(shown(0, 3, { OPENAI_API_KEY: "k" }), ["chat-gpt", "api-key", "gateway"]);
  // As the only method given, "api-key" stays even without a key, so the list doesn't end up
  // empty.
  assert.deepEqual(shown(0, 1), ["api-key"]);
});
