/*
 * Turns the raw text of a failure into an explanation for creators. The table is searched from the
 * top, the sign-in check is asked only when no entry fits, and a text that neither knows is
 * returned unchanged.
 */
import { explained, type Mendable } from "../../core/mendable-faults.ts";
import { isAuthError } from "./waiting.ts";

/** What agents, their programs and whoever runs them say, and what creators can do about it. */
const SAID: [said: RegExp, key: Mendable][] = [
  [
    /fetch failed|Could not resolve host|Connection (error|refused)|error sending request|check your (internet|connection)/i,
    "net.silent",
  ],
  [
    /not signed in to Tavren|signed out of Tavren|sign-in of this app has expired/,
    "account.signIn",
  ],
  [/signed in to Tavren|Tavren sign-in was renewed/, "account.changed"],
  [/sign-in (was not completed|did not finish) in time/, "agent.signInLate"],
  [/did not (start|open a session|answer) in time/, "agent.slow"],
  [/agent runtime (exited|closed)/, "agent.ended"],
  [/did not stop when asked/, "agent.stopped"],
  [/CLI is not installed|is not bundled/, "agent.missing"],
];

export function explainAgentFault(message: string): string {
  // The first match wins, so order matters: "not signed in to Tavren" also fits the later "signed
  // in to Tavren", and must reach "account.signIn" before it.
  const [, known] = SAID.find(([said]) => said.test(message)) ?? [];
  const key = known ?? (isAuthError({ message }) ? "agent.signIn" : undefined);
  return key ? explained(key, message) : message;
}
