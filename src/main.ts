import { ProjectTurns } from "./agents/host/project-turns.ts";
import { projectWorkspaces } from "./agents/host/project-workspaces.ts";
import { workEndedFor } from "./core/running-work.ts";
import { defaultSession } from "./platform/browser/session.ts";
import { watchAccount } from "./shell/telemetry/start-telemetry.ts";
import { createUpdater } from "./shell/updates/updater.ts";
import { startAgents } from "./start/agents.ts";
import { startAnalyses } from "./start/analyses.ts";
import { startBrowsing } from "./start/browsing.ts";
import { clearedWith } from "./start/cleared-with.ts";
import { openDesktop } from "./start/desktop.ts";
import { startDreamina } from "./start/dreamina.ts";
import { startModels } from "./start/models.ts";
import { answerPages } from "./start/page-answers.ts";
import { startPlatform } from "./start/platform.ts";
import { startRendering } from "./start/rendering.ts";
import { startSite } from "./start/site.ts";
import { startSkills } from "./start/skills.ts";
import { startStorage } from "./start/storage.ts";

/**
 * Starts the studio floor by floor. Each gets the ones before it; what it needs of a later one comes as
 * a function, which nobody calls before the first page is there. Whatever has to end names itself to
 * `onShutdown` where it is made, and at quit all of that ends at once.
 */
export async function main() {
  await startPlatform();
  const site = startSite();
  const skills = startSkills(site);
  const storage = startStorage({ skills });
  const account = watchAccount({
    siteFetch: site.appRule.fetch,
    cookies: defaultSession.cookies,
    telemetry: site.telemetry,
    signedIn: () => models.prefetch.resume(),
  });
  const rendering = startRendering({
    site,
    storage,
    mixExport: (...mix) => models.lanes.models.mixExport(...mix),
    workspacesOf: projectWorkspaces(() => agents),
    releaseOwned,
  });
  const browsing = startBrowsing({ storage });
  const updater = createUpdater(defaultSession.fetch);
  const models = await startModels({ site, storage, mayPrefetch: account.isSignedIn });
  const projectTurns = new ProjectTurns({ usePaths: (id) => storage.projects.usePaths(id) });
  answerPages({
    storage,
    models,
    updater,
    projectTurns,
    agentsReady: () => agents !== null,
    projectRemoved: clearedWith({
      workspace: async (id) => agents?.removeWorkspaces(id),
      "external skills": (id) => skills.external.removeForProject(id),
      "browser profile": (id) => browsing.releaseProject(id),
    }),
  });
  const analyses = startAnalyses({ storage, models });
  const dreamina = startDreamina(storage);
  const agents = await startAgents({
    site,
    skills,
    storage,
    models,
    analyses,
    dreamina,
    browsing,
    projectTurns,
    releaseOwned,
  });
  await openDesktop({
    site,
    skills,
    storage,
    account,
    updater,
    models,
    dreamina,
    agents,
    releaseOwned,
  });

  /** Frees everything that is held for one page. */
  function releaseOwned(pageId: number) {
    workEndedFor(pageId, "page");
    storage.media.abortAllFor(pageId);
    models.mediaEngine?.closeAllFor(pageId);
    rendering.exports.abortAllFor(pageId);
    rendering.stages.release(pageId);
  }
}
