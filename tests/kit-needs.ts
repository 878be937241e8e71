import assert from "node:assert/strict";
import { rmSync } from "node:fs";
import { copyFile, mkdir } from "node:fs/promises";
import { basename, join } from "node:path";
import { rpcResult, textResult } from "../src/agents/tool-server/json-rpc.ts";
import type { LocalTool, ToolContext } from "../src/agents/tool-server/tool-contract.ts";
import type { KitNeeds } from "../src/kits/kit.ts";
import { bringInWith } from "../src/kits/media/landed-files.ts";
import { LocalJobRunner } from "../src/kits/media/local-job-runner.ts";
import { scratchFolder } from "../src/platform/files/scratch-folder.ts";

type Answers = Record<string, (args: Record<string, unknown>) => unknown>;
type More = Partial<KitNeeds> & {
  /** What the project's editor answers, by the name of a tool or of another question. */
  editor?: Answers;
  importMedia?: LocalTool;
};

/**
 * What kits have from the studio, as far as a test says: whatever else a tool asks for fails. `asked`
 * lists what reached the editor.
 */
export function kitNeeds({ editor = {}, importMedia, ...more }: More = {}) {
  const asked: { name: string; args: Record<string, unknown> }[] = [];
  const notes: string[] = [];
  const note = (line: string) => void notes.push(line);
  const known: Partial<KitNeeds> = {
    editors: {
      async ask(_projectId, request) {
        const params = (request.params ?? {}) as Record<string, unknown>;
        const isTool = request.method === "tools/call";
        const name = isTool ? String(params.name) : request.method;
        const args = (isTool ? params.arguments : params) as Record<string, unknown>;
        const answer = editor[name];
        if (!answer) return { handled: false };
        asked.push({ name, args });
        const result = await answer(args);
        const response = isTool
          ? textResult(request.id, JSON.stringify(result))
          : rpcResult(request.id, result);
        return { handled: true, response };
      },
    },
    jobs: new LocalJobRunner(),
    projectFolder: async () => null,
    projectDataFolder: async () => null,
    pathForSig: async () => null,
    bringIn: bringInWith(() => importMedia),
    imported() {},
    ffmpeg: () => "ffmpeg",
    ffprobe: () => "ffprobe",
    async scratch(kit, name) {
      const folder = await scratchFolder(`tavren-${kit}`, name);
      return {
        path: folder.path,
        [Symbol.asyncDispose]() {
          rmSync(folder.path, { recursive: true }); // at once: whoever still reads in it fails
          return folder[Symbol.asyncDispose]();
        },
      };
    },
    log: { debug: note, info: note, warn: note, error: note },
    ...more,
  };
  const needs = new Proxy(known as KitNeeds, {
    get: (all, name) => (name in all ? Reflect.get(all, name) : assert.fail(`no ${String(name)}`)),
  });
  return { needs, asked, notes };
}

/** A project's folder in which what tools make lands at once, each file with an asset id. */
export function landingIn(folder: string): Pick<KitNeeds, "projectFolder" | "bringIn"> {
  return {
    projectFolder: async () => folder,
    async bringIn(_ctx, paths) {
      await mkdir(join(folder, "generated"), { recursive: true });
      return Promise.all(
        paths.map(async (path) => {
          const inProject = `generated/${basename(path)}`;
          const place = join(folder, inProject);
          if (place !== path) await copyFile(path, place);
          return { path, inProject, assetId: `asset ${basename(path)}` };
        }),
      );
    },
  };
}

export const toolContext = (more: Partial<ToolContext> = {}): ToolContext => ({
  sessionId: "s1",
  projectId: "p1",
  mode: "edit",
  ...more,
});

/** Calls a kit's tool as an agent would, and reads its answer. */
export async function callTool(
  tools: LocalTool[],
  name: string,
  args: unknown,
  { ctx = toolContext(), signal = new AbortController().signal } = {},
) {
  const tool = tools.find((one) => one.name === name);
  assert.ok(tool, `there is no ${name}`);
  const parts = await tool.call(args, ctx, signal);
  const text = parts.find((part) => part.type === "text")?.text ?? "";
  return { receipt: JSON.parse(text), images: parts.filter((part) => part.type === "image") };
}
