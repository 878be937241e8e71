/*
 * Builds the bar as a data: address and reads back what its links say. The model's texts are
 * escaped into one HTML page whose links lead to an origin that never resolves, so a click matters
 * only as an address to be parsed into an action. Builder and parser share that origin and the
 * "/action?do=" form, so they have to change together. The remaining functions pick the platform
 * name and the message key for the bar's texts.
 */
import { escapeHtml } from "../../core/escape-html.ts";
import type { Locale } from "../../core/locales.ts";
import type { ShellMessageKey } from "../../core/shell-messages/en.ts";

/**
 * The guest window places the page below the bar by this number and the style gives the nav the
 * same height, so neither overlap nor gap appears between them.
 */
export const WORKBENCH_BAR_HEIGHT = 44;
/** No host can ever have a name below "invalid". */
const WORKBENCH_ACTION_ORIGIN = "https://account-window.invalid";

const PLATFORM_DISPLAY_NAMES: Record<string, { zh: string; en: string }> = {
  douyin: { zh: "抖音", en: "Douyin" },
  xiaohongshu: { zh: "小红书", en: "Xiaohongshu" },
  bilibili: { zh: "哔哩哔哩", en: "Bilibili" },
  kuaishou: { zh: "快手", en: "Kuaishou" },
  weixin_channels: { zh: "微信视频号", en: "WeChat Channels" },
};

export function localizedPlatformName(platform: string, locale: Locale): string {
  // hasOwn keeps inherited names out: "constructor" would otherwise find a function, whose "en" is
  // undefined. An unknown platform is shown by its own id.
  const names = Object.hasOwn(PLATFORM_DISPLAY_NAMES, platform) && PLATFORM_DISPLAY_NAMES[platform];
  if (!names) return platform;
  return locale.startsWith("zh") ? names.zh : names.en;
}

export type BarModel = {
  title: string;
  platformLabel: string;
  accountLabel?: string | undefined;
  bannerText: string;
  doneLabel: string;
  cancelLabel: string;
  showDoneButton: boolean;
};

const STYLE = `
  html, body { margin: 0; height: 100%; overflow: hidden; background: #fff; }
  nav { display: flex; align-items: center; gap: 12px; height: ${WORKBENCH_BAR_HEIGHT}px;
    box-sizing: border-box; padding: 0 12px; user-select: none; background: #1c1c20; color: #eee;
    font: 13px/1.4 system-ui, sans-serif; }
  b { flex: none; max-width: 40%; padding: 3px 10px; border-radius: 6px; background: #34343b;
    font-weight: 600; white-space: nowrap; overflow: hidden; text-overflow: ellipsis; }
  span { flex: 1; max-height: 36px; overflow: hidden; overflow-wrap: anywhere; }
  a { flex: none; padding: 5px 14px; border-radius: 6px; color: #eee; text-decoration: none;
    border: 1px solid #55555e; }
  a.primary { background: #3d6be0; border-color: #3d6be0; color: #fff; }
  a:focus-visible { outline: 2px solid #9db6ff; outline-offset: 1px; }`;

/** The bar above an account's page, as an address. It needs no script: its links are its buttons. */
export function buildWorkbenchBarDataUrl(model: BarModel): string {
  const { title, platformLabel, accountLabel, bannerText, doneLabel, cancelLabel } = model;
  // A missing or empty account label is dropped before joining, so "Douyin" stands alone without a
  // trailing dot.
  const badge = escapeHtml([platformLabel, accountLabel].filter(Boolean).join(" · "));
  const banner = escapeHtml(bannerText);
  // Only the label is escaped here. The action and kind go in as they stand, so they must stay
  // literals.
  const link = (action: string, label: string, kind = "") =>
    `<a${kind} href="${WORKBENCH_ACTION_ORIGIN}/action?do=${action}">${escapeHtml(label)}</a>`;
  const done = model.showDoneButton ? link("confirm", doneLabel, ' class="primary"') : "";
  // The policy lets inline styles in and nothing else. The text is made well formed before
  // encoding because encodeURIComponent throws on a lone surrogate.
  const html = `<!doctype html><html><head><meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="default-src 'none'; style-src 'unsafe-inline';">
<title>${escapeHtml(title)}</title><style>${STYLE}</style></head>
<body><nav><b>${badge}</b><span title="${banner}">${banner}</span>${done}${link("cancel", cancelLabel)}</nav></body></html>`;
  // A site may name its member with half an emoji.
  return `data:text/html;charset=utf-8,${encodeURIComponent(html.toWellFormed())}`;
}

/** What a link of the bar says. */
export function parseWorkbenchBarActionUrl(address: string): "confirm" | "cancel" | null {
  // URL.parse gives null instead of throwing, and the missing origin then fails the comparison, so
  // text that is no address ends as null too.
  const url = URL.parse(address);
  if (url?.origin !== WORKBENCH_ACTION_ORIGIN || url.pathname !== "/action") return null;
  const action = url.searchParams.get("do");
  return action === "confirm" || action === "cancel" ? action : null;
}

const BANNERS = [
  "workbench.signInBanner",
  "workbench.verifyBanner",
  "workbench.reviewBanner",
  "workbench.mismatchBanner",
] as const satisfies ShellMessageKey[];
export type BannerKey = (typeof BANNERS)[number];

/** What the bar asks for, by the wanted text or else by the reason. */
export function bannerKeyToShellKey(requested: string, reason: string): BannerKey {
  // A wanted key counts only if it is one of the four. Otherwise the reason decides, and a reason
  // not named below gets the verify banner.
  const known = BANNERS.find((key) => key === requested);
  if (known) return known;
  if (reason === "login_required" || reason === "passkey_webauthn") return "workbench.signInBanner";
  if (reason === "form_mismatch") return "workbench.mismatchBanner";
  return reason === "manual_review_handoff" ? "workbench.reviewBanner" : "workbench.verifyBanner";
}
