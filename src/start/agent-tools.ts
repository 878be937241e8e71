/*
 * Puts together what answers an agent's tool calls, then starts the local MCP server that agents
 * reach it through. Calls to the editor go through `editors`, which wraps the tool hosts with
 * checkpoints, `hosted` reaches the site's endpoint, and `upstream` joins the two. Kits are
 * functions from one shared `kitNeeds` object to a list of tools, so that object has to be
 * complete before they run. Hence the order: job runner, `kitNeeds`, computer use, tools, server,
 * and listening last. The caller gets back the handles with which it later drops, cancels and
 * closes things.
 */
import { join } from "node:path";
import type { SkillsService } from "../agents/host/skill-services.ts";
import type { SkillTaint } from "../agents/host/skill-taint.ts";
import { wrapSkillTaintTracking } from "../agents/host/skill-taint-tracking.ts";
import { agentsFolder } from "../agents/runtimes/agent-paths.ts";
import { accountSegment } from "../agents/runtimes/workspaces.ts";
import { checkpointsBeforeTurns } from "../agents/tool-server/checkpoints-before-turns.ts";
import { EditorToolHosts } from "../agents/tool-server/editor-tool-hosts.ts";
import { createEditorUpstream } from "../agents/tool-server/editor-upstream.ts";
import { forwardTo } from "../agents/tool-server/forward-tool.ts";
import { createHostedUpstream } from "../agents/tool-server/hosted-upstream.ts";
import { JobLanding } from "../agents/tool-server/job-landing.ts";
import { LocalMcpServer } from "../agents/tool-server/mcp-server.ts";
import { openToolHostWindow } from "../agents/tool-server/tool-host-window.ts";
import { scoped } from "../core/log.ts";
import { pageLocale } from "../core/navigation.ts";
import { SITE_ORIGIN } from "../core/origins.ts";
import { onShutdown } from "../core/shutdown.ts";
import { generationReferences } from "../generation/generation-hooks.ts";
import type { GenerationNeeds } from "../generation/generation-needs.ts";
import { beatKit } from "../kits/beats/beat-tool.ts";
import { bodyKit } from "../kits/bodies/body-tool.ts";
import { fileTools } from "../kits/files/file-tools.ts";
import { footageTools } from "../kits/footage/footage-tools.ts";
import { graphicTools } from "../kits/graphics/graphic-tools.ts";
import type { Kit, KitNeeds } from "../kits/kit.ts";
import { localJobs } from "../kits/media/job-sources.ts";
import { bringInWith } from "../kits/media/landed-files.ts";
import { modelGate } from "../kits/media/model-gate.ts";
import { resolveProjectMediaRefs } from "../kits/media/project-refs.ts";
import { startJobRunner } from "../kits/media/running-jobs.ts";
import { pageTools } from "../kits/pages/page-tools.ts";
import { peopleKit } from "../kits/people/people-tool.ts";
import { separationKit } from "../kits/separation/separation-tools.ts";
import { externalSkillTools } from "../kits/skills/outside-skill-tools.ts";
import { skillTools } from "../kits/skills/skill-tools.ts";
import { soundKit } from "../kits/sound/sound-tools.ts";
import { assetTools } from "../kits/vision/asset-tools.ts";
import { qualityKit } from "../kits/vision/improve-video.ts";
import { matteJobs } from "../kits/vision/matte-jobs.ts";
import { visionKit } from "../kits/vision/vision-tools.ts";
import { watchTools } from "../kits/watch/watch-tools.ts";
import { webTools } from "../kits/web/web-tools.ts";
import { FEATURE_MODELS, type Feature } from "../models/features.ts";
import { scratchFolder } from "../platform/files/scratch-folder.ts";
import { ffmpegPath, ffprobePath, speechProgramPaths } from "../shell/app-tools.ts";
import { getMainWindow, pageBridge } from "../shell/main-window.ts";
import { V3_TOOL_IDS } from "../studio/tool-table.ts";
import type { Analyses } from "./analyses.ts";
import type { Browsing } from "./browsing.ts";
import { startComputerUse } from "./computer-use.ts";
import type { Models } from "./models.ts";
import type { Site } from "./site.ts";
import type { Skills } from "./skills.ts";
import type { StudioStorage } from "./storage.ts";

/** In the order in which agents see their tools. Those for other applications need more than kits have. */
const kitsWith = (otherApplications: Kit): Kit[] => [
  pageTools,
  skillTools,
  externalSkillTools,
  assetTools,
  webTools,
  otherApplications,
  watchTools,
  graphicTools,
  footageTools,
  fileTools,
  separationKit,
  soundKit,
  visionKit,
  qualityKit,
  beatKit,
  peopleKit,
  bodyKit,
];

const log = scoped("agents");

/**
 * What has to be running before the agents' tools can start. The needs of the agents' host extend
 * this type, so a part added here must be supplied there too.
 */
export type ToolNeeds = {
  site: Site;
  skills: Skills;
  storage: StudioStorage;
  models: Models;
  analyses: Analyses;
  browsing: Browsing;
  /** Frees all that is held for a page. */
  releaseOwned(pageId: number): void;
};

/** What the tools have of the agents' host, which is made after them. */
type HostCalls = Pick<GenerationNeeds, "dreamina" | "models" | "forget" | "ownGeneration"> & {
  /** When the turn that a session is in began, or the last one ended; null before the first. */
  turnOf(sessionId: string): number | null;
  imported(sessionId: string, media: unknown[]): void;
  /** The folder name of the signed-in account, or of the last one while nobody knows. */
  account(): Promise<string>;
  /**
   * One object for the whole host: computer use and the wrapper around each tool get this same
   * instance, so what one of them notes the others can see.
   */
  skillTaint: SkillTaint;
  /** What agents find in their workspaces. */
  workspaceSkills: SkillsService;
};

/** Starts the server at which agents call the studio's tools, with all that answers them. */
export async function startAgentTools(
  { site, skills, storage, models, analyses, browsing, releaseOwned }: ToolNeeds,
  host: HostCalls,
) {
  const { projects } = storage;
  const own = (name: string) => join(agentsFolder(), name);
  const toolHosts = new EditorToolHosts({
    // Bridge and locale are read when a project's window is opened, not when the hosts are made,
    // so a later window gets the values of that moment.
    open: (projectId) =>
      openToolHostWindow(projectId, {
        bridge: pageBridge(),
        locale: pageLocale(getMainWindow()?.page.getURL()),
      }),
    gone: releaseOwned,
  });
  // Upstream, landing and kits get this wrapper and not `toolHosts` itself; a call made on the
  // bare hosts would go past the checkpoints. The bare hosts are returned for dropping and
  // closing.
  const editors = checkpointsBeforeTurns(toolHosts, {
    turnOf: host.turnOf,
    keep: (projectId, turnAt) => projects.checkpoint(projectId, turnAt),
    log: log.warn,
  });
  const hosted = createHostedUpstream({
    endpoint: `${SITE_ORIGIN}/api/studio/mcp`,
    fetch: site.appRule.fetch,
  });
  // The kits' `forward` goes through this joined upstream, while their `forwardToSite` goes to
  // `hosted` alone and so never reaches an editor.
  const upstream = createEditorUpstream(editors, hosted);
  // Awaited because `kitNeeds` takes `running.jobs` below. Its file is separate from the
  // `jobs.json` of `landing`, so the two don't overwrite each other.
  const running = await startJobRunner({ file: own("local-jobs.json"), log });
  const landing = new JobLanding({
    editors,
    site: site.appRule.fetch,
    origin: SITE_ORIGIN,
    storePath: own("jobs.json"),
    log,
  });
  // Not awaited, so the server can start while the stored jobs are still being read.
  void landing.load();
  onShutdown("agent-jobs", () => landing.stop());

  const kitNeeds: KitNeeds = {
    editors,
    forward: forwardTo(upstream),
    forwardToSite: forwardTo(hosted),
    site: site.appRule.fetch,
    origin: SITE_ORIGIN,
    jobs: running.jobs,
    projectFolder: storage.projectFolder,
    projectDataFolder: storage.projectDataFolder,
    // The id is made into one plain folder name first: `a/b.c` becomes `a_b_c`, so separators and
    // dots in an id can't lead out of `media`.
    folderlessMediaDir: (projectId) => join(own("media"), safeName(projectId)),
    agentRendersDir: (projectId) => join(own("graphics"), safeName(projectId)),
    registerMedia: storage.registerMedia,
    pathForSig: storage.pathForSig,
    bringIn: bringInWith(() => tools.find(({ name }) => name === "import_media")),
    imported: host.imported,
    skills: {
      ...skills,
      externalSkills: skills.external,
      async keptDir() {
        const account = await host.account();
        // `accountSegment(null)` is the segment that stands for no account. Getting it here means
        // there is no account to keep skills for, so the answer is null and not a folder. It is
        // asked on each call, since the account can change while the studio runs.
        return account === accountSegment(null) ? null : join(own("account-skills"), account);
      },
    },
    outsideSkills: {
      installed: skills.external,
      inspections: skills.inspections,
      workspaceSkills: host.workspaceSkills,
    },
    workFolders: storage.workFolders,
    ffmpeg: ffmpegPath,
    ffprobe: ffprobePath,
    lanes: models.lanes,
    modelStore: site.modelStore,
    ...analyses,
    // Each kit gets its own scratch folder: kit `sound` works under `tavren-sound`.
    scratch: (kit, name) => scratchFolder(`tavren-${kit}`, name),
    log,
  };
  // Passes a function and not a list, so that what a feature needs is worked out when the gate
  // asks.
  const gate = modelGate(site.modelStore, {
    modelsFor: (feature) => missingModels(models, feature),
  });
  // Until this line runs, the browser resolves asset paths to an empty list. It can't be done
  // sooner, because the resolver needs `kitNeeds`.
  browsing.bindAssetPathResolver((...asked) => resolveProjectMediaRefs(kitNeeds, ...asked));
  // Has to come before the kits run: the kit for other applications ignores its argument and reads
  // `computer.tools` at once.
  const computer = startComputerUse(kitNeeds, {
    storage,
    skillTaint: host.skillTaint,
    managedBrowserPids: browsing.managedBrowserPids,
  });
  // `flatMap` keeps the order of `kitsWith`, which is the order agents see. `bringIn` in
  // `kitNeeds` looks up `import_media` in this constant, so no kit may call that lookup while it
  // is still making its tools: the name isn't set until this line is done.
  const tools = kitsWith(() => computer.tools).flatMap((kit) => kit(kitNeeds));
  // `host` is spread last, so where both objects have a key, such as `imported`, the host's value
  // is used.
  const generationDeps: GenerationNeeds = { ...kitNeeds, ...host };
  const hooks = generationReferences(generationDeps);
  onShutdown("generations", hooks.end);
  // The return value isn't used; the same tool objects go on to the server below.
  for (const tool of tools) wrapSkillTaintTracking(tool, host.skillTaint);
  // `kitNeeds` holds a reference to this same collection, so kits also see the names that are
  // added here after they were made.
  for (const id of [...V3_TOOL_IDS, ...tools.map(({ name }) => name)]) skills.appToolIds.add(id);
  const server = new LocalMcpServer({
    upstream,
    log,
    tools,
    landing,
    hooks,
    jobs: localJobs([running.jobs.source(), matteJobs(models.lanes.models), gate.jobs]),
    modelGate: gate,
  });
  // Last on purpose: no call can come in before tools, hooks and gate are in place. If listening
  // fails, the error goes to the caller and no handles are returned.
  await server.listen();
  return { server, toolHosts, landing, computer, jobs: running.jobs, endJobs: running.end };
}

/** The packages that a feature still needs here. Speech is recognised by programs of its own. */
function missingModels({ lanes }: Models, feature: Feature): string[] {
  // Speech takes its list straight from `FEATURE_MODELS` and doesn't ask the lanes. Without the
  // speech programs the list is empty.
  if (feature === "speech") return speechProgramPaths() ? FEATURE_MODELS.speech : [];
  // A feature may need models of both lanes, so the lists are joined, those of `lanes.models`
  // first.
  return [...lanes.models.modelsFor(feature), ...lanes.video.modelsFor(feature)];
}

/** A project's id as the name of a folder. */
const safeName = (projectId: string) => projectId.replace(/[^A-Za-z0-9_-]/g, "_");
