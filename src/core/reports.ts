import { application } from "../platform/identity.ts";
import { faultText, scoped } from "./log.ts";

type Client = ReturnType<typeof import("./report-client.ts").startClient>;
type Extra = Record<string, unknown>;

/** Tells worker processes to report as well. */
const REPORTS_ENV = "TAVREN_REPORTS";
const LEAVING_MS = 2000;

const log = scoped("crash-reports");

/** Loading the client takes a while: what is reported meanwhile waits. Missing while reports are off. */
let client: Promise<Client | undefined> | undefined;

/** Reports go out from packaged builds, unless that is switched off or a developer wants them too. */
export function startCrashReports() {
  const wish = process.env.TAVREN_CRASH_REPORTS;
  if (wish !== "0" && (application.isPackaged || wish === "1")) client = startClient();
}

async function startClient(): Promise<Client | undefined> {
  try {
    const started = (await import("./report-client.ts")).startClient();
    process.env[REPORTS_ENV] = "1";
    if (process.env.TAVREN_CRASH_REPORTS_TEST === "1") {
      const system = `${process.platform}-${process.arch}`;
      const message = `tavren-desktop test event (${system}, ${application.version})`;
      started.captureMessage(message, "info");
    }
    return started;
  } catch (error) {
    log.error(`reports are off: ${faultText(error)}`);
    client = undefined;
  }
}

/** The first thing that a worker process does. */
export async function startWorkerReports() {
  if (process.env[REPORTS_ENV] !== "1") return;
  try {
    (await import("./report-client.ts")).startWorkerClient();
  } catch (error) {
    const why = error instanceof Error ? error.message : error;
    process.stderr.write(`reports are off in this process: ${why}\n`);
  }
}

export function reportsOn(): boolean {
  return client !== undefined;
}

/** Puts the account on all later reports, or takes it off them. */
export function reportAs(accountId: string | null) {
  tell((client) => client.getGlobalScope().setUser(accountId ? { id: accountId } : null));
}

/** Reports of one message are grouped. */
export function reportProblem(message: string, extra?: Extra, tags?: Record<string, string>) {
  const fingerprint = [message];
  tell((client) => client.captureMessage(message, { level: "warning", extra, tags, fingerprint }));
}

export function reportFault(error: unknown, where: string, extra?: Extra) {
  tell((client) => client.captureException(error, { tags: { where }, extra }));
}

/** For a fault that ends the application: waits for the report to leave. */
export async function reportFatal(error: unknown, where: string) {
  await tell((client) => {
    client.captureException(error, { level: "fatal", tags: { where } });
    return client.flush(LEAVING_MS);
  });
}

/** In the order of the calls. A report that fails is no reason for another fault. */
async function tell(report: (client: Client) => unknown) {
  const started = await client;
  try {
    if (started) await report(started);
  } catch (error) {
    log.warn(`a report was lost: ${faultText(error)}`);
  }
}
