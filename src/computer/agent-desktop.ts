import { type ChildProcess, spawn } from "node:child_process";
import { mkdir } from "node:fs/promises";
import { z } from "zod";
import type { Logger } from "../platform/log.ts";
import { CodedError } from "./fault.ts";

const LIMIT_MS = 18_000;
const SHORTEST_LIMIT_MS = 1000;
const KILL_GRACE_MS = 1500;
const MAX_COMPLAINTS = 32_768;
const MAX_LOGGED = 400;
const MAX_QUOTED = 240;
const MAX_NAME = 24;

type CommandOptions = {
  /** The chat that the command belongs to, by whose session the program knows it. */
  sessionId?: string;
  /** For what needs no session, or names one itself. */
  skipSession?: boolean;
  /** The command may move the real pointer, type on the real keyboard and take the focus. */
  headed?: boolean;
  timeoutMs?: number;
  signal?: AbortSignal | undefined;
  stdinText?: string | undefined;
};

const text = z.string().optional().catch(undefined);
const Refusal = z.object({
  code: z.string().catch("COMMAND_FAILED"),
  message: z.string().catch("the command failed"),
  suggestion: text,
  disposition: z.unknown().optional(),
  details: z.unknown().optional(),
});
const Answer = z.looseObject({
  ok: z.unknown().optional(),
  data: z.unknown().optional(),
  error: Refusal.optional().catch(undefined),
});
type Answer = z.infer<typeof Answer>;

/** A command failed, or was refused by the program. */
export class AgentDesktopError extends CodedError {
  override name = "AgentDesktopError";
  readonly suggestion: string | undefined;
  readonly disposition: unknown;
  readonly details: unknown;

  constructor(code: string, message: string, more: Partial<z.infer<typeof Refusal>> = {}) {
    super(code, more.suggestion ? `${message} (${more.suggestion})` : message);
    this.suggestion = more.suggestion;
    this.disposition = more.disposition;
    this.details = more.details;
  }
}

/** What the program has of a chat. */
type Chat = {
  running: Set<ChildProcess>;
  stopping: AbortController;
  session?: Promise<string> | undefined;
  /** The session's id, once it has started. */
  desktopSession?: string;
  hasOverlay: boolean;
};

type Needs = {
  /** Null where the program isn't installed. */
  binaryPath(): string | null;
  /** Where the program keeps its state. */
  homeDir: string;
  log?: Pick<Logger, "warn">;
};

/** The only way to agent-desktop, the program that sees and operates other applications. */
export class AgentDesktopRunner {
  #needs: Needs;
  #chats = new Map<string, Chat>();
  #homeReady?: Promise<unknown>;

  constructor(needs: Needs) {
    this.#needs = needs;
  }

  isAvailable(): boolean {
    return this.#needs.binaryPath() !== null;
  }

  /** Runs one command, and gives the program's whole answer. */
  async exec(words: string[], options: CommandOptions = {}): Promise<Answer> {
    const { sessionId, skipSession, headed, signal } = options;
    const program = this.#needs.binaryPath();
    if (!program) {
      const missing = "agent-desktop helper binary is not installed in tools/desktop.";
      throw new AgentDesktopError("DESKTOP_HELPER_UNAVAILABLE", missing);
    }
    throwIfCancelled(signal);
    this.#homeReady ??= mkdir(this.#needs.homeDir, { recursive: true });
    await this.#homeReady;
    const session =
      sessionId && !skipSession ? ["--session", await this.ensureSession(sessionId, signal)] : [];
    throwIfCancelled(signal); // it may have been stopped while it waited
    return this.#run(program, [...words, ...session, ...(headed ? ["--headed"] : [])], options);
  }

  async #run(program: string, args: string[], options: CommandOptions): Promise<Answer> {
    const { sessionId, timeoutMs = LIMIT_MS, signal, stdinText } = options;
    const limitMs = Math.max(timeoutMs, SHORTEST_LIMIT_MS);
    const name = args[0] ?? "cmd";
    const { homeDir, log } = this.#needs;
    const child = spawn(program, args, {
      env: { ...process.env, AGENT_DESKTOP_HOME: homeDir, NO_COLOR: "1" },
      stdio: "pipe",
      windowsHide: true,
    });
    const running = sessionId ? this.#chat(sessionId).running : undefined;
    running?.add(child);

    const ended = Promise.withResolvers<[code: number | null, signal: string | null]>();
    child.on("error", ended.reject);
    child.on("close", (code, by) => ended.resolve([code, by]));
    child.stdin.on("error", () => {}); // it ended without reading all of it
    child.stdin.end(stdinText ?? "");
    let [out, complaints] = ["", ""];
    child.stdout.setEncoding("utf8").on("data", (piece) => {
      out += piece;
    });
    child.stderr.setEncoding("utf8").on("data", (piece) => {
      if (complaints.length < MAX_COMPLAINTS) complaints += piece;
    });
    const giveUp = (code: string, message: string) => {
      stop(child);
      ended.reject(new AgentDesktopError(code, message));
    };
    const overdue = `agent-desktop ${name} exceeded ${limitMs} ms.`;
    const timer = setTimeout(() => giveUp("TIMEOUT", overdue), limitMs);
    const abort = () => giveUp("ABORTED", "desktop operation was stopped.");
    signal?.addEventListener("abort", abort, { once: true });
    try {
      const [code, by] = await ended.promise;
      const said = complaints.trim().slice(0, MAX_LOGGED);
      if (said) log?.warn(`[agent-desktop] ${name} stderr: ${said}`);
      if (!out.trim()) {
        const how = `exited with code=${code} signal=${by}`;
        throw new AgentDesktopError("AGENT_DESKTOP_EXIT", how);
      }
      return readAnswer(out.trim(), name);
    } finally {
      clearTimeout(timer);
      signal?.removeEventListener("abort", abort);
      running?.delete(child);
    }
  }

  /** The id of a chat's session, which is started when it is first needed. */
  ensureSession(chatId: string, signal?: AbortSignal): Promise<string> {
    const chat = this.#chat(chatId);
    if (!chat.session) {
      const session = this.#startSession(chatId, signal);
      chat.session = session;
      session.then(
        (id) => {
          chat.desktopSession = id;
        },
        () => {
          chat.session = undefined;
        },
      );
    }
    return chat.session;
  }

  async #startSession(chatId: string, signal?: AbortSignal): Promise<string> {
    const name = chatId.replace(/[^A-Za-z0-9_-]/g, "").slice(0, MAX_NAME) || "chat";
    const words = ["session", "start", "--no-trace", "--name", `tavren-${name}`];
    const options = { sessionId: chatId, skipSession: true, timeoutMs: 8000, signal };
    const { data } = await this.exec(words, options);
    const given = z.looseObject({ session_id: text, id: text }).safeParse(data).data;
    const id = given?.session_id ?? given?.id;
    if (id) return id;
    const missing = "agent-desktop session start returned no session ID.";
    throw new AgentDesktopError("AGENT_DESKTOP_SESSION_FAILED", missing);
  }

  /** The chat has switched the program's own cursor on or off. */
  noteOverlayState(chatId: string, isOn: boolean) {
    this.#chat(chatId).hasOverlay = isOn;
  }

  hasActiveOverlay(chatId: string): boolean {
    return this.#chats.get(chatId)?.hasOverlay ?? false;
  }

  /** Aborted when the chat is, so that a step of several commands doesn't go on with its next one. */
  stopSignal(chatId: string): AbortSignal {
    return this.#chat(chatId).stopping.signal;
  }

  /** Ends what a chat runs. Gives the number of commands that were told to. */
  abortSession(chatId: string): number {
    const chat = this.#chats.get(chatId);
    if (!chat) return 0;
    const stopped = [...chat.running].filter(stop).length;
    chat.running.clear();
    const { stopping } = chat;
    chat.stopping = new AbortController();
    stopping.abort();
    if (chat.hasOverlay) this.#tell(chat, ["cursor-overlay", "disable"], 3000);
    chat.hasOverlay = false;
    return stopped;
  }

  async closeSession(chatId: string): Promise<void> {
    const chat = this.#chats.get(chatId);
    if (!chat) return;
    this.abortSession(chatId);
    this.#chats.delete(chatId);
    await this.#tell(chat, ["session", "end"], 4000);
  }

  async shutdown(): Promise<void> {
    await Promise.all([...this.#chats.keys()].map((chatId) => this.closeSession(chatId)));
  }

  /** Says something of a chat's session when it has one. Nothing hangs on it. */
  async #tell({ desktopSession }: Chat, words: string[], timeoutMs: number) {
    if (!desktopSession || !this.isAvailable()) return;
    const named = [...words, "--session", desktopSession];
    await this.exec(named, { skipSession: true, timeoutMs }).catch(() => {});
  }

  #chat(chatId: string): Chat {
    const known = this.#chats.get(chatId);
    if (known) return known;
    const chat = { running: new Set<ChildProcess>(), stopping: new AbortController() };
    const fresh = { ...chat, hasOverlay: false };
    this.#chats.set(chatId, fresh);
    return fresh;
  }
}

export function throwIfCancelled(signal: AbortSignal | undefined) {
  if (signal?.aborted) throw new AgentDesktopError("ABORTED", "desktop operation was cancelled.");
}

/** Asks a program to end, and makes it when it doesn't. Says whether it was told. */
function stop(child: ChildProcess): boolean {
  const isRunning = () => child.exitCode === null && child.signalCode === null;
  if (!isRunning() || child.killed) return false;
  const kill = () => {
    if (isRunning()) child.kill("SIGKILL");
  };
  setTimeout(kill, KILL_GRACE_MS).unref();
  return child.kill("SIGTERM");
}

/** The program may print other lines before its answer. */
function readAnswer(out: string, name: string): Answer {
  const lines = out.split("\n").map((line) => line.trim());
  const line = lines.length > 1 ? lines.findLast((one) => one.startsWith("{")) : undefined;
  const answer = parse(line ?? out);
  if (!answer) {
    const quoted = `failed to parse stdout (${out.slice(0, MAX_QUOTED)})`;
    throw new AgentDesktopError("AGENT_DESKTOP_BAD_JSON", quoted);
  }
  if (answer.ok === true) return answer;
  const { code, message, ...more } = answer.error ?? {
    code: "COMMAND_FAILED",
    message: `agent-desktop ${name} failed`,
  };
  throw new AgentDesktopError(code, message, more);
}

function parse(line: string): Answer | null {
  try {
    return Answer.parse(JSON.parse(line));
  } catch {
    return null;
  }
}
