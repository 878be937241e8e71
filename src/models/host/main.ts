/*
 * Prepares a worker and then serves its lane: templates are registered and reports started before
 * the modules in `./kinds/` are loaded and served.
 */
import "../../platform/worker-side.ts";
import "../../studio/document-commands/project-direction.ts";
import { startWorkerReports } from "../../core/reports.ts";
import { ensureTemplatesRegistered } from "../../studio/templates/built-in-templates.ts";
import { kindsIn, serveLane } from "./serve-lane.ts";

ensureTemplatesRegistered();

/** The program of every model lane's worker. */
await startWorkerReports();
await serveLane(await kindsIn(new URL("./kinds/", import.meta.url)));
