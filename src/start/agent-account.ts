/*
 * Opens the creator's generation account to agents along two paths that share one service: a set
 * of operations for their tools, and a command for their shell that the agent link answers.
 * Starting it subscribes to the account's status at once, to pick default models after a
 * connection, and returns without waiting. The shell command comes later, when the caller runs the
 * returned serve with the local server.
 */
import type { agentSettings } from "../agents/host/agent-settings.ts";
import { pickConnectedMakerDefaults } from "../agents/host/generation-settings.ts";
import type { LocalMcpServer } from "../agents/tool-server/mcp-server.ts";
import { faultMessage, scoped } from "../core/log.ts";
import {
  DreaminaAgentLink,
  dreaminaShimFolder,
  installDreaminaShim,
} from "../generation/dreamina/agent-link.ts";
import { dreaminaGenerator } from "../generation/dreamina/generator.ts";
import type { DreaminaOperations } from "../generation/dreamina/operations.ts";
import { dreaminaValue } from "../generation/picks.ts";
import { folder } from "../platform/identity.ts";
import { appNode } from "../shell/app-tools.ts";
import type { Dreamina } from "./dreamina.ts";

const log = scoped("agents");
const say = (line: string) => log.info(`dreamina: ${line}`);

type Settings = Pick<ReturnType<typeof agentSettings>, "generationModels" | "confirmations">;
type Needs = {
  dreamina: Dreamina;
  settings: Settings;
  /** The skill for the account has come, changed or gone. */
  skillChanged(): void;
};

/** Lets agents use the creator's own generation account, by their tools and in their shell. */
export function startAgentAccount({ dreamina, settings, skillChanged }: Needs) {
  const { service, begun } = dreamina;
  const { generationModels, confirmations } = settings;
  pickModelsOnceConnected(service, generationModels);
  const operations: DreaminaOperations = {
    ...dreaminaGenerator(service.run),
    state: service.state,
    models: service.models,
    voices: service.voices,
    canvas: service.canvasFor,
    signInLost: service.signInLost,
    // Asks the settings at each call instead of once at the start, so a changed choice on spending
    // credits counts without a restart.
    spending: async () => (await confirmations.get()).spendCredits,
  };

  const userData = folder("userData");
  const link = new DreaminaAgentLink({ userData, service, skillChanged, log: say });
  const node = appNode();

  /** Answers what the command in their shell asks, from the first page on. */
  async function serve(server: LocalMcpServer, running: (sessionId: string) => boolean) {
    if (!node) return; // nothing would run it
    // Stands outside the try: a rejection here reaches the caller of serve, while a fault in the
    // steps below ends in a warning.
    await begun;
    try {
      await installDreaminaShim(userData, node);
      // The link's start takes this gate, so the gate has to be made first. Its callbacks reach
      // for the link only when they are called.
      const gate = server.serveDreamina({
        region: () => link.region(),
        where: (projectId) => link.where(projectId),
        signIn: () => link.signIn(),
        running,
      });
      await link.start(gate);
    } catch (error) {
      log.warn(`dreamina-canvas for agents not installed: ${faultMessage(error)}`);
    }
  }

  return {
    operations,
    /** Where the command lies, or will. */
    ...(node && { frontBin: dreaminaShimFolder(userData) }),
    isInstalled: () => link.installed(),
    skill: () => link.skill(),
    serve,
  };
}

/** Who has just connected an account may want to use it at once. */
function pickModelsOnceConnected(
  service: Dreamina["service"],
  models: Settings["generationModels"],
) {
  let before = "";
  service.subscribe(({ status, account }) => {
    // Only the step into a connection counts. "signing-in" followed by "connected" picks models; a
    // second "connected" doesn't, because the status before it was "connected" already, so later
    // choices of the creator stay.
    const hasJustConnected =
      status === "connected" && (before === "installing" || before === "signing-in");
    // Has to come before the return below, or statuses such as "signing-in" would never be
    // remembered and no connection would be noticed.
    before = status;
    if (!hasJustConnected) return;
    pickConnectedMakerDefaults({
      models,
      list: service.models,
      value: dreaminaValue,
      ...(account?.vip !== undefined && { hasPaidAccess: account.vip }),
    }).catch((error) => say(`could not pick default models: ${faultMessage(error)}`));
  });
}
