/*
 * Pins down when the creator is asked, which steps are refused outright and which labels count as
 * grave. The tables yield one test per row, so a new case is mostly a new row; the first one
 * drives buildConfirmDetail and reduces its answer to a single string. Labels and fields are given
 * straight to classifyElementRisk, and launches go to a gate built without any needs. The last
 * test starts a real process to see whether a browser is known by its command line.
 */
import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { once } from "node:events";
import { test } from "node:test";
import { toolContext } from "../../../tests/kit-needs.ts";
import { classifyElementRisk } from "./element-risk.ts";
import { runningCommands } from "./running-commands.ts";
import type { ComputerTarget, GrantScope } from "./target.ts";
import { ComputerTrustGate } from "./trust-gate.ts";

const SKILL = { name: "Helper", originLabel: "github" };
const gateOf = (tainted: boolean) =>
  new ComputerTrustGate({
    skillTaint: {
      // Spreading false adds nothing, so without taint the answer has no primaryBadge key at all.
      evaluate: async () => ({
        tainted,
        explicitSkills: [],
        ambientSkills: [],
        ...(tainted && { primaryBadge: SKILL }),
      }),
    },
    // Process 7 is the studio's own and 8 a driven browser. The rows with these numbers carry an
    // ordinary browser name, so that only the process can lead to the refusal.
    ownPids: () => new Set([7]),
    managedBrowserPids: () => new Set([8]),
  });

const notes: ComputerTarget = { appName: "Notes" };
const terminal: ComputerTarget = { appName: "iTerm2" };
/**
 * The outcome is "no card", the ids of the options in their order with ", high risk" where it
 * applies, or the code of the error. A granted scope is recorded for the session before the
 * question is asked.
 */
type Case = [
  what: string,
  target: ComputerTarget,
  scope: GrantScope,
  more: { tainted?: true; granted?: GrantScope },
  outcome: string,
];
/**
 * A headed grant covers headless steps but not the other way round. After skills, a terminal loses
 * "allow_session" and its earlier grant no longer spares the card, while another application keeps
 * the option and is only marked.
 */
const cases: Case[] = [
  ["an application", notes, "headless", {}, "allow_session allow_once reject"],
  ["one that was allowed", notes, "headless", { granted: "headless" }, "no card"],
  ["one that was allowed more", notes, "headless", { granted: "headed" }, "no card"],
  [
    "one that was allowed less",
    notes,
    "headed",
    { granted: "headless" },
    "allow_session allow_once reject",
  ],
  ["a terminal", terminal, "headless", {}, "allow_session allow_once reject, high risk"],
  [
    "a terminal after skills",
    terminal,
    "headless",
    { tainted: true, granted: "headless" },
    "allow_once reject, high risk",
  ],
  [
    "another one after skills",
    notes,
    "headless",
    { tainted: true },
    "allow_session allow_once reject, high risk",
  ],
  [
    "the studio by its process",
    { appName: "Chromium", pid: 7 },
    "headless",
    {},
    "SENSITIVE_APP_BLOCKED",
  ],
  [
    "a film of the studio",
    { appName: "Tavren" },
    "record_screen",
    {},
    "allow_session allow_once reject",
  ],
  [
    "a driven browser",
    { appName: "Chromium", pid: 8 },
    "record_screen",
    {},
    "SENSITIVE_APP_BLOCKED",
  ],
  ["a password manager", { appName: "KeePassX" }, "record_screen", {}, "SENSITIVE_APP_BLOCKED"],
  [
    "what only sounds like one",
    { appName: "KeePass" },
    "headless",
    {},
    "allow_session allow_once reject",
  ],
];
for (const [what, target, scope, { tainted = false, granted }, outcome] of cases) {
  test(`what the creator is asked about ${what}`, async () => {
    // A new gate for each row keeps one row's grant from answering the next.
    const gate = gateOf(tainted);
    const ctx = toolContext();
    if (granted) gate.recordApproval(ctx.sessionId, target, granted, "allow_session");
    // A refusal is turned into its code by the second handler, so cards and errors are compared in
    // the same way.
    const found = await gate.buildConfirmDetail(ctx, target, scope).then(
      ({ skipConfirm, options = [], computerUse }) => {
        const ids = options.map(({ id }) => id).join(" ");
        // Object() lets highRisk be read even when the card has no computerUse, which then counts
        // as not high risk.
        return skipConfirm ? "no card" : ids + (Object(computerUse).highRisk ? ", high risk" : "");
      },
      ({ code }) => code,
    );
    assert.equal(found, outcome);
  });
}

test("characters that show nothing don't hide what a control does", () => {
  // Padded to 200 characters, the name is over the limit of 120 for labels until the unseen
  // characters are taken out, which leaves the 11 of "Publish now".
  const button = { role: "button", name: "\u200bPub\u00adlish now".padEnd(200, "\u2060") };
  const publishing = { kind: "high_stakes", actionLabel: "Publish now" };
  assert.deepEqual(classifyElementRisk(button, "click"), publishing);
});

const controls: [label: string, kind: string][] = [
  ["Pagar 12,50 €", "high_stakes"],
  ["Eliminar la cuenta", "high_stakes"],
  ["注文を確定する", "high_stakes"],
  ["결제하기", "high_stakes"],
  ["카카오페이로 결제", "high_stakes"],
  ["자동결제 관리", "safe"],
  ["お支払いと定期購入", "safe"],
  ["刪除帳號", "high_stakes"],
  ["发布", "high_stakes"],
  ["确认支付 ¥68.00", "high_stakes"],
  ["发布时间", "safe"],
  ["公開", "high_stakes"],
  ["公開日", "safe"],
  ["退会する", "high_stakes"],
  ["删除账户", "high_stakes"],
  ["Finalizar pedido", "high_stakes"],
  ["발행", "high_stakes"],
  ["Jetzt kaufen", "high_stakes"],
  ["Endgültig löschen", "high_stakes"],
  ["Publier", "high_stakes"],
  ["S’abonner", "high_stakes"],
  ["Excluir conta", "high_stakes"],
  ["Acquista ora", "high_stakes"],
  ["SATIN AL", "high_stakes"],
  ["Ödeme yap", "high_stakes"],
  ["Оплатить", "high_stakes"],
  ["KAUFEN 4,99 €", "high_stakes"],
  ["Verkaufen", "safe"],
  ["Kameras kaufen: ein Ratgeber", "safe"],
  ["Cartella pubblica", "safe"],
  ["Satın alınanlar", "safe"],
  ["Yayınlanma tarihi", "safe"],
  ["Ödevler", "safe"],
  ["Posten 3", "safe"],
  ["Página siguiente", "safe"],
  ["再生", "safe"],
  ["付款 NT$120", "high_stakes"],
  ["发送消息", "high_stakes"],
  ["メッセージを送信", "high_stakes"],
  ["Nachricht senden", "high_stakes"],
  ["Inscrever-se", "high_stakes"],
  ["ادفع الآن", "high_stakes"],
  ["طرق الدفع", "safe"],
  ["מחק חשבון", "high_stakes"],
  ["ชำระเงิน", "high_stakes"],
  ["วิธีการชำระเงิน", "safe"],
  ["अभी भुगतान करें", "high_stakes"],
];
for (const [name, kind] of controls) {
  test(`a press on "${name}" is ${kind}`, () => {
    assert.equal(classifyElementRisk({ role: "button", name }, "click").kind, kind);
  });
}

// The row in NFD has its sound marks split off from the letters, and meets the composed pattern
// only after visible has put them together again.
for (const [app, code] of [
  ["ターミナル", "SHELL_LAUNCH_BLOCKED"],
  ["Símbolo del sistema", "SHELL_LAUNCH_BLOCKED"],
  ["钥匙串访问", "SENSITIVE_APP_BLOCKED"],
  ["시스템 설정", "SENSITIVE_APP_BLOCKED"],
  ["Systemeinstellungen", "SENSITIVE_APP_BLOCKED"],
  ["Пароли", "SENSITIVE_APP_BLOCKED"],
  ["パスワード".normalize("NFD"), "SENSITIVE_APP_BLOCKED"],
  ["Prompt de Comando", "SHELL_LAUNCH_BLOCKED"],
] as const) {
  // The promise of assert.rejects is returned, so the test waits for it.
  test(`no agent opens "${app}"`, () =>
    assert.rejects(new ComputerTrustGate().assertLaunchAllowed(app), { code }));
}

test("codes and passwords are left to the creator, however their fields are called", () => {
  // Typing is no triggering action, so these cases also show that secrets are tested before the
  // action is.
  const type = (name: string) => classifyElementRisk({ role: "textfield", name }, "type");
  for (const name of [
    "Verification code",
    "验证码",
    "認証番号",
    "암호",
    "Código de un solo uso",
    "Kennwort",
    "رمز التحقق",
    "รหัสยืนยัน",
  ]) {
    assert.throws(() => type(name), { code: "SENSITIVE_CREDENTIAL_FIELD" }, name);
  }
  // Both words for encryption begin with a word for password and must not be refused.
  for (const name of ["암호화 방식", "Şifreleme türü"])
    assert.deepEqual(type(name), { kind: "safe" });
});

test("a browser of the studio's accounts is known by its profile, also when it has just begun", async () => {
  const gate = new ComputerTrustGate({
    browserProfilesRootDir: () => "/profiles/of/accounts",
    inspectProcessCommand: runningCommands(),
  });
  // Asked before the browser starts, so that a list of processes without it is already kept. The
  // later question falls within the ten seconds that a list is kept, and the new process is found
  // only if a miss leads to a fresh list.
  assert.equal(await gate.isManagedBrowserPid(process.pid), false);
  // With -f, tail runs until it is killed, and the profile's path among its arguments becomes part
  // of its command line.
  const browser = spawn("tail", ["-f", "/dev/null", "/profiles/of/accounts/1"]);
  await once(browser, "spawn");
  try {
    // Both windows bear the same name, so only the process can tell them apart. The test's own
    // process is second and has to remain, hence slice(1) below.
    const windows = [browser.pid, process.pid].map((pid = 0) => ({ pid, appName: "Chromium" }));
    assert.deepEqual(await gate.filterWindows(windows, { forRecording: true }), windows.slice(1));
  } finally {
    // Stands in finally so that a failed assertion doesn't leave the process running.
    browser.kill("SIGKILL");
  }
});
