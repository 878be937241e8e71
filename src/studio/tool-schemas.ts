import { ASSET_TOOLS } from "./tool-schemas/assets.ts";
import type { Schema, ToolSchema } from "./tool-schemas/builders.ts";
import { CAPTION_TOOLS } from "./tool-schemas/captions.ts";
import { CLIP_TOOLS } from "./tool-schemas/clips.ts";
import { COMPONENT_TOOLS } from "./tool-schemas/components.ts";
import { GENERATION_TOOLS } from "./tool-schemas/generation.ts";
import { published } from "./tool-schemas/published.ts";
import { SESSION_TOOLS } from "./tool-schemas/session.ts";
import { SPEECH_TOOLS } from "./tool-schemas/speech.ts";
import { STATE_TOOLS } from "./tool-schemas/state.ts";
import { UP_FRONT_META, V3_TOOLS } from "./tool-table.ts";

// Load this module only when somebody asks for a tool: it would hold up the start.

const { rough_cut, ...speech } = SPEECH_TOOLS;
const { apply_component, set_texts, read_brand, ...graphics } = COMPONENT_TOOLS;
const { save_edit_plan, finish_edit, set_confirm_list, ...session } = SESSION_TOOLS;

/** What agents are told of each studio tool, in the order in which they get them. */
export const V3_TOOL_SCHEMAS: Readonly<Record<string, ToolSchema>> = {
  ...STATE_TOOLS,
  ...ASSET_TOOLS,
  ...CLIP_TOOLS,
  rough_cut,
  save_edit_plan,
  finish_edit,
  ...speech,
  ...graphics,
  set_confirm_list,
  apply_component,
  set_texts,
  ...CAPTION_TOOLS,
  read_brand,
  ...GENERATION_TOOLS,
  ...session,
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

const UP_FRONT = new Set(V3_TOOLS.filter(({ upFront }) => upFront).map(({ id }) => id));

/** What an editor page answers when an agent asks for the studio's tools. */
export const publishedTools = () =>
  Object.keys(V3_TOOL_SCHEMAS).map((name) => ({
    name,
    ...publishedToolSchema(name),
    ...(UP_FRONT.has(name) && { _meta: UP_FRONT_META }),
  }));
