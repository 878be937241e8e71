import { createRequire } from "node:module";
import type { PublishedTool } from "./tool-schemas.ts";

type ToolSchemas = typeof import("./tool-schemas.ts");

const require = createRequire(import.meta.url);

/**
 * A tool that runs on this computer and is described as the studio's tool of that name. What agents
 * are told of all tools is large: it is loaded when one of them first asks.
 */
export function describedTool<Tool extends { name: string }>(
  tool: Tool,
  /** What this computer has to add. */
  extend: (published: PublishedTool | undefined) => PublishedTool | undefined = (one) => one,
): Tool & PublishedTool {
  const published = () => {
    const { publishedToolSchema } = require("./tool-schemas.ts") as ToolSchemas;
    return extend(publishedToolSchema(tool.name));
  };
  return Object.defineProperties(tool as Tool & PublishedTool, {
    description: { enumerable: true, get: () => published()?.description },
    inputSchema: { enumerable: true, get: () => published()?.inputSchema },
  });
}
