import assert from "node:assert/strict";
import { spawnSync } from "node:child_process";
import { mkdir, mkdtempDisposable, symlink } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import test from "node:test";
import { installClaudeGuardHook } from "./claude-guard.ts";
import { evaluateHookInput } from "./claude-guard-hook.ts";

const PRIVATE = "Access to Tavren Desktop protected browser profiles, connectors, and account";
const GLOBAL = "Writes to the user's global agent directory";
const WORKSPACE = "Writes to Tavren-managed workspace skill files";

/** A home folder with a studio's data in it, and an agent at work there. */
async function agentAtWork() {
  const temp = await mkdtempDisposable(join(tmpdir(), "tavren-guard-"));
  const home = join(temp.path, "home");
  const userData = join(temp.path, "Studio Data");
  const cwd = join(userData, "agents", "workspaces", "signed-out", "p1");
  await mkdir(join(userData, "connectors"), { recursive: true });
  await mkdir(join(home, "dotfiles"), { recursive: true });
  await mkdir(cwd, { recursive: true });

  /** Why a call is refused; "" when it isn't. */
  const refusal = (tool: string, args: object, where = { cwd, platform: "linux" }) => {
    const input = { hook_event_name: "PreToolUse", tool_name: tool, tool_input: args, ...where };
    const verdict = evaluateHookInput(input, { env: {}, home, platform: where.platform });
    if (verdict.decision !== "deny") return "";
    return verdict.output.hookSpecificOutput.permissionDecisionReason ?? "";
  };
  return { home, userData, cwd, refusal, [Symbol.asyncDispose]: () => temp.remove() };
}

test("file tools reach the creator's files, but nothing that is guarded", async () => {
  await using at = await agentAtWork();
  const { home, userData, cwd, refusal } = at;
  await symlink(join(userData, "connectors"), join(cwd, "notes"));
  await symlink(join(home, "dotfiles"), join(home, ".codex"));
  await symlink(join(userData, "dreamina", "new.json"), join(cwd, "later.json"));

  const calls: [tool: string, args: object, refused: string][] = [
    ["Read", { file_path: join(home, "Videos/clip.txt") }, ""],
    ["Read", { file_path: join(home, ".claude/settings.json") }, ""],
    ["Read", { file_path: join(userData, "connectors/a.json") }, PRIVATE],
    ["Read", { file_path: "../../../../connectors/a.json" }, PRIVATE],
    ["Read", { file_path: "notes/a.json" }, PRIVATE],
    ["Read", { file_path: "later.json" }, PRIVATE],
    ["Read", { file_path: "~/.config/Tavren/browser-profiles/x" }, PRIVATE],
    ["Read", { file_path: join(userData, "connectors-old/a.json") }, ""],
    [
      "Write",
      { file_path: "~/.claude/skills/x/SKILL.md" },
      `${GLOBAL} (~/.claude/skills/x/SKILL.md)`,
    ],
    ["Write", { file_path: "~/.CLAUDE/x" }, ""],
    ["Write", { file_path: "$HOME/.config/skills/x" }, GLOBAL],
    ["Write", { file_path: join(home, "dotfiles/auth.json") }, GLOBAL],
    ["Write", { file_path: "story.md" }, ""],
    ["Edit", { file_path: ".claude/settings.local.json" }, WORKSPACE],
    ["Read", { file_path: ".claude/settings.local.json" }, ""],
    ["NotebookEdit", { notebook_path: ".tavren-skills.json" }, WORKSPACE],
    ["MultiEdit", { edits: [{ file_path: "a" }, { file_path: "~/.gemini/x" }] }, GLOBAL],
    ["Write", { file_path: join(userData, "dreamina/x") }, PRIVATE],
    ["WebFetch", { url: "~/.claude" }, ""],
  ];
  for (const [tool, args, refused] of calls) {
    const reason = refusal(tool, args);
    const isRight = refused ? reason.startsWith(refused) : reason === "";
    assert.ok(isRight, `${tool} ${JSON.stringify(args)}: ${reason}`);
  }
  const upperCase = { file_path: "~/.CLAUDE/x" };
  assert.match(refusal("Write", upperCase, { cwd, platform: "darwin" }), /global agent directory/);
});

test("no text is searched in a folder around private data, but files are looked for there", async () => {
  await using at = await agentAtWork();
  const { home, userData, cwd, refusal } = at;
  const searches: [tool: string, args: object, allowed: boolean][] = [
    ["Grep", { pattern: "token" }, true],
    ["Grep", { pattern: "token", path: join(home, "Videos") }, true],
    ["Grep", { pattern: "token", path: userData }, false],
    ["Grep", { pattern: "token", path: "/" }, false],
    ["Grep", { pattern: "token", path: "~" }, false],
    ["Glob", { pattern: "**/*.md" }, true],
    ["Glob", { pattern: "~/**/*.mp4" }, true],
    ["Glob", { pattern: "**/*.mov", path: home }, true],
    ["Glob", { pattern: `${userData}/connectors/**` }, false],
    ["Glob", { pattern: "../../../../connectors/*" }, false],
    ["Glob", { pattern: "../../../connectors/*", path: join(cwd, "..") }, false],
    ["Glob", { pattern: "~/Videos/*.mp4" }, true],
  ];
  for (const [tool, args, allowed] of searches) {
    assert.equal(refusal(tool, args) === "", allowed, `${tool} ${JSON.stringify(args)}`);
  }
  assert.match(
    refusal("Grep", { pattern: "x" }, { cwd: home, platform: "linux" }),
    /protected browser profiles/,
  );
});

test("shell commands", async () => {
  await using at = await agentAtWork();
  const { home, userData, cwd, refusal } = at;
  const answers = `${home}/.claude/projects/-home-a--config/5f0c-11/tool-results`;
  const commands: [reason: RegExp | null, ...commands: string[]][] = [
    [
      null,
      "",
      "ffmpeg -i in.mov out.mp4 2>&1",
      "cat ~/.codex/config.toml",
      "ls ~/.codex 2> /dev/null",
      "npm install sharp",
      "echo screencapture-notes",
      "cat connectors/usb.md",
      "rm -rf ./out && node build.js",
      "python3 -c 'print(1)' > out.txt",
      "git -C repo log | grep claude",
      `python3 -c "import json; print(len(json.load(open('${answers}/mcp-get_state-1.txt'))))"`,
      `cat ${answers}/toolu_1.json | node -e 'read()' > clips.txt`,
      "mkdir -p edit && cp -r .claude/skills/a/fonts '.claude/skills/a/my logo.png' edit/",
      `rm -rf out; node "${cwd}/.claude/skills/a/encode.mjs" edit/frames film.mp4 > log.txt`,
      "ls -la .claude/skills/a && head -n 20 .claude/skills/a/page.html > edit/page.html",
    ],
    [
      /installer commands/,
      "npx skills add vendor/pack",
      "cd x && pnpm dlx @vercel/skills@1.2 -y add pack",
      "npm i skills --global",
      "npm -g install skills",
      "~/.local/bin/claude plugin install x",
      "claude marketplace add y",
      "npx -y clawhub install z",
    ],
    [
      /OS automation/,
      "screencapture -x a.png",
      "'/opt/x/agent-desktop' click",
      "osascript -e 'tell app\n\"System Events\" to keystroke'",
      "powershell [System.Windows.Forms.SendKeys]::SendWait('a')",
    ],
    [
      /^Shell access to Tavren/,
      `cat '${userData}/connectors/a.json'`,
      `cat ${userData.replaceAll(" ", "\\ ")}/dreamina/state`,
      "cat <~/.config/Tavren/connectors/a.json",
      'cat "$HOME/Library/Application Support"/Tavren/connectors/a',
      "type %APPDATA%\\Tavren\\browser-profiles\\x",
      "cat $env:APPDATA\\Tavren\\dreamina\\x",
      "ls ../../../../connectors",
    ],
    [/^Inline scripts targeting Tavren/, "python3 -c \"open('/a/b/dreamina')\""],
    [
      /modify the user's global agent/,
      "echo x > ~/.codex/config.toml",
      'rm -rf "$HOME"/.claude/skills/x',
      `cp a ${home}/.config//skills/x`,
      "sed -i s/a/b/ ~/.claude.json",
      "touch $CODEX_HOME/x",
      `rm -rf ${answers}`,
      `rm -rf ${answers}/"a.txt"/../../../../../skills`,
      `cp ${answers}/a.txt ~/.claude/settings.json`,
      "cd /tmp; git clone x ~/.agents/skills/x",
    ],
    [
      /workspace skill files are blocked/,
      "rm .claude/skills/a/SKILL.md",
      "tee ./.tavren-skills.json",
      "cp page.html .claude/skills/a/",
      "cp -t .claude/skills/a page.html other.html",
      "cp page.html .claude/skills/a/page.html # the new one",
      "cp page.html '--target-directory=.claude/skills/a' other.html",
      "cat page.html > .claude/skills/a/page.html",
      "cd .claude/skills/a && cp b.md SKILL.md",
      "ls -d .claude/skills/* | xargs rm -rf",
      'cp "$(rm -r .claude/skills/a)" edit/',
    ],
    [/^Inline scripts targeting protected/, "node -e \"fs.rmSync(home + '/.gemini')\""],
  ];
  for (const [reason, ...texts] of commands) {
    for (const command of texts) {
      const given = refusal("Bash", { command });
      if (reason) assert.match(given, reason, command);
      else assert.equal(given, "", command);
    }
  }
});

test("on Windows a guarded place is known however a program or shell writes it", () => {
  const home = "C:\\Users\\Jörg Ann";
  const cwd = `${home}\\AppData\\Roaming\\Tavren\\agents\\workspaces\\signed-out\\p1`;
  const calls: [tool: string, args: object, allowed: boolean][] = [
    ["Write", { file_path: `${cwd}\\edit\\a.html` }, true],
    ["Write", { file_path: "c:/users/jörg ann/.GEMINI/x" }, false],
    ["Write", { file_path: "/c/Users/Jörg Ann/.gemini/x" }, false],
    ["Grep", { pattern: "x", path: "/c/Users" }, false],
    ["Bash", { command: "cp '/c/Users/Jörg Ann/Videos/a.mp4' ." }, true],
    ["Bash", { command: "rm -r '/c/Users/Jörg Ann/.codex/x'" }, false],
    ["Bash", { command: "cat </c/Users/Jörg\\ Ann/AppData/Roaming/Tavren/connectors/a" }, false],
    ["PowerShell", { command: 'Copy-Item "C:\\Users\\Jörg Ann\\Videos\\a.mp4" .' }, true],
    ["PowerShell", { command: 'Get-Content "$env:APPDATA\\Tavren\\connectors\\a"' }, false],
  ];
  for (const [tool_name, tool_input, allowed] of calls) {
    const input = { hook_event_name: "PreToolUse", tool_name, tool_input, cwd };
    const { decision } = evaluateHookInput(input, { platform: "win32", env: {}, home });
    assert.equal(decision === "allow", allowed, JSON.stringify(tool_input));
  }
});

test("no command is too long to be judged within the time that the guard has", async () => {
  await using at = await agentAtWork();
  const parts = [
    "npm ",
    "skills ",
    "-skills ",
    "/",
    "../",
    "~/",
    "osascript ",
    "'",
    "(",
    " ",
    ">",
    "2> ",
    "\ncp a ",
    ";cat '",
  ];
  for (const part of parts) {
    const before = process.threadCpuUsage(); // a clock would count other programs' time too
    at.refusal("Bash", { command: `npx ${part.repeat(300_000 / part.length)}` });
    const { user, system } = process.threadCpuUsage(before);
    assert.ok(user + system < 2_000_000, `"${part}" again and again`);
  }
});

test("other events and inputs", () => {
  const skillShell = { hook_event_name: "PreSkillShellCommand", command: "ls" };
  const verdict = evaluateHookInput(skillShell);
  assert.ok(verdict.decision === "deny");
  assert.deepEqual(verdict.output.hookSpecificOutput, {
    hookEventName: "PreSkillShellCommand",
    permissionDecision: "deny",
    permissionDecisionReason: "Skill shell preprocessing is disabled in Tavren Desktop.",
  });
  assert.equal(evaluateHookInput({ hook_event_name: "Stop" }).decision, "allow");
  assert.equal(evaluateHookInput({ hook_event_name: "PreToolUse" }).decision, "allow");
  assert.equal(evaluateHookInput([]).decision, "invalid");
});

test("the installed guard answers Claude Code by what it prints and how it ends", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-guard-"));
  const script = await installClaudeGuardHook(temp.path);
  const write = { hook_event_name: "PreToolUse", tool_name: "Write" };
  const inWorkspace = JSON.stringify({
    ...write,
    tool_input: { file_path: "/ws/.claude/skills/x" },
  });
  const runs: [input: string, args: string[], code: number, says: RegExp][] = [
    [inWorkspace, ["--workspace", "/ws"], 0, /^\{"hookSpecificOutput":.*"deny".*\}\n$/],
    [inWorkspace, ["--workspace=/ws"], 0, /"deny"/],
    [inWorkspace, ["--workspace", "/other"], 0, /^$/],
    ["not JSON", [], 2, /^Tavren guard: invalid hook input JSON\.\n$/],
    ["[]", [], 2, /^Tavren guard: Hook input must be a JSON object\.\n$/],
  ];
  for (const [input, args, code, says] of runs) {
    const guard = spawnSync(process.execPath, [script, ...args], { input, encoding: "utf8" });
    assert.equal(guard.status, code, input);
    assert.match(guard.stdout + guard.stderr, says);
  }
});
