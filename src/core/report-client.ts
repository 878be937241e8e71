import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import * as client from "@sentry/node";
import { application } from "../platform/identity.ts";
import { devEnv } from "./dev-env.ts";
import { isBrokenPipe } from "./log.ts";
import { accountOnly, scrubDeep } from "./scrub.ts";

/** Where reports go. Who publishes the application names their own service here. */
const SERVICE_ADDRESS = "https://00000000000000000000000000000000@reports.tavren.example/1";

/** Local variables hold anything, and nobody counts how often the studio is used or its pages ask. */
const REPLACED = ["LocalVariables", "LocalVariablesAsync", "ProcessSession", "Http"];
const http = client.httpIntegration({ sessions: false, maxRequestBodySize: "none" });

const { version, isPackaged } = application;

const common: client.NodeOptions = {
  dsn: SERVICE_ADDRESS,
  release: `tavren-desktop@${version}`,
  environment: environmentOf(isPackaged, version),
  dataCollection: {
    userInfo: false,
    cookies: false,
    httpHeaders: false,
    httpBodies: [],
    urlQueryParams: false,
  },
  includeServerName: false,
  tracePropagationTargets: [], // or every request to anybody gets two more headers
  beforeBreadcrumb: (breadcrumb) => scrubDeep(breadcrumb),
};

export function environmentOf(packaged: boolean, version: string): string {
  if (!packaged) return "development";
  return version.includes("-") ? "beta" : "production";
}

/** The main process's client. */
export function startClient(): typeof client {
  client.init({
    ...common,
    ...outbox(),
    integrations: (usual) => [...usual.filter(({ name }) => !REPLACED.includes(name)), http],
    beforeSend: (report, { originalException }) =>
      isBrokenPipe(originalException) ? null : scrubDeep(accountOnly(report)),
  });
  client.getGlobalScope().setTag("arch", process.arch);
  return client;
}

/** A worker reports what would end it, and ends. */
export function startWorkerClient() {
  client.init({
    ...common,
    ...outbox(),
    defaultIntegrations: false,
    integrations: [client.onUnhandledRejectionIntegration({ mode: "strict" })],
    beforeSend: (report) => scrubDeep(report),
  });
}

/** In development, reports can go into a folder and not over the network. */
function outbox(): Pick<client.NodeOptions, "transport"> {
  const folder = devEnv("TAVREN_CRASH_REPORTS_OUTBOX");
  if (folder === null) return {};
  let count = 0;
  return {
    transport: (options) =>
      client.createTransport(options, async ({ body }) => {
        const name = `${Date.now()}-${process.pid}-${count++}.envelope`;
        await mkdir(folder, { recursive: true });
        await writeFile(join(folder, name), body);
        return { statusCode: 200 };
      }),
  };
}
