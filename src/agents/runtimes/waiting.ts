import { cancelledError } from "./commands.ts";
import { asRecord, asText } from "./loosely.ts";

const AUTH_REQUIRED = -32000;
const NOT_FOUND = -32002;
const INVALID_PARAMS = -32602;
const REQUEST_CANCELLED = -32800;
const SIGNED_OUT_WORDS =
  /\b(auth|authentication|authorization) ?required|not logged in|not signed in|login required/i;

/** Settles as the work does, or fails as soon as the caller gives it up. */
export async function withAbort<T>(
  work: () => Promise<T>,
  signal: AbortSignal | undefined,
  what: string,
  onAbort = () => {},
): Promise<T> {
  if (!signal) return work();
  const given = Promise.withResolvers<never>();
  const giveUp = () => {
    onAbort();
    given.reject(cancelledError(what));
  };
  if (signal.aborted) giveUp();
  else signal.addEventListener("abort", giveUp);
  try {
    return await (signal.aborted ? given.promise : Promise.race([work(), given.promise]));
  } finally {
    signal.removeEventListener("abort", giveUp);
  }
}

/** Whether an agent failed because nobody is signed in to it. */
export function isAuthError(error: unknown): boolean {
  const { code, message } = error as { code?: unknown; message?: unknown };
  return code === AUTH_REQUIRED || SIGNED_OUT_WORDS.test(asText(message));
}

/** Whether an agent no longer knows a session, as when its own process for that has crashed. */
export function isLostError(error: unknown): boolean {
  return (error as { code?: unknown }).code === NOT_FOUND;
}

/** Whether an agent doesn't take what it was asked with. */
export function isRefusedRequest(error: unknown): boolean {
  return (error as { code?: unknown }).code === INVALID_PARAMS;
}

export function isCancelledError(error: unknown): boolean {
  const { code, name, message, data } = error as Record<string, unknown>;
  const words = `${asText(message)} ${asText(data)} ${asText(asRecord(data).details)}`;
  return (
    code === REQUEST_CANCELLED ||
    name === "AbortError" ||
    /\b(cancell?ed|aborted|interrupted)\b/i.test(words)
  );
}
