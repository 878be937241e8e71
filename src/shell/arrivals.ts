import { app } from "../platform/app.ts";

type LinkHandler = (link: string) => void;
let deliver: LinkHandler | undefined;

/** Makes this the one running copy; false means that another one runs, and has been told. */
export function acquireSingleInstance(): Promise<boolean> {
  app.on("second-instance", () => deliver?.(""));
  return app.requestSingleInstance();
}

/** Takes the links that arrive from outside. An empty one only brings the application forward. */
export function onDeepLink(handler: LinkHandler) {
  deliver = handler;
}
