import type { LocalMcpServer } from "./agents/host/mcp-server.ts";
import type { Kit, KitNeeds } from "./kits/kit.ts";
import { localJobs } from "./kits/media/job-sources.ts";
import { assetTools } from "./kits/vision/asset-tools.ts";

/** In the order in which agents see their tools. */
const KITS: Kit[] = [assetTools];

type ServerNeeds = ConstructorParameters<typeof LocalMcpServer>[0];

/** What this computer itself can do for agents, for the server that they call. */
export function agentKits(
  needs: KitNeeds,
): Pick<ServerNeeds, "tools" | "jobs" | "modelGate" | "hooks"> {
  return {
    tools: KITS.flatMap((kit) => kit(needs)),
    jobs: localJobs([needs.jobs.source()]),
  };
}
