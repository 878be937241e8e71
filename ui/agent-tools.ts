/*
 * Answers an agent's JSON-RPC requests about one project from inside the page. `answerTool` goes
 * through the handshake, the release, this computer's own questions and the list of tools before
 * it looks for a tool to run. Tools and questions are looked up by name in two tables, and what
 * they return is wrapped as the protocol wants it. `handled: false` hands a request back to the
 * caller. After a tool that can change the project, the page is refreshed before the agent gets
 * its answer.
 */
import { V3_TOOLS, v3ToolCanMutate } from "../src/studio/tool-table.ts";
import {
  addClips,
  readClips,
  setClipProperties,
  setKeyframes,
  swapClipMedia,
} from "./clip-tools.ts";
import { mountCodeStage, placeGraphics } from "./live-clips.ts";
import { cutDrawer } from "./load.ts";
import { findMedia, registerMedia, takeLut } from "./media-tools.ts";
import { selectObjects } from "./select-objects.ts";
import { waitJobs } from "./site-jobs.ts";
import { changesStored, changeTimeline, readTimeline } from "./timeline.ts";

type Request = { id?: string | number | null; method: string; params?: unknown };
type Args = { action?: string; title?: string; items?: { text?: string }[] };
/** What an agent passes is as the tool's schema has it. */
type Answers = Record<string, { run(projectId: string, args: object): Promise<unknown> }["run"]>;

const NOTES_ID = "notes";

/** What a page does that shows the project, too. */
type Editor = {
  /** Stores what the creator has written. */
  save(): Promise<unknown>;
  /** Shows the project as it is now, if it is still open. */
  refresh(projectId: string): Promise<unknown>;
};

/**
 * A text that is left out stays as it was, while an empty one counts as given, since `??` passes
 * over just null and undefined. That is how a delete can empty the notes and keep the title.
 */
async function change(projectId: string, texts: { title?: string; notes?: string }) {
  await changeTimeline(projectId, (timeline) => ({
    ...timeline,
    title: texts.title ?? timeline.title,
    comp: { ...timeline.comp, notes: texts.notes ?? timeline.comp.notes },
  }));
  return {};
}

/**
 * A project without a stored timeline still gets its one text, with nothing in it.
 */
async function readState(projectId: string) {
  const timeline = await readTimeline(projectId);
  const texts = [{ id: NOTES_ID, text: timeline?.comp.notes ?? "" }];
  return { id: projectId, title: timeline?.title, ...(await readClips(projectId)), texts };
}

/** The studio tools that this page can do something with: a project has its notes as its text. */
const TOOLS: Answers = {
  get_state: readState,
  // The last item wins: of two texts, the second becomes the notes. With no items the text is
  // undefined, and `change` keeps the old notes.
  set_texts: (projectId, { items }: Args) => change(projectId, { notes: items?.at(-1)?.text }),
  // Deleting empties the notes and keeps the project. Any action but these two just reads the
  // state.
  async manage_project(projectId, { action, title }: Args) {
    if (action === "rename") return change(projectId, { title });
    if (action === "delete") return change(projectId, { notes: "" });
    return readState(projectId);
  },
  register_media: registerMedia,
  add_clips: addClips,
  set_clip_properties: setClipProperties,
  wait_jobs: waitJobs,
  set_keyframes: setKeyframes,
  swap_clip_media: swapClipMedia,
  select_objects: selectObjects,
  mount_code_stage: mountCodeStage,
  place_graphics: placeGraphics,
  inspect_timeline: async (projectId, args) => (await cutDrawer()).inspect(projectId, args),
};

/** What the tools of this computer ask besides. */
const QUESTIONS: Answers = {
  "tavren/media": findMedia,
  "tavren/lut": takeLut,
  "tavren/render": async (projectId, args) => (await cutDrawer()).render(projectId, args),
  "tavren/edit-style": async (projectId) => ({ editStyle: await readState(projectId) }),
};

/** Answers an agent that asks for tools or uses one. */
export async function answerTool(
  projectId: string,
  { id = null, method, params }: Request,
  editor?: Editor,
) {
  // `Object` turns missing params into an empty object, so that the fields can be read without a
  // check.
  const about = Object(params) as { name?: string; arguments?: Args; protocolVersion?: string };
  const respond = (result: unknown) => ({
    handled: true as const,
    response: { jsonrpc: "2.0" as const, id, result },
  });
  const say = (text: string, isError = false, images: string[] = []) => {
    const pictures = images.map((data) => ({ type: "image", data, mimeType: "image/jpeg" }));
    const content = [{ type: "text", text }, ...pictures];
    // Spreading `false` adds nothing, so `isError` is there just when it is true.
    return respond({ content, ...(isError && { isError }) });
  };

  if (method === "initialize") {
    const serverInfo = { name: "tavren-editor", version: window.tavrenDesktop.appVersion };
    const { protocolVersion } = about;
    // The agent gets back the protocol version that it named itself.
    return respond({ protocolVersion, capabilities: { tools: {} }, serverInfo });
  }
  if (method === "tavren/release") {
    // Saving comes first because it may make changes, and the next line waits until those are
    // stored.
    await editor?.save();
    await changesStored();
    return respond({});
  }
  const question = QUESTIONS[method];
  if (question) return respond(await question(projectId, Object(params)));
  if (method === "tools/list") {
    const { publishedTools } = await import("../src/studio/tool-schemas.ts");
    return respond({ tools: publishedTools() });
  }
  // This is false for another method and undefined for an unknown name. Both are handed back.
  const tool = method === "tools/call" && V3_TOOLS.find((one) => one.id === about.name);
  if (!tool) return { handled: false as const };
  const run = TOOLS[tool.id];
  if (run) {
    // Pictures travel as content of their own, so they are taken out before the rest becomes JSON
    // text. `Object` allows for a tool that returns nothing.
    const { images, ...data } = Object(await run(projectId, about.arguments ?? {}));
    // `wait_jobs` refreshes the page whatever the tool table says of it.
    if (v3ToolCanMutate(tool.id) || run === waitJobs) await editor?.refresh(projectId);
    return say(JSON.stringify({ ok: true, data }), false, images);
  }
  if (tool.answeredBy) return { handled: false as const }; // the site can
  // Told as a tool's result and not as a protocol error, so the agent can read why and go on.
  return say(`not_here: the plain page has no ${tool.id}. Nothing was changed.`, true);
}
