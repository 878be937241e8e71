/*
 * Tells the studio itself, protected applications and terminals apart by matching a target's name
 * and bundle ID against lists of patterns. Each list is compiled once into a function that returns
 * the name that matched, or undefined, so the result serves as a test and as text for a message.
 * What follows from a match is up to the caller: in the tests, launching a protected application
 * and launching a terminal are refused with different codes.
 */
import { visible } from "./element-risk.ts";
import type { ComputerTarget } from "./target.ts";

type Named = Pick<ComputerTarget, "bundleId"> & { appName?: string };

/** Tells applications by a name or identifier that is as one of these. */
function appsNamed(patterns: string[]): (target: Named) => string | undefined {
  // The patterns are joined as they stand, so each must bring its own anchors. One that ends in
  // "\b" instead of "$" also takes longer identifiers with a further part after a dot. Without the
  // g flag, the shared expression keeps no position between calls.
  const any = new RegExp(patterns.join("|"), "i");
  // Cleaning composes split characters, so a decomposed "パスワード" still meets its pattern. A missing
  // field turns into an empty string and is skipped. The name is tried before the bundle ID, and
  // the cleaned form is what callers get back.
  return ({ appName, bundleId }) =>
    [appName, bundleId].map(visible).find((name) => name && any.test(name));
}

/**
 * Anchored at both ends, so a longer name that merely begins like the studio's isn't taken for it.
 */
const TAVREN_APP_PATTERNS = [
  String.raw`^com\.tavren\.desktop$`,
  String.raw`^tavren(?:\.exe)?$`,
  "^tavren desktop$",
];
export const asTavren = appsNamed(TAVREN_APP_PATTERNS);

/** What keeps secrets, asks for them, or rules the computer: no agent gets near it. */
const TIER1_SENSITIVE_APP_PATTERNS = [
  // Password managers.
  String.raw`^com\.1password\b`,
  String.raw`^com\.agilebits\.onepassword`,
  String.raw`^1password(?:\.exe)?$`,
  String.raw`^com\.bitwarden\b`,
  String.raw`^bitwarden(?:\.exe)?$`,
  String.raw`^org\.keepassxc\b`,
  String.raw`^keepassxc?(?:\.exe)?$`,
  String.raw`^com\.lastpass\b`,
  String.raw`^lastpass(?:\.exe)?$`,
  String.raw`^com\.dashlane\b`,
  String.raw`^dashlane(?:\.exe)?$`,
  // macOS: keychain, security prompts, settings.
  String.raw`^com\.apple\.keychainaccess$`,
  "^keychain access$",
  String.raw`^com\.apple\.passwords$`,
  "^passwords$",
  String.raw`^com\.apple\.securityagent$`,
  "^securityagent$",
  String.raw`^com\.apple\.universalaccessauthwarn$`,
  "^universalaccessauthwarn$",
  String.raw`^com\.apple\.coreservices\.uiagent$`,
  "^coreservicesuiagent$",
  String.raw`^com\.apple\.usernotificationcenter$`,
  "^usernotificationcenter$",
  String.raw`^com\.apple\.systempreferences$`,
  "^system settings$",
  "^system preferences$",
  // The same in the languages of creators.
  "^(?:钥匙串访问|鑰匙圈存取|キーチェーンアクセス|키체인 접근|acceso a llaveros)$",
  "^(?:密[码碼]|パスワード|암호|contraseñas)$",
  "^(?:系统(?:偏好)?设置|系統(?:偏好)?設定|システム(?:環境)?設定|시스템 (?:환경)?설정)$",
  "^(?:ajustes|configuración|preferencias) del sistema$",
  "^(?:schlüsselbundverwaltung|trousseaux? d['’]accès|acesso às chaves|accesso portachiavi|связка ключей)$",
  "^(?:passwörter|mots de passe|senhas|palavras-passe|пароли|şifreler|parolalar|كلمات السر|סיסמאות|รหัสผ่าน|पासवर्ड)$",
  "^(?:systemeinstellungen|(?:réglages|préférences) système|(?:ajustes|preferências|definições) do sistema)$",
  "^(?:(?:impostazioni|preferenze) di sistema|системные настройки|sistem (?:ayarları|tercihleri)|إعدادات النظام|הגדרות המערכת)$",
  // Windows: prompts, security, consoles.
  String.raw`^credentialuibroker(?:\.exe)?$`,
  String.raw`^consent(?:\.exe)?$`,
  String.raw`^sechealthui(?:\.exe)?$`,
  String.raw`^regedit(?:\.exe)?$`,
  String.raw`^mmc(?:\.exe)?$`,
  // Wallets.
  String.raw`^io\.metamask\b`,
  "^metamask$",
  String.raw`^com\.ledger\.live$`,
  String.raw`^ledger live(?:\.exe)?$`,
  "^phantom$",
  String.raw`^exodus(?:\.exe)?$`,
];
/**
 * A plain name has to match as a whole: "Passwords" is protected and "Passwords Helper" isn't.
 */
export const asProtected = appsNamed(TIER1_SENSITIVE_APP_PATTERNS);

/** Terminals, shells and what runs scripts: whoever types there can do anything. */
const TERMINAL_PATTERNS = [
  String.raw`^com\.apple\.terminal$`,
  String.raw`^terminal(?:\.app)?$`,
  String.raw`^com\.googlecode\.iterm2$`,
  "^iterm2?$",
  String.raw`^dev\.warp\b`,
  String.raw`^warp(?:\.exe)?$`,
  String.raw`^com\.mitchellh\.ghostty$`,
  "^ghostty$",
  String.raw`^org\.alacritty$`,
  String.raw`^alacritty(?:\.exe)?$`,
  String.raw`^net\.kovidgoyal\.kitty$`,
  "^kitty$",
  String.raw`^com\.github\.wez\.wezterm$`,
  String.raw`^wezterm(?:-gui)?(?:\.exe)?$`,
  String.raw`^co\.zeit\.hyper$`,
  String.raw`^hyper(?:\.exe)?$`,
  String.raw`^cmd(?:\.exe)?$`,
  "^command prompt$",
  "^(?:终端|終端機|ターミナル|터미널)$",
  "^(?:命令提示符|命令提示字元|コマンド ?プロンプト|명령 프롬프트|símbolo del sistema)$",
  "^(?:eingabeaufforderung|invite de commandes|(?:prompt|linha) de comandos?|prompt dei comandi|komut istemi)$",
  "^(?:терминал|командная строка|الوحدة الطرفية|موجه الأوامر|מסוף|שורת הפקודה|เทอร์มินัล|พร้อมท์คำสั่ง|टर्मिनल)$",
  String.raw`^powershell(?:\.exe)?$`,
  String.raw`^pwsh(?:\.exe)?$`,
  String.raw`^wt(?:\.exe)?$`,
  String.raw`^windowsterminal(?:\.exe)?$`,
  "^windows terminal$",
  String.raw`^bash(?:\.exe)?$`,
  "^zsh$",
  "^sh$",
  "^fish$",
  String.raw`^node(?:\.exe)?$`,
  String.raw`^python3?(?:\.exe)?$`,
  "^osascript$",
  String.raw`^wscript(?:\.exe)?$`,
  String.raw`^cscript(?:\.exe)?$`,
  String.raw`^mshta(?:\.exe)?$`,
];
/**
 * Short names depend on both anchors, as "^sh$" would otherwise also match "Shortcuts". In the
 * tests, acting on a terminal that is already there brings a card marked as high risk, while
 * launching one is refused.
 */
export const asTerminal = appsNamed(TERMINAL_PATTERNS);
