import { ASSET_TOOLS } from "./tool-schemas/assets.ts";
import type { Schema, ToolSchema } from "./tool-schemas/builders.ts";
import { GENERATION_TOOLS } from "./tool-schemas/generation.ts";
import { published } from "./tool-schemas/published.ts";
import { SESSION_TOOLS } from "./tool-schemas/session.ts";

// Load this module only when somebody asks for a tool: it would hold up the start.

/** What agents are told of each studio tool. */
export const V3_TOOL_SCHEMAS: Readonly<Record<string, ToolSchema>> = {
  ...ASSET_TOOLS,
  ...GENERATION_TOOLS,
  ...SESSION_TOOLS,
};

export type PublishedTool = { readonly description: string; readonly inputSchema: Schema };

const PUBLISHED = new Map<string, PublishedTool>();

/** A tool as agents get it: always the same record, which nobody changes. */
export function publishedToolSchema(id: string): PublishedTool | undefined {
  const known = PUBLISHED.get(id);
  if (known || !Object.hasOwn(V3_TOOL_SCHEMAS, id)) return known;
  const { description, inputSchema } = V3_TOOL_SCHEMAS[id] as ToolSchema;
  const tool = { description, inputSchema: published(inputSchema) };
  PUBLISHED.set(id, tool);
  return tool;
}
