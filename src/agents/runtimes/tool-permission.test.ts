/*
 * Pins down the rules for tools as tables of calls and expected answers. Names come first, because
 * the other rules look a tool up by its bare name. Then come what plan mode lets through, what the
 * creator is asked to confirm, and how an agent's own question is answered from these. The checks
 * are pure functions of name, arguments and mode, so rows don't depend on each other and a new
 * rule needs only a new row.
 */
import assert from "node:assert/strict";
import test from "node:test";
import {
  bareToolName,
  confirmationFor,
  decidePermission,
  importMediaAsksForToken,
  importMediaPaths,
  isTavrenTool,
  isToolAllowedInMode,
  tavrenToolFromJoined,
} from "./tool-permission.ts";

test("a tool is known by any way in which agents write its name", () => {
  // The last column is about the server. With single underscores throughout, tavren_get_state
  // could be a tool's own name, so it stays whole and isn't taken for ours. In a__b__c the last
  // double underscore counts, which leaves c.
  const names: [written: string, own: string, ours: boolean][] = [
    ["get_state", "get_state", false],
    ["mcp__tavren_desktop__get_state", "get_state", true],
    ["mcp__plugin_studio_tavren__get_state", "get_state", true],
    ["mcp__tavren-preview__get_state", "get_state", true],
    ["tavren/get_state", "get_state", true],
    ["tavren.get_state", "get_state", true],
    ["tavren__get_state", "get_state", true],
    ["tavren_get_state", "tavren_get_state", false],
    ["mcp__other_server__do_it", "do_it", false],
    ["a__b__c", "c", false],
    ["", "", false],
  ];
  for (const [written, own, ours] of names) {
    assert.equal(bareToolName(written), own, written);
    assert.equal(isTavrenTool(written), ours, written);
  }

  const joined = (name: string) => tavrenToolFromJoined(name);
  // The longest server name has to be tried first: "tavren" fits here too and would give
  // mcp__tavren__desktop_get_state.
  assert.equal(joined("mcp_tavren_desktop_get_state"), "mcp__tavren_desktop__get_state");
  assert.equal(joined("mcp_tavren_look"), "mcp__tavren__look");
  // Nothing follows the server, so there is no tool to name.
  assert.equal(joined("mcp_tavren_"), null);
});

test("plan mode only looks, and never spends", () => {
  // Several tools depend on their arguments. Tabs and external skills pass only with the action
  // "list", given in a plain object and not in an array. Reading a body passes until it follows a
  // clip or writes a file. ask_user has no reading prefix and passes because it is listed by name,
  // while manage_voices is refused even for "list", as nothing marks it as reading.
  const calls: [name: string, args: unknown, allowed: boolean][] = [
    ["get_transcript", {}, true],
    ["mcp__other__list_files", {}, true],
    ["ask_user", {}, true],
    ["rough_cut", {}, false],
    ["generate_image", {}, false],
    ["add_clips", {}, false],
    ["browser_act", {}, false],
    ["manage_voices", { action: "list" }, false],
    ["manage_external_skills", undefined, false],
    ["manage_external_skills", { action: "list" }, true],
    ["browser_tabs", { action: "close" }, false],
    ["browser_tabs", { action: "list" }, true],
    ["browser_tabs", [{ action: "list" }], false],
    ["read_body", { clipId: "c1", points: ["head"] }, true],
    ["read_body", { clipId: "c1", follow: { clipId: "s1", point: "head" } }, false],
    ["read_body", { clipId: "c1", file: "body.json" }, false],
  ];
  for (const [name, args, allowed] of calls) {
    assert.equal(isToolAllowedInMode(name, "plan", args), allowed, name);
    // Edit mode lets the same calls through whatever their arguments; asking the creator is a
    // separate matter.
    assert.equal(isToolAllowedInMode(name, "edit", args), true, name);
  }
});

test("the creator is asked before what costs, can't be undone or reaches outside", () => {
  // Being refused in plan mode and being asked about are different things: remove_clips changes
  // the project, yet nobody is asked. manage_external_skills has its own rule, which knows
  // "remove" but not "delete", and it answers before the general rule for manage_ tools that makes
  // manage_voices ask. For the browser only the profile "ephemeral" avoids the question; a missing
  // or empty one doesn't. computer_observe asks unless the action is "status".
  const calls: [name: string, args: unknown, asked: ReturnType<typeof confirmationFor>][] = [
    ["remove_clips", {}, null],
    ["get_transcript", {}, null],
    ["rough_cut", {}, null],
    ["mcp__tavren_desktop__generate_video", {}, "spend_credits"],
    ["submit_job", {}, "spend_credits"],
    ["import_stock", {}, null],
    ["delete_voice", {}, "delete_for_good"],
    ["manage_voices", { action: "delete" }, "delete_for_good"],
    ["manage_voices", { action: "clone" }, "spend_credits"],
    ["manage_voices", { action: "list" }, null],
    ["install_external_skill", {}, "load_external_skill"],
    ["manage_external_skills", { action: "update" }, "load_external_skill"],
    ["manage_external_skills", { action: "remove" }, "delete_for_good"],
    ["manage_external_skills", { action: "delete" }, null],
    ["assisted_publish", {}, "publish_video"],
    ["browser_open", {}, "browser_control"],
    ["browser_open", { profile: "" }, "browser_control"],
    ["browser_open", { profile: "ephemeral" }, null],
    ["browser_tabs", { action: "list" }, null],
    ["browser_tabs", { action: "close" }, "browser_control"],
    ["computer_observe", { action: "status" }, null],
    ["computer_observe", {}, "computer_use"],
    ["computer_pointer", {}, "computer_use"],
    ["record_screen", { action: "start" }, "computer_use"],
    ["record_screen", { action: "stop" }, null],
    ["save_user_skill", {}, "save_to_account"],
  ];
  for (const [name, args, asked] of calls) assert.equal(confirmationFor(name, args), asked, name);
});

test("an agent's own questions are answered by its mode", () => {
  const refused = {
    action: "reject",
    reason: "plan mode is read-only; switch to edit mode to apply changes",
  };
  const allowed = { action: "allow" };
  // This isn't a tool of ours, so in plan mode only the kind that the agent reports counts, not
  // the command itself.
  const shell = { toolName: "Bash", toolKind: "execute", input: { command: "ls" } };
  assert.deepEqual(decidePermission({ ...shell, mode: "plan" }), refused);
  assert.deepEqual(decidePermission({ ...shell, mode: "edit" }), allowed);
  assert.deepEqual(decidePermission({ toolKind: "search", mode: "plan" }), allowed);
  // With neither a name nor a kind, plan mode refuses: what isn't known to look only may not run.
  assert.deepEqual(decidePermission({ mode: "plan" }), refused);

  // What a tool of ours does is known, whatever kind the agent takes it for.
  const ours = { toolName: "mcp__tavren_desktop__add_clips", toolKind: "read" };
  assert.deepEqual(decidePermission({ ...ours, mode: "plan" }), refused);
});

test("import_media takes the files that are named", () => {
  // A list with only a blank path names no file, yet it isn't empty, so it doesn't ask for a
  // token. A missing or null list counts as empty and does. Blank entries and those that aren't
  // text are dropped from the paths.
  const given: [args: unknown, paths: string[], asksForToken: boolean][] = [
    [{ paths: ["/a.mov", " ", 4] }, ["/a.mov"], false],
    [{ paths: [" "] }, [], false],
    [{ paths: [] }, [], true],
    [{ paths: null }, [], true],
    [undefined, [], true],
  ];
  for (const [args, paths, asksForToken] of given) {
    assert.deepEqual(importMediaPaths(args), paths);
    assert.equal(importMediaAsksForToken(args), asksForToken);
  }
});
