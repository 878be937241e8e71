/**
 * An agent that does what its messages say, line by line, and accepts nothing that the published
 * protocol doesn't allow. STAND_IN holds how it presents itself.
 */
import { spawn } from "node:child_process";
import { randomUUID } from "node:crypto";
import { once } from "node:events";
import { existsSync, readFileSync } from "node:fs";
import { createInterface } from "node:readline";
import { text } from "node:stream/consumers";
import { setTimeout as wait } from "node:timers/promises";
import schema from "@agentclientprotocol/sdk/schema/v1/schema.json" with { type: "json" };
import { z } from "zod";

/**
 * Travels as JSON in the STAND_IN variable, so only what survives JSON.stringify arrives. Each
 * field may be left out: `{}` gives an agent that is signed in and has no modes, options or
 * delays.
 */
export type StandIn = {
  agentCapabilities?: object;
  authMethods?: { id: string; name: string }[];
  /** Nobody is signed in until it is asked to. */
  signedOut?: boolean;
  /**
   * Each string serves as both id and name, and the first is the current mode. Without this field
   * the answer to opening a session has no `modes` at all.
   */
  modes?: string[];
  configOptions?: ConfigOption[];
  /** Opens no session before this file is there. */
  opensWith?: string;
  /** Closes none before this file is there. */
  closesWith?: string;
  /** What the creator wrote in a conversation that is brought back, as the agent kept it. */
  earlier?: string;
  /** Fails every such request. */
  refuses?: { method: string; code: number; message: string };
};
type ConfigOption = { id: string; currentValue: string; [more: string]: unknown };
/**
 * `opening` keeps the params of session/new or session/load, from which the orders read the folder
 * and the tool servers.
 */
type Session = {
  opening: object;
  configOptions: ConfigOption[];
  /**
   * There only while a prompt runs: it marks the session as busy, and resolving it is how a cancel
   * or a close reaches the running order.
   */
  stopped?: PromiseWithResolvers<void>;
  isClosing?: true;
  /**
   * Undefined until a "Make one" prompt has come. An empty string means that one came and left
   * nothing for later.
   */
  later?: string;
};
type ToolServer = { url: string; headers: { name: string; value: string }[] };
type ToolAnswer = { result?: { content: { text?: string }[] }; error?: { message: string } };
type Message = { id?: number; method?: string; params?: object; result?: unknown };

const given: StandIn = JSON.parse(process.env.STAND_IN ?? "{}");
const sessions = new Map<string, Session>();
/**
 * Resolvers of the requests sent to the client, by request id.
 */
const asked = new Map<number, (result: unknown) => void>();
let isSignedIn = !given.signedOut;
let lastId = 0;

/**
 * One message per line: JSON.stringify escapes line breaks within strings and drops undefined
 * fields, such as the `data` of an error that has none.
 */
function send(message: object) {
  process.stdout.write(`${JSON.stringify({ jsonrpc: "2.0", ...message })}\n`);
}

/**
 * Thrown anywhere below `receive`, it becomes the JSON-RPC error that answers the request.
 */
class Refusal extends Error {
  code: number;
  data?: object;
  constructor(code: number, message: string, data?: object) {
    super(message);
    this.code = code;
    this.data = data;
  }
}

/** Without the one word in them that zod doesn't know; what it forbids here is harmless. */
const definitions = JSON.parse(JSON.stringify(schema.$defs), (key, value) =>
  key === "not" ? undefined : value,
);

const forms = new Map<string, z.ZodType>();

/** The published form of what a client may send. */
function formOf(method: string): z.ZodType {
  const known = forms.get(method);
  if (known) return known;
  // A request and its response share one "x-method", so the names ending in "Response" have to be
  // left out to find the request's form.
  const defined = Object.entries(schema.$defs).find(([name, definition]) => {
    const about = definition as { "x-method"?: string; "x-side"?: string };
    const isSent = about["x-side"] === "agent" && !name.endsWith("Response");
    return isSent && about["x-method"] === method;
  });
  if (!defined) throw new Refusal(-32601, `no such method: ${method}`);
  // All definitions go along, since the chosen one can refer to others by `$ref`.
  const json: object = { $ref: `#/$defs/${defined[0]}`, $defs: definitions };
  const form = z.fromJSONSchema(json as z.core.JSONSchema.JSONSchema);
  forms.set(method, form);
  return form;
}

function open(id: string, opening: object) {
  if (!isSignedIn) throw new Refusal(-32000, "Authentication required");
  // A copy for each session: session/set_config_option changes it in place, and would otherwise
  // change what later sessions start with.
  const configOptions = structuredClone(given.configOptions ?? []);
  sessions.set(id, { opening, configOptions });
  const modes = given.modes?.map((mode) => ({ id: mode, name: mode }));
  return {
    ...(modes && { modes: { availableModes: modes, currentModeId: modes[0]?.id } }),
    configOptions,
  };
}

// biome-ignore lint/suspicious/noExplicitAny: the schema has checked them
async function answer(method: string, params: any): Promise<object> {
  const session = sessions.get(params.sessionId);
  // session/load may bring an id that this process has never seen. Requests without a session id,
  // such as initialize, pass as well.
  if (params.sessionId && !session && method !== "session/load") {
    throw new Refusal(-32002, "Resource not found");
  }
  const { refuses } = given;
  // Comes before the method does anything, so a refused session/close leaves its session open and
  // a refused prompt follows no order.
  if (refuses?.method === method) throw new Refusal(refuses.code, refuses.message);
  switch (method) {
    case "initialize":
      return {
        protocolVersion: 1,
        agentCapabilities: given.agentCapabilities ?? {},
        authMethods: given.authMethods ?? [],
      };
    case "authenticate":
      isSignedIn = true;
      return {};
    case "session/new": {
      // Only this request waits; other messages are still handled. The session is not in the map
      // yet, and whether somebody is signed in is checked after the wait.
      while (given.opensWith && !existsSync(given.opensWith)) await wait(10);
      const sessionId = randomUUID();
      return { sessionId, ...open(sessionId, params) };
    }
    case "session/load": {
      // The close under way deletes this id when it ends, and would take a session loaded now with
      // it.
      if (session?.isClosing) throw new Refusal(-32600, "the session is closing");
      const opened = open(params.sessionId, params);
      // The earlier conversation goes out before the answer to session/load does, because
      // `receive` sends that only once this method has returned.
      update(params.sessionId, says("user_message_chunk", given.earlier ?? "earlier question"));
      update(params.sessionId, says("agent_message_chunk", "earlier answer"));
      return opened;
    }
    case "session/set_mode":
      return {};
    case "session/set_config_option": {
      const option = session?.configOptions.find(({ id }) => id === params.configId);
      if (!option) throw new Refusal(-32602, `no such option: ${params.configId}`);
      option.currentValue = params.value;
      return { configOptions: session?.configOptions };
    }
    case "session/close":
      // Marked before the wait, so that a load in the meantime is refused. Resolving `stopped`
      // then lets a prompt that hangs on `wait` end, while the session stays in the map until the
      // file is there.
      if (session) session.isClosing = true;
      session?.stopped?.resolve();
      while (given.closesWith && !existsSync(given.closesWith)) await wait(10);
      sessions.delete(params.sessionId);
      return {};
    case "session/prompt": {
      if (!session || session.stopped) throw new Refusal(-32600, "a prompt is already running");
      // Has to be set before the first order runs, as `wait` and `defy` take the promise from the
      // session.
      session.stopped = Promise.withResolvers<void>();
      try {
        return { stopReason: await follow(params.sessionId, session, params.prompt[0].text) };
      } finally {
        // Also after a refused order; otherwise the session would count as busy for good.
        delete session.stopped;
      }
    }
  }
  // For methods that the schema knows but no case handles.
  throw new Refusal(-32601, `not offered: ${method}`);
}

const says = (sessionUpdate: string, text: string) => ({
  sessionUpdate,
  content: { type: "text", text },
});
/**
 * A notification: it has no id, so no answer comes back.
 */
const update = (sessionId: string, told: object) =>
  send({ method: "session/update", params: { sessionId, update: told } });

/** What a line of a message can order. An answer ends the turn with it as the reason. */
const orders: Record<string, (about: string, id: string, session: Session) => unknown> = {
  say: (text, id) => update(id, says("agent_message_chunk", text)),
  /** Says again what the studio notes above the creator's words. */
  The: (note, id) => update(id, says("agent_message_chunk", `The ${note}`)),
  // The file's bytes go out as they are, past `send`, so the file itself must hold whole protocol
  // lines.
  pour: (file) => void process.stdout.write(readFileSync(file)),
  opened: (_, id, { opening }) => update(id, says("agent_message_chunk", JSON.stringify(opening))),
  options: (_, id, { configOptions }) => {
    // Gives "a=1 b=2" for two options with these ids and values.
    const chosen = configOptions.map(({ id, currentValue }) => `${id}=${currentValue}`);
    update(id, says("agent_message_chunk", chosen.join(" ")));
  },
  sessions: (_, id) => update(id, says("agent_message_chunk", `${sessions.size} open`)),
  // "pictures 2x100" sends one update with two images of 100 characters each. Without the "x" part
  // the images are empty.
  pictures(size, id) {
    const [count = 0, chars = 0] = size.split("x").map(Number);
    const image = { type: "image", mimeType: "image/png", data: "A".repeat(chars) };
    const content = Array.from({ length: count }, () => ({ type: "content", content: image }));
    update(id, { sessionUpdate: "tool_call_update", toolCallId: "look", content });
  },
  // The `ask` called within is the function further down, as a method's name is not in scope in
  // its own body. The order waits until the client has answered.
  async ask(json, id) {
    const kinds = ["allow_once", "allow_always", "reject_always", "reject_once"];
    const options = kinds.map((kind) => ({ optionId: kind, name: kind, kind }));
    const question = { sessionId: id, toolCall: JSON.parse(json), options };
    const answer = await ask("session/request_permission", question);
    update(id, says("agent_message_chunk", JSON.stringify(answer)));
  },
  /** Uses a tool of the session's server: "call NAME ARGUMENTS". */
  async call(about, id, { opening }) {
    // Splitting and joining at the same space keeps spaces inside the JSON: `call add {"a": 1}`
    // gives the name "add" and the arguments `{"a": 1}`.
    const [name = "", ...json] = about.split(" ");
    const { mcpServers = [] } = opening as { mcpServers?: ToolServer[] };
    // Only the first server of the session is used.
    const [{ url, headers } = { url: "", headers: [] }] = mcpServers;
    const params = { name, arguments: JSON.parse(json.join(" ") || "{}") };
    const toolCallId = randomUUID();
    const told = { toolCallId, title: name, name: `mcp__tavren_desktop__${name}` };
    update(id, { sessionUpdate: "tool_call", ...told, rawInput: params.arguments });
    const response = await fetch(url, {
      method: "POST",
      headers: headers.map((one) => [one.name, one.value] as [string, string]),
      body: JSON.stringify({ jsonrpc: "2.0", id: 1, method: "tools/call", params }),
    });
    const { result, error } = (await response.json()) as ToolAnswer;
    const texts = (result?.content ?? []).flatMap((part) => part.text ?? []);
    // An error's message takes the place of the result's text, so the client is told of either in
    // the same way.
    const text = error?.message ?? texts.join("\n");
    const content = [{ type: "content", content: { type: "text", text } }];
    update(id, { sessionUpdate: "tool_call_update", toolCallId, status: "completed", content });
    update(id, says("agent_message_chunk", text));
  },
  /** Runs a command in the session's folder and says what it printed, and how it ended. */
  async shell(command, id, { opening }) {
    const { cwd } = opening as { cwd: string };
    const child = spawn("sh", ["-c", command], { cwd, stdio: ["ignore", "pipe", "inherit"] });
    // Listens before the output is read: the exit can come during the read, and `once` would then
    // miss it.
    const ended = once(child, "exit");
    const printed = await text(child.stdout);
    // `echo hi` is told as "hi exit 0".
    update(id, says("agent_message_chunk", `${printed.trim()} exit ${(await ended)[0]}`));
  },
  // Not waited for, so the turn goes on while the command runs. Its output is ignored, because
  // stdout carries the protocol.
  run: (command) => void spawn("sh", ["-c", command], { stdio: "ignore" }),
  // The string ends the turn, with "cancelled" as its stop reason.
  wait: (_, __, { stopped }) => stopped?.promise.then(() => "cancelled"),
  // Looks only for the file, so a cancel doesn't end it.
  async until(file) {
    while (!existsSync(file)) await wait(10);
  },
  /** Hears of Stop and goes on. */
  defy: (_, __, { stopped }) => stopped?.promise,
  // Never settles, not even on a cancel, so the prompt gets no answer.
  hang: () => new Promise(() => {}),
  exit: (code) => process.exit(Number(code)),
  /** What the agent runs for this session has crashed. */
  crash: (_, id) => void sessions.delete(id),
  /** As the published protocol library tells of any error that was thrown. */
  fail(details) {
    throw new Refusal(-32603, "Internal error", { details });
  },
};

/** What another agent asks for has its orders in the prompt: those behind "||" wait for the next message. */
function ordersIn(text: string, session: Session): string[] {
  if (text.startsWith("Make one ")) {
    // "Prompt: say a | wait || say b" runs "say a" and "wait" now, and keeps "say b" for later.
    const [now = "", later = ""] = (/^Prompt: (.*)$/m.exec(text)?.[1] ?? "").split(" || ");
    session.later = later;
    return now.split(" | ");
  }
  // In a session without such a prompt, each line of the message is an order.
  if (session.later === undefined) return text.split("\n");
  return session.later ? session.later.split(" | ") : [];
}

/**
 * Runs the orders one after another, each awaited. "say hello world" calls `say` with "hello
 * world". The first order to return a string ends the turn; an unknown word is refused only when
 * its turn comes, after those before it have run.
 */
async function follow(id: string, session: Session, text: string): Promise<string> {
  for (const line of ordersIn(text, session).filter(Boolean)) {
    const [word = "", ...rest] = line.split(" ");
    const order = orders[word];
    if (!order) throw new Refusal(-32602, `no such order: ${word}`);
    const stopReason = await order(rest.join(" "), id, session);
    if (typeof stopReason === "string") return stopReason;
  }
  return "end_turn";
}

function ask(method: string, params: object): Promise<unknown> {
  const id = ++lastId;
  send({ id, method, params });
  // Storing the resolver after sending is soon enough: no input is read before this function has
  // returned.
  return new Promise((resolve) => asked.set(id, resolve));
}

async function receive({ id, method, params, result }: Message) {
  // Without a method it is the client's answer to `ask`. If that is an error there is no `result`,
  // and the waiting order goes on with undefined.
  if (!method) {
    asked.get(id ?? 0)?.(result);
    return;
  }
  try {
    const { error } = formOf(method).safeParse(params);
    if (error) throw new Refusal(-32602, `${method}: ${z.prettifyError(error)}`);
    // A notification, so nothing is sent back. For an unknown or idle session it does nothing.
    if (method === "session/cancel") {
      sessions.get((params as { sessionId: string }).sessionId)?.stopped?.resolve();
    } else {
      send({ id, result: await answer(method, params) });
    }
  } catch (error) {
    // An error that has no code of its own is told as -32603.
    const { code = -32603, message, data } = error as Refusal;
    send({ id, error: { code, message, data } });
  }
}

// Nothing awaits `receive`, so a cancel or an answer gets through while a prompt is still running.
createInterface({ input: process.stdin }).on("line", (line) => receive(JSON.parse(line)));
