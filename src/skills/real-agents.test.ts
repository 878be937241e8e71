import assert from "node:assert/strict";
import { mkdir, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import test from "node:test";
import { withRelay } from "../../tests/agent-programs/relay.ts";
import { studioHome } from "../../tests/agent-programs/studio-home.ts";
import { writeCodexConfig } from "../agents/runtimes/agent-homes.ts";
import { codexSpec } from "../agents/runtimes/codex-spec.ts";
import { skillsCodexHides } from "./installed-skills.ts";
import { OwnSkills } from "./own-skills.ts";
import { WorkspaceSkills } from "./workspace-skills.ts";

test("the real Codex lists the skills of its workspace, and those of the terminal by the setting", async () => {
  await using studio = await studioHome();
  const { home, relay, cwd } = studio;
  const shared = join(home, ".agents/skills");
  const put = async (path: string, text: string) => {
    await mkdir(dirname(join(home, path)), { recursive: true });
    await writeFile(join(home, path), text);
  };
  await put(".codex/auth.json", '{"OPENAI_API_KEY":"stand-in"}');
  for (const [path, name] of [
    ["mine/zoom", "zoom"],
    [".agents/skills/pan", "pan"],
    [".claude/skills/tilt", "tilt"],
  ]) {
    await put(`${path}/SKILL.md`, `---\nname: ${name}\ndescription: How to ${name}.\n---\n`);
  }
  const own = new OwnSkills({
    file: join(home, "own.json"),
    searchRoots: [join(home, ".claude/skills"), shared],
  });
  await own.add(join(home, "mine/zoom"));
  let fromTerminal = false;
  const skills = new WorkspaceSkills({
    creator: own,
    bringTerminal: () => fromTerminal,
    readsItself: { ".agents/skills": [shared] },
    log: { warn: assert.fail },
  });
  const codexHiddenSkills = () => skillsCodexHides(shared, []);
  const spec = codexSpec({ ...studio.paths, codexHiddenSkills });
  const codex = studio.start(withRelay(spec, relay.url));
  for (const wanted of [["zoom"], ["pan", "tilt", "zoom"]]) {
    await skills.forSession(cwd, "codex", "p1");
    await (await codex.open("edit"))("Done.");
    const listed = ["pan", "tilt", "zoom"].filter((name) =>
      relay.lastRead().includes(`How to ${name}.`),
    );
    assert.deepEqual(listed, wanted);
    fromTerminal = true;
    await writeCodexConfig(join(studio.paths.homesRoot, "codex-home"), []);
  }
});
