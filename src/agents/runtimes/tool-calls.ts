/*
 * Builds one lasting record of a tool call from the partial reports that agents send about it.
 * Each report is laid over the known record: name, kind, text, pictures, input and output are
 * taken from the report where it has them and from the record where it doesn't. The name is then
 * brought to the usual form, and only after that is a missing kind derived from it. Nothing is
 * stored here; the caller keeps the record and passes it in with the next report.
 */
import { asList, asRecord, asText } from "./loosely.ts";
import type { ToolCallRecord, ToolCallStatus, ToolImage } from "./records.ts";
import { tavrenToolFromJoined } from "./tool-permission.ts";

const MAX_TOOL_IMAGES = 8;
const MAX_TOOL_IMAGE_CHARS = 6_000_000;
const NO_TITLE = "tool";
const STATUSES = new Set(["pending", "in_progress", "completed", "failed"]);

/**
 * Names are in lower case here, as the lookup lowers what it is given.
 */
const TOOL_KIND_BY_NAME = new Map<string, string>(
  Object.entries({
    read: "read readfile read_file viewimage view_image view_file",
    edit: "edit editfile edit_file write writefile write_file multiedit notebookedit",
    execute: "bash shell exec_command run_command",
    search: "grep glob search toolsearch",
    fetch: "webfetch websearch",
  }).flatMap(([kind, names]) => names.split(" ").map((name) => [name, kind] as const)),
);

type Report = Record<string, unknown>;

/** What is known of a tool call after an agent's next report on it. */
export function mergeToolUpdate(known: ToolCallRecord | undefined, report: Report): ToolCallRecord {
  // An empty name counts as not reported, so it can't erase a known one.
  const name = toolNameOf(report) || known?.name;
  const kind = asText(report.kind) || known?.kind;
  // New text replaces the old and isn't added to it. The raw output is used only where the content
  // has no text.
  const text = toolContentText(report) ?? rawOutputText(report) ?? known?.text;
  const reported = toolContentImages(report);
  const images = reported.length > 0 ? reported : known?.images;
  const input = report.rawInput ?? known?.input;
  const output = report.rawOutput ?? known?.output;
  const call = withTavrenName({
    toolCallId: asText(report.toolCallId),
    title: asText(report.title) || known?.title || name || NO_TITLE,
    status: statusOf(report) ?? known?.status ?? "pending",
    ...(name && { name }),
    ...(input !== undefined && { input }),
    ...(output !== undefined && { output }),
    ...(text !== undefined && { text }),
    ...(images && { images }),
  });
  // This waits for the corrected name. A call named Bash with the kind "other" becomes "execute"
  // here.
  const kindToTell = kindOf(kind, call.name);
  if (kindToTell) call.kind = kindToTell;
  return call;
}

/** The arguments of a call to a tool server, where the agent reports the whole call as its input. */
export function serverCallOf(call: ToolCallRecord) {
  const { server, tool, arguments: args } = asRecord(call.input);
  const [serverName, toolName] = [asText(server).trim(), asText(tool).trim()];
  if (!serverName || !toolName) return null;
  const name = `mcp__${serverName}__${toolName}`;
  // For server s and tool t, a call without a name is recognised by the titles "tool", "mcp.s.t",
  // "s: t" or "mcp__s__t". A call with another name is not one, even if its input happens to have
  // both fields.
  const titles = [NO_TITLE, `mcp.${serverName}.${toolName}`, `${serverName}: ${toolName}`, name];
  const isCall = call.name === name || (!call.name && titles.includes(call.title));
  return isCall ? { name, args } : null;
}

/** Writes the name of a server's tool in the usual way, where the agent writes it in another. */
function withTavrenName(call: ToolCallRecord): ToolCallRecord {
  // Without a name the title may hold it: "Run mcp_tavren_look" leads to mcp__tavren__look.
  const joined = call.name ?? /^Run ([\w-]+)$/.exec(call.title)?.[1] ?? "";
  const name = serverCallOf(call)?.name ?? tavrenToolFromJoined(joined);
  return name ? { ...call, name } : call;
}

function toolNameOf(report: Report): string {
  if (asText(report.name)) return asText(report.name);
  // One runtime reports it under a key of its vendor's domain.
  const meta = Object.entries(asRecord(report._meta));
  return asText(meta.find(([key]) => key.endsWith("/toolName"))?.[1]).trim();
}

function kindOf(kind: string | undefined, name = ""): string | undefined {
  // "other" says nothing, so the name decides first; it is kept only where the name is unknown as
  // well.
  if (kind && kind !== "other") return kind;
  return TOOL_KIND_BY_NAME.get(name.trim().toLowerCase()) ?? kind;
}

function statusOf({ status }: Report): ToolCallStatus | undefined {
  // An unknown status is dropped, and the call keeps the one it had.
  return STATUSES.has(asText(status)) ? (status as ToolCallStatus) : undefined;
}

function toolContentText({ content }: Report): string | undefined {
  const texts = asList(content)
    .map(asRecord)
    .map((entry) => {
      // A diff is told by its path and the whole new text; the old text is left out.
      if (entry.type === "diff") return `--- ${asText(entry.path)}\n${asText(entry.newText)}`;
      return entry.type === "content" ? contentText(entry.content) : "";
    });
  return joined(texts);
}

function rawOutputText({ rawOutput }: Report): string | undefined {
  return joined(rawOutputBlocks(rawOutput).map(contentText));
}

/**
 * Gives undefined and not an empty string, because the merge falls back to earlier text only on a
 * missing value.
 */
const joined = (texts: string[]) => texts.filter(Boolean).join("\n") || undefined;

export function contentText(block: unknown): string {
  const { type, text } = asRecord(block);
  return type === "text" ? asText(text) : "";
}

function rawOutputBlocks(rawOutput: unknown): unknown[] {
  const { content, result } = asRecord(rawOutput);
  // The blocks lie either directly under content or one level down, under result.
  return asList(Array.isArray(content) ? content : asRecord(result).content);
}

function toolContentImages({ content, rawOutput }: Report): ToolImage[] {
  const entries = asList(content).map(asRecord);
  const shown = entries.flatMap((entry) =>
    entry.type === "content" ? imagesIn([entry.content]) : [],
  );
  // The raw output is looked at only when the content shows no picture, so one reported in both
  // places isn't shown twice.
  const images = shown.length > 0 ? shown : imagesIn(rawOutputBlocks(rawOutput));
  return images.slice(0, MAX_TOOL_IMAGES);
}

function imagesIn(blocks: unknown[]): ToolImage[] {
  return blocks.map(asRecord).flatMap(({ type, data, mimeType }) => {
    const isImage = type === "image" && asText(mimeType).startsWith("image/");
    // A picture over the limit is left out whole, since a shortened one couldn't be decoded.
    const fits = typeof data === "string" && data.length <= MAX_TOOL_IMAGE_CHARS;
    return isImage && fits ? [{ data, mimeType: asText(mimeType) }] : [];
  });
}
