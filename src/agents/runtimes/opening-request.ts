/*
 * Builds the parameters that open a session, shaped by what the runtime offers. The folder and the
 * MCP server go in whatever it offers, further directories only if it takes them. The system
 * prompt goes the first way that is open: a field of the request, an entry in the metadata, or a
 * file in the working folder. If there is none, a warning is logged and the session can still
 * open.
 */
import { join } from "node:path";
import { readText } from "../../platform/files/read-files.ts";
import { writeAtomic } from "../../platform/files/write-file.ts";
import type { Logger } from "../../platform/log.ts";
import type { Offers } from "./agent-runtimes.ts";
import type { AgentSessionOptions, AgentSpec } from "./records.ts";

/** What an agent is given to open a session with, in the form that it takes. */
export async function openingRequest(
  spec: AgentSpec,
  offers: Offers,
  options: AgentSessionOptions,
  log: Pick<Logger, "warn">,
): Promise<Record<string, unknown>> {
  const { cwd, additionalDirectories, mcp, systemPrompt } = options;
  // The record becomes a list of pairs: { a: "b" } turns into [{ name: "a", value: "b" }].
  const headers = Object.entries(mcp.headers).map(([name, value]) => ({ name, value }));
  const meta: Record<string, unknown> = {};
  const request: Record<string, unknown> = {
    cwd,
    mcpServers: [{ type: "http", name: mcp.name, url: mcp.url, headers }],
  };
  if (additionalDirectories && offers.additionalDirectories) {
    request.additionalDirectories = additionalDirectories;
  }
  if (systemPrompt) {
    if (offers.systemPrompt) {
      request.systemPrompt = { mode: "append", content: [{ type: "text", text: systemPrompt }] };
    } else if (offers.antigravitySystemPrompt) {
      meta.antigravity = { systemPrompt: { append: systemPrompt } };
    } else if (spec.instructionFile) {
      // Awaited, so that the file is there before the request is handed back.
      await writeOwnInstructions(cwd, spec.instructionFile, systemPrompt);
    } else {
      log.warn(
        "the runtime takes no system prompt; the session starts without Tavren's instructions",
      );
    }
  }
  // Merged last and only at the top level: a key that the spec sets replaces the whole entry of
  // that name.
  Object.assign(meta, await spec.sessionMeta?.(cwd));
  return Object.keys(meta).length > 0 ? { ...request, _meta: meta } : request;
}

/** Instructions for an agent that only reads them from a file of the working folder. */
export async function writeOwnInstructions(cwd: string, fileName: string, instructions: string) {
  // A common file that is missing or can't be read counts as none. Earlier content of the target
  // file isn't read, so instructions don't pile up over sessions.
  const common = await readText(join(cwd, "AGENTS.md")).catch(() => null);
  const parts = [common?.trim(), instructions.trim()].filter(Boolean);
  await writeAtomic(join(cwd, fileName), `${parts.join("\n\n")}\n`);
}
