import { isLocale, type Locale } from "./locales.ts";
import { isSitePath, isWorkbenchPage, isWorkbenchPath, SITE_ORIGIN, UI_ORIGIN } from "./origins.ts";
import { DESKTOP_APP_SCHEME, MEDIA_SCHEME, WORK_SCHEME } from "./schemes.ts";
import { isExternalOpenable } from "./system-browser.ts";

/** Node reports no origin for the application's own schemes, though they have one. */
const STANDARD_SCHEMES = [DESKTOP_APP_SCHEME, MEDIA_SCHEME, WORK_SCHEME].map((name) => `${name}:`);

/** Other origins whose pages may open inside an application window. */
const DEFAULT_NAVIGATION_ALLOWLIST: RegExp[] = [];

export function urlOrigin(url: URL): string | null {
  if (url.origin !== "null") return url.origin;
  return STANDARD_SCHEMES.includes(url.protocol) && url.host
    ? `${url.protocol}//${url.host}`
    : null;
}

export function originOf(address: string): string | null {
  const url = URL.parse(address);
  return url && urlOrigin(url);
}

export function isUiOrigin(address: string): boolean {
  return originOf(address) === UI_ORIGIN;
}

/** Whether an address shows the editor, and not a page that the site has on the same origin. */
export function isEditorPage(address: string): boolean {
  return isUiOrigin(address) && !isSitePath(new URL(address).pathname);
}

/** Whether an address may open inside an application window. */
export function isAllowedNavigation(address: string): boolean {
  const url = URL.parse(address);
  const origin = url && urlOrigin(url);
  if (!origin) return false;
  if (origin === UI_ORIGIN) return isWorkbenchPath(url.pathname);
  return DEFAULT_NAVIGATION_ALLOWLIST.some((pattern) => pattern.test(origin));
}

/** Whether a link from outside may open an address as a page. */
export function isDeepLinkTarget(address: string): boolean {
  return isUiOrigin(address) && isWorkbenchPage(new URL(address).pathname);
}

/** Where a project opens for agents, out of the creator's sight. */
export function toolHostUrl(origin: string, locale: Locale, projectId: string): string {
  return `${origin}/${locale}/studio/${encodeURIComponent(projectId)}?host=tools`;
}

/** The language that a page of the studio is shown in. */
export function pageLocale(address = ""): Locale {
  const [locale] = URL.parse(address)?.pathname.split("/").filter(Boolean) ?? [];
  return isLocale(locale) ? locale : "en";
}

/** Whether an address shows a project's studio page, in any language and whatever it is asked with. */
export function showsToolHostProject(address: string, origin: string, projectId: string): boolean {
  const url = URL.parse(address);
  if (!url || urlOrigin(url) !== origin) return false;
  const [, page, project = "", ...more] = url.pathname.split("/").filter(Boolean);
  try {
    return page === "studio" && more.length === 0 && decodeURIComponent(project) === projectId;
  } catch {
    return false;
  }
}

/** The address to open in the system's browser instead, if there is one. */
export function browserUrl(address: string): string | null {
  const url = URL.parse(address);
  if (!url) return null;
  if (urlOrigin(url) === UI_ORIGIN) return SITE_ORIGIN + url.pathname + url.search + url.hash;
  return isExternalOpenable(address) ? address : null;
}

/** What becomes of a navigation. Pages that are not the application's own have other guards. */
export function navigationVerdict(
  address: string,
  ownWindow: boolean,
): "allow" | "browser" | "block" {
  if (!ownWindow || isAllowedNavigation(address)) return "allow";
  return browserUrl(address) === null ? "block" : "browser";
}
