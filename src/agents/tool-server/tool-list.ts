/*
 * Builds the list of tools that a session is shown. Hosted and local tools are merged, then
 * filtered by the session's mode, and for agents that take only texts as enum values the schemas
 * are rewritten last. The rewriting works on copies, so the tools' own schemas keep their enums
 * for other sessions.
 */
import { isRecord } from "../../core/payloads/fields.ts";
import { UP_FRONT_META } from "../../studio/tool-table.ts";
import { asList, asRecord, asText } from "../runtimes/loosely.ts";
import { isToolAllowedInMode } from "../runtimes/tool-permission.ts";
import type { LocalTool, ToolContext } from "./tool-contract.ts";

/**
 * What stands under these keys is data and not a schema. Walked like the rest, a default of {
 * enum: [1] } would lose its enum and gain a description.
 */
const KEPT_AS_IT_IS = new Set(["enum", "const", "default", "examples"]);

/** The tools that a session sees: the hosted ones, and this computer's in place of their like. */
export function listTools(hosted: unknown, local: LocalTool[], ctx: ToolContext): unknown[] {
  const names = new Set(local.map(({ name }) => name));
  const others = asList(hosted).filter((tool) => !names.has(asText(asRecord(tool).name)));
  const own = local.map(({ name, description, inputSchema, upFront = false }) => {
    const isUpFront = typeof upFront === "function" ? upFront(ctx) : upFront;
    return { name, description, inputSchema, ...(isUpFront && { _meta: UP_FRONT_META }) };
  });
  const allowed = [...others, ...own].filter((tool) =>
    isToolAllowedInMode(asText(asRecord(tool).name), ctx.mode),
  );
  if (!ctx.textEnums) return allowed;
  return allowed.map((tool) => {
    const { inputSchema } = asRecord(tool);
    return inputSchema ? { ...asRecord(tool), inputSchema: textEnumsOnly(inputSchema) } : tool;
  });
}

/** Says in words what values there are, where they aren't all texts. */
export function textEnumsOnly(schema: unknown): unknown {
  if (Array.isArray(schema)) return schema.map(textEnumsOnly);
  if (!isRecord(schema)) return schema;
  const walked = Object.fromEntries(
    Object.entries(schema).map(([key, value]) => [
      key,
      KEPT_AS_IT_IS.has(key) ? value : textEnumsOnly(value),
    ]),
  );
  const { enum: values, ...others } = walked;
  // An enum of texts stays. Otherwise it moves into the description: "Size" with the enum [1, 2]
  // becomes "Size One of: 1, 2."
  if (!Array.isArray(values) || values.every((value) => asText(value) !== "")) return walked;
  const choices = `One of: ${values.map(inWords).join(", ")}.`;
  return {
    ...others,
    description: [asText(others.description), choices].filter(Boolean).join(" "),
  };
}

function inWords(value: unknown): string {
  if (value === "") return '""';
  return typeof value === "object" && value !== null ? JSON.stringify(value) : String(value);
}
