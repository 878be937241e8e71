import { tmpdir } from "node:os";
import { join } from "node:path";
import { agentsFolder } from "../agents/runtimes/agent-paths.ts";
import { checkpointsBeforeTurns } from "../agents/tool-server/checkpoints-before-turns.ts";
import { EditorToolHosts } from "../agents/tool-server/editor-tool-hosts.ts";
import { createEditorUpstream } from "../agents/tool-server/editor-upstream.ts";
import { createHostedUpstream } from "../agents/tool-server/hosted-upstream.ts";
import { JobLanding } from "../agents/tool-server/job-landing.ts";
import { LocalMcpServer } from "../agents/tool-server/mcp-server.ts";
import { openToolHostWindow } from "../agents/tool-server/tool-host-window.ts";
import { scoped } from "../core/log.ts";
import { pageLocale } from "../core/navigation.ts";
import { SITE_ORIGIN } from "../core/origins.ts";
import { onShutdown } from "../core/shutdown.ts";
import type { Kit, KitNeeds } from "../kits/kit.ts";
import { localJobs } from "../kits/media/job-sources.ts";
import { startJobRunner } from "../kits/media/running-jobs.ts";
import { assetTools } from "../kits/vision/asset-tools.ts";
import { getMainWindow, pageBridge } from "../shell/main-window.ts";
import type { Site } from "./site.ts";
import type { StudioStorage } from "./storage.ts";

/** In the order in which agents see their tools. */
const KITS: Kit[] = [assetTools];

const log = scoped("agents");

export type ToolNeeds = {
  site: Site;
  storage: StudioStorage;
  /** Frees all that is held for a page. */
  releaseOwned(pageId: number): void;
};

/**
 * Starts the server at which agents call the studio's tools, with all that answers them. `turnOf` tells
 * when the turn that a session is in began, and gives null between turns.
 */
export async function startAgentTools(
  { site, storage, releaseOwned }: ToolNeeds,
  turnOf: (sessionId: string) => number | null,
) {
  const { projects } = storage;
  const own = (name: string) => join(agentsFolder(), name);
  const toolHosts = new EditorToolHosts({
    open: (projectId) =>
      openToolHostWindow(projectId, {
        bridge: pageBridge(),
        locale: pageLocale(getMainWindow()?.page.getURL()),
      }),
    gone: releaseOwned,
  });
  const editors = checkpointsBeforeTurns(toolHosts, {
    turnOf,
    keep: (projectId, turnAt) => projects.checkpoint(projectId, turnAt),
    log: log.warn,
  });
  const hosted = createHostedUpstream({
    endpoint: `${SITE_ORIGIN}/api/studio/mcp`,
    fetch: site.rule.fetch,
  });
  const running = await startJobRunner({ file: own("local-jobs.json"), log });
  const landing = new JobLanding({
    editors,
    site: site.rule.fetch,
    origin: SITE_ORIGIN,
    storePath: own("jobs.json"),
    log,
  });
  void landing.load();
  onShutdown("agent-jobs", () => landing.stop());

  const kitNeeds: KitNeeds = {
    editors,
    jobs: running.jobs,
    projectFolder: storage.projectFolder,
    projectDataFolder: storage.projectDataFolder,
    registerMedia: storage.registerMedia,
    pathForSig: storage.pathForSig,
    scratch: (kit) => join(tmpdir(), `tavren-${kit}`),
    log,
  };
  const server = new LocalMcpServer({
    upstream: createEditorUpstream(editors, hosted),
    log,
    tools: KITS.flatMap((kit) => kit(kitNeeds)),
    landing,
    jobs: localJobs([running.jobs.source()]),
  });
  await server.listen();
  return { server, toolHosts, landing, jobs: running.jobs, endJobs: running.end };
}
