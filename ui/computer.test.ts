/*
 * Leads an agent through a script of steps on a desktop, answers the studio's cards as the creator
 * would, and checks what was clicked and filmed. `relay.steps` holds what the agent does next, so
 * the presses have to follow the order of the steps that ask. The first studio is killed in the
 * middle of a recording, and a second one on the same folders has to report what was left behind.
 */
import assert from "node:assert/strict";
import { existsSync, globSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import test from "node:test";
import { studioHome } from "../tests/agent-programs/studio-home.ts";
import { installDesktopPrograms } from "../tests/desktop/install.ts";
import { hands, makeProject, OPEN_CARD } from "../tests/hands.ts";
import "../tests/own-home.ts";
import { programsFor, until } from "../tests/processes.ts";
import { Studio } from "../tests/studio.ts";

test("the real Claude Code works in another application and films that, as far as the creator allows", async () => {
  await using agents = await studioHome();
  const { home, relay, userData } = agents;
  const programs = join(home, "desktop-tools");
  const desktop = installDesktopPrograms(programs, join(userData, "agents", "agent-desktop"));
  const env = { TAVREN_DESKTOP_TOOLS: programs };
  {
    // Belongs to this block alone, so it is closed before the second studio opens the same folder.
    await using studio = new Studio(join(home, ".config"), env);
    const { type, click, press, shows } = hands(studio, ".agents");
    await makeProject(studio, "Harbour");
    await studio.until("document.querySelector('.agents [value=claude]')");
    await type("agent", "claude");
    const tool = (name: string, input: object) => ({ tool: `mcp__tavren_desktop__${name}`, input });
    const add = { action: "click", ref: "@s1:e1" };
    // Three cards come after the first one: for filming, for the click with the real mouse, and
    // for "Publish now". The plain clicks bring none, since "Allow in this chat" already covers
    // them.
    relay.steps.push(
      tool("computer_observe", { action: "snapshot", app: "Notebook", includeBounds: true }),
      tool("computer_act", add),
      tool("record_screen", { action: "start", sourceId: "display:0", label: "Notes" }),
      tool("computer_act", add),
      tool("computer_act", { ...add, headed: true }),
      tool("record_screen", { action: "stop" }),
      tool("computer_act", { action: "click", ref: "@s1:e2" }),
      "Done.",
    );
    await type("message", "Add a line.");
    await click("[value=send]");
    await shows(".card", "control this computer: computer_observe — Notebook");
    await press("Allow in this chat");
    await shows(OPEN_CARD, "Built-in, filming it");
    await press("Allow this step");
    await shows(OPEN_CARD, "Notebook (Shopping), with your mouse and keyboard");
    await press("Allow this step");
    await shows(OPEN_CARD, '"Publish now" in Notebook (Shopping), with consequences, take care');
    await press("Do not allow");
    // The send button is back once the turn is over, so the counts below are final.
    await studio.until("document.querySelector('.agents [value=send]').checkVisibility()");
    // One click came before the recording and two during it. The refused click never reached its
    // element, so that one has no count at all.
    assert.equal(desktop.element("@s1:e1")?.clicks, 3);
    assert.equal(desktop.element("@s1:e2")?.clicks, undefined);

    // Without such a result the empty string fails the match, and the message then lists all that
    // the tools answered.
    const told = relay.toolResults.find((result) => result.includes("workspaceScript")) ?? "";
    assert.match(told, /generated\/Notes\.mp4/, relay.toolResults.join("\n"));
    const [note = ""] = globSync(`${userData}/projects/*/assets/generated/Notes.mp4.json`);
    const { analysis, media } = JSON.parse(await readFile(note, "utf8"));
    // The pointer's record counts one of the two clicks that were made while filming.
    assert.deepEqual([analysis.pointer.clickCount, media.video.codec], [1, "h264"]);
    assert.ok(existsSync(join(home, "Videos/Tavren/Harbour/generated/Notes.mp4")));

    relay.steps.push(
      tool("record_screen", { action: "start", sourceId: "display:0" }),
      tool("computer_act", { action: "wait", wait: { ms: 10_000 } }),
    );
    await type("message", "Film it again.");
    await click("[value=send]");
    // The earlier permission held for one step, so filming is asked about again.
    await press("Allow this step");
    await until(() => globSync(`${home}/tavren-recorder/*/capture.mp4`).length === 1);
    // A process can't catch SIGKILL, so the studio gets no chance to end its helpers or finish the
    // file. The desktop programs have to stop by themselves.
    studio.process.kill("SIGKILL");
  }
  await until(() => programsFor(programs).length === 0);
  await using studio = new Studio(join(home, ".config"), env);
  await until(() => /a recording that reached no project stays in \S+rec_/.test(studio.log));
});
