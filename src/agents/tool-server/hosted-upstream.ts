/*
 * Sends one JSON-RPC request to an HTTP endpoint and turns the outcome into a response for the
 * agent, or null where none is due. Failures to connect or read come back as error responses
 * instead of throws. Where the work may have been done in spite of the failure, a call that is
 * paid at once also gets a warning against blind repetition. The answer may be plain JSON or an
 * event stream, whose last message counts.
 */
import { faultMessage } from "../../core/log.ts";
import { type RpcResponse, rpcError } from "./json-rpc.ts";
import { isPaidAtOnce } from "./paid-answers.ts";
import type { Upstream } from "./tool-contract.ts";

const ANSWER_MS = 10 * 60_000;
const SUMMARY_CHARS = 300;
const UPSTREAM_FAILED = -32000;
const MAYBE_PAID =
  "It may have been made and charged all the same: tell the creator before you call it again.";
/** What is said where no connection was made. */
const NEVER_SENT = [
  ...["ECONNREFUSED", "ENETUNREACH", "EHOSTUNREACH", "ENOTFOUND", "EAI_AGAIN"],
  "UND_ERR_CONNECT_TIMEOUT",
];

/** The studio tools that the product's site answers. */
export function createHostedUpstream(needs: {
  endpoint: string;
  fetch(url: string, init: RequestInit): Promise<Response>;
  timeoutMs?: number;
}): Upstream {
  const { endpoint, fetch, timeoutMs = ANSWER_MS } = needs;

  return {
    async forward(request, ctx) {
      const isNotification = request.id === undefined;
      const failed = (message: string) => rpcError(request.id, UPSTREAM_FAILED, message);
      /** The site has been asked, and nobody knows how far it has come. */
      const lost = (message: string) =>
        failed(isPaidAtOnce(request) ? `${message}. ${MAYBE_PAID}` : message);
      // One clock covers both the request and the reading of its body, so a slow body can't
      // outlast the limit either.
      const signal = AbortSignal.timeout(timeoutMs);

      let answer: Response;
      try {
        answer = await fetch(endpoint, {
          method: "POST",
          headers: {
            "content-type": "application/json",
            accept: "application/json, text/event-stream",
            "x-tavren-distribution": "desktop",
            "x-tavren-skills": "native",
            "x-tavren-agent-session": ctx.sessionId,
            "x-tavren-agent-project": inAscii(ctx.projectId),
          },
          body: JSON.stringify(request),
          signal,
        });
      } catch (error) {
        if (isNotification) return null;
        // The network code sits on the error's cause. Object() turns a missing cause into an empty
        // object, so an unknown failure counts as sent and gets the careful wording.
        const isSent = !NEVER_SENT.includes(Object((error as Error).cause).code);
        return (isSent ? lost : failed)(`upstream unreachable: ${faultMessage(error)}`);
      }
      if (isNotification || answer.status === 202 || answer.status === 204) {
        // The unread body is let go, so that it doesn't hold its connection; a failure to do so
        // changes nothing here.
        await answer.body?.cancel().catch(() => {});
        return null;
      }

      let body: string;
      try {
        body = await answer.text();
      } catch (error) {
        if (signal.aborted) return lost("upstream did not answer in time");
        return lost(`upstream answer was cut off: ${faultMessage(error)}`);
      }
      if (!answer.ok) {
        // A 5xx may come after the work had begun, while a lower status is taken as a refusal and
        // carries no payment warning.
        const fail = answer.status >= 500 ? lost : failed;
        return fail(`upstream ${answer.status}: ${summarize(body)}`);
      }
      if (answer.headers.get("content-type")?.includes("text/event-stream")) {
        return lastSseJson(body) ?? lost("empty upstream stream");
      }
      try {
        // Null would leave the agent waiting.
        return JSON.parse(body) ?? failed("upstream returned nothing");
      } catch {
        return failed(`upstream returned non-JSON: ${summarize(body)}`);
      }
    },
  };
}

/** A header takes nothing else, and an id may hold any letters. */
function inAscii(text: string): string {
  // Half a surrogate pair would make encodeURIComponent throw, so toWellFormed goes first. "é1"
  // becomes "%C3%A91"; a percent sign already in the id stays as it is.
  return text.toWellFormed().replace(/[^\x20-\x7e]+/g, encodeURIComponent);
}

function summarize(text: string): string {
  return text.length > SUMMARY_CHARS ? `${text.slice(0, SUMMARY_CHARS)}…` : text;
}

/** The last message of an event stream. */
export function lastSseJson(stream: string): RpcResponse | null {
  let last: RpcResponse | null = null;
  // Line ends are made alike first, because a blank line is what parts one event from the next.
  for (const block of stream.replaceAll(/\r\n?/g, "\n").split(/\n{2,}/)) {
    const data = block
      .split("\n")
      .filter((line) => line.startsWith("data:"))
      .map((line) => line.slice("data:".length).trimStart())
      .join("\n");
    if (!data) continue;
    try {
      last = JSON.parse(data);
    } catch {
      // Some streams keep themselves alive with other words.
    }
  }
  return last;
}
