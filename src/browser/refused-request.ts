import { faultMessage } from "../core/log.ts";

/** Whether the browsing session didn't let a request out, or one that it was redirected to. */
export const isRefused = (error: unknown) => faultMessage(error).includes("ERR_BLOCKED_BY_CLIENT");
