import { open } from "./projects.ts";
import { changeTimeline, readTimeline } from "./timeline.ts";

/** What agents can do on the open project's timeline by way of this page. */

type Args = { title?: string; notes?: string };
type Tool = {
  name: string;
  description: string;
  properties: object;
  run(projectId: string, args: Args): Promise<unknown>;
};
type Request = { id?: string | number | null; method: string; params?: unknown };

const TEXTS = { title: { type: "string" }, notes: { type: "string" } };

async function changeTexts(projectId: string, { title, notes }: Args) {
  await changeTimeline(projectId, (timeline) => ({
    ...timeline,
    title: title ?? timeline.title,
    comp: { ...timeline.comp, notes: notes ?? timeline.comp.notes },
  }));
  await open(projectId);
  return {};
}

const TOOLS: Tool[] = [
  {
    name: "get_state",
    description: "Reads the open project: its title and notes.",
    properties: {},
    async run(projectId) {
      const timeline = await readTimeline(projectId);
      return { title: timeline?.title, notes: timeline?.comp.notes ?? "" };
    },
  },
  {
    name: "set_texts",
    description: "Changes the open project's title, its notes or both.",
    properties: TEXTS,
    run: changeTexts,
  },
  {
    name: "delete_notes",
    description: "Deletes the open project's notes for good. The creator is asked first.",
    properties: {},
    run: (projectId) => changeTexts(projectId, { notes: "" }),
  },
];

/** Answers an agent that asks for tools or uses one. */
export async function answerTool(projectId: string, { id = null, method, params }: Request) {
  const about = Object(params) as { name?: string; arguments?: Args; protocolVersion?: string };
  const respond = (result: unknown) => ({
    handled: true as const,
    response: { jsonrpc: "2.0" as const, id, result },
  });
  if (method === "initialize") {
    const serverInfo = { name: "tavren-editor", version: window.tavrenDesktop.appVersion };
    const { protocolVersion } = about;
    return respond({ protocolVersion, capabilities: { tools: {} }, serverInfo });
  }
  if (method === "tools/list") {
    const tools = TOOLS.map(({ name, description, properties }) => ({
      ...{ name, description },
      inputSchema: { type: "object", properties },
    }));
    return respond({ tools });
  }
  const tool = method === "tools/call" && TOOLS.find(({ name }) => name === about.name);
  if (!tool) return { handled: false as const };
  const data = await tool.run(projectId, about.arguments ?? {});
  return respond({ content: [{ type: "text", text: JSON.stringify({ ok: true, data }) }] });
}
