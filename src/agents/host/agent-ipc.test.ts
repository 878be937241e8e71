/*
 * Checks that eventForCreator leaves an agent's error text as it is in English, and in Spanish
 * puts an explanation before the original words in brackets.
 */
import "../../../tests/own-home.ts";
import assert from "node:assert/strict";
import test from "node:test";
import { appLanguage } from "../../core/settings.ts";
import { makeEvent } from "../runtimes/records.ts";
import { eventForCreator } from "./agent-ipc.ts";

test("pages know an agent's fault by its words, to which only other languages add advice", () => {
  const told = (error: string) => {
    const event = eventForCreator(makeEvent("s1", null, { type: "failed", error }));
    return "error" in event ? event.error : undefined;
  };
  const faults = ["signed out of Tavren", "agent runtime exited (1)", "Claude Code: not logged in"];
  appLanguage().choose("en");
  assert.deepEqual(faults.map(told), faults);
  appLanguage().choose("es");
  for (const fault of faults) {
    // Asks only for a capital letter, some words and a closing bracket, so the advice can be
    // reworded freely.
    assert.match(told(fault) ?? "", /^\p{Lu}.+ \(.+\)$/u);
    assert.ok(told(fault)?.endsWith(` (${fault})`));
  }
});
