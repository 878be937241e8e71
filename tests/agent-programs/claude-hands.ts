/*
 * Lets a test run one studio tool through the agent's chat: the relay is told which call the model
 * makes next, a message sent in the page sets the agent going, and the tool's answer is read back
 * from what the agent reported to the relay. Calls must be awaited one after another, because they
 * share the relay's queue of steps and its list of results.
 */
import { hands } from "../hands.ts";
import { until } from "../processes.ts";
import type { Studio } from "../studio.ts";
import type { startRelay } from "./relay.ts";

type Part = { type: string; text?: string; source?: { data: string } };

/** Has the real Claude Code of the open project use a tool, and gives what it was told and shown. */
export function claudeHands(studio: Studio, relay: Awaited<ReturnType<typeof startRelay>>) {
  const { type, click } = hands(studio, ".agents");
  return async (name: string, input: object = {}) => {
    // The relay refills this same array with the results found in each turn's messages, so a new
    // answer shows as a greater length than before.
    const before = relay.toolResults.length;
    // Two steps, since the model is asked again after the tool has answered; "Done." then ends the
    // turn. Both are queued before the message is sent, so the first request finds them.
    relay.steps.push({ tool: `mcp__tavren_desktop__${name}`, input }, "Done.");
    await type("message", `Use ${name}.`);
    await click("[value=send]");
    // A longer list shows that the tool answered, and an empty queue that the closing "Done." was
    // taken too, so no step is left over for the next call.
    await until(() => relay.toolResults.length > before && relay.steps.length === 0);
    await studio.until("document.querySelector('.agents [value=send]').checkVisibility()");
    const parts: Part[] = JSON.parse(relay.toolResults.at(-1) ?? "");
    const text = parts[0]?.text ?? "";
    // An answer whose first part isn't a JSON object, such as a plain error sentence, gives a null
    // receipt instead of a parse failure.
    return {
      receipt: text.startsWith("{") ? JSON.parse(text) : null,
      pictures: parts.flatMap(({ source }) => (source ? [Buffer.from(source.data, "base64")] : [])),
    };
  };
}
