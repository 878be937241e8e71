/*
 * Compares an adapter that turns 20,000 lines from an agent into events with a bare pipe whose
 * lines are split and parsed by hand. Both get the same file, filled by `piece`, and the pipe's
 * process is started before the timing, so its start isn't counted.
 */
import { spawn } from "node:child_process";
import { mkdtempDisposable, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { standInAdapter } from "../tests/agent/stand-in.ts";
import { mediansMs } from "../tests/medians.ts";

const PIECES = 20_000;
const ROUNDS = 31;
/**
 * With `-e` the first extra argument is `process.argv[1]`, here the file. Any input makes the
 * child write the whole file once more.
 */
const POUR = `
  const { readFileSync } = require("node:fs");
  process.stdin.on("data", () => process.stdout.write(readFileSync(process.argv[1])));
`;

/** Message pieces from an agent to the event sink against reading and parsing the same lines. */
export default async function agentMessages(): Promise<string[]> {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-bench-"));
  await using agent = standInAdapter();
  const { info, events, prompt } = await agent.open();

  const file = join(temp.path, "lines");
  const { providerSessionId } = info.meta ?? {};
  await writeFile(
    file,
    Array.from({ length: PIECES }, (_, i) => piece(providerSessionId, i)),
  );
  const pipe = spawn(process.execPath, ["-e", POUR, file], { stdio: ["pipe", "pipe", "inherit"] });
  pipe.stdout.setEncoding("utf8");

  async function throughAdapter() {
    // The array is shared with the adapter's side, so it is emptied in place; a new array here
    // would stay empty.
    events.length = 0;
    await prompt(`pour ${file}`);
    const pieces = events.filter(({ type }) => type === "message_delta");
    if (pieces.length !== PIECES) throw new Error(`${pieces.length} pieces arrived`);
  }

  async function throughPipe() {
    const messages: unknown[] = [];
    let rest = "";
    const all = Promise.withResolvers<void>();
    const read = (text: string) => {
      // Chunks may end anywhere. A rest of `{"a"` followed by `:1}\n{` gives the line `{"a":1}`
      // and leaves `{` for the next chunk.
      const lines = (rest + text).split("\n");
      rest = lines.pop() ?? "";
      for (const line of lines) messages.push(JSON.parse(line));
      if (messages.length === PIECES) all.resolve();
    };
    pipe.stdout.on("data", read);
    pipe.stdin.write("\n");
    await all.promise;
    pipe.stdout.off("data", read);
  }

  const [adapterMs = 0, pipeMs = 0] = await mediansMs(ROUNDS, throughAdapter, throughPipe);
  pipe.stdin.end();
  return [
    `${PIECES} message pieces from agent to event sink: ${adapterMs.toFixed(1)} ms`,
    `reading and parsing the same lines from a pipe: ${pipeMs.toFixed(1)} ms`,
    `ratio: ${(adapterMs / pipeMs).toFixed(2)}`,
  ];
}

export function piece(sessionId: string | undefined, i: number): string {
  // The text is never empty, which matters to the bench of agent events, whose page counts just
  // the pieces with text.
  const content = { type: "text", text: `word ${i} ` };
  const update = { sessionUpdate: "agent_message_chunk", messageId: "m1", content };
  const message = { jsonrpc: "2.0", method: "session/update", params: { sessionId, update } };
  return `${JSON.stringify(message)}\n`;
}
