import { dirname, join } from "node:path";
import { application, folder } from "../platform/identity.ts";
import { devEnv, devOnly } from "./dev-env.ts";
import type { Locale } from "./locales.ts";
import { APP_UI_ORIGIN, DESKTOP_UI_ORIGIN } from "./schemes.ts";
import { appLanguage } from "./settings.ts";

/** The product's web sites. Who publishes the application names their own here. */
export const PRODUCTION_SITE_URL = "https://tavren.example";
export const PREVIEW_SITE_URL = "https://preview.tavren.example";
const ALLOWED_PACKAGED_SITES = [PRODUCTION_SITE_URL, PREVIEW_SITE_URL];
/** The site that this build belongs to. */
const BUILT_IN_SITE_URL = PRODUCTION_SITE_URL;
const DEVELOPMENT_SITE_URL = "http://localhost:3005";

const THIS_COMPUTER = ["localhost", "127.0.0.1", "[::1]"];

const WORKBENCH_PAGE = /^(\/[a-z]{2}(-[A-Za-z]+)?)?\/(studio|login|desktop\/signed-in)(\/|$)/;
const SITE_PATH = /^\/(api|auth)\//;

export function packagedSiteUrl(configured: string | undefined): string {
  const address = configured?.trim();
  if (!address) return PRODUCTION_SITE_URL;
  const url = URL.parse(address);
  if (!url) throw new Error(`Invalid packaged site URL: ${address}`);
  if (!ALLOWED_PACKAGED_SITES.includes(url.origin)) {
    const allowed = ALLOWED_PACKAGED_SITES.join(" or ");
    throw new Error(`Packaged site URL must be ${allowed}: ${url.origin}`);
  }
  return url.origin;
}

export function uiOriginOf(packaged: boolean, devServer: string | undefined): string {
  const address = devOnly(packaged, devServer);
  if (!address) return DESKTOP_UI_ORIGIN;
  const url = new URL(address);
  if (url.protocol !== "http:" || !THIS_COMPUTER.includes(url.hostname)) {
    throw new Error(
      "TAVREN_UI_DEV_URL must name a dev server on this computer " +
        `(http://localhost:<port>), not ${address}`,
    );
  }
  return url.origin;
}

export function isPreviewSite(origin: string): boolean {
  return origin === PREVIEW_SITE_URL;
}

export const IS_PACKAGED = application.isPackaged;

/** Where the product's site answers: its services and its sign-in. */
export const SITE_URL =
  devEnv("TAVREN_SITE_URL") ??
  (IS_PACKAGED ? packagedSiteUrl(BUILT_IN_SITE_URL) : DEVELOPMENT_SITE_URL);
export const SITE_ORIGIN = new URL(SITE_URL).origin;

/** In development, the folder of editor pages that is served in place of the shipped one. */
export const UI_DIR_OVERRIDE = IS_PACKAGED
  ? null
  : (devEnv("TAVREN_UI_DIR") ??
    join(dirname(folder("application")), "dist", "desktop-ui", "client"));

/** Where the editor pages come from: the only pages that may speak to the main process. */
export const UI_ORIGIN = uiOriginOf(IS_PACKAGED, process.env.TAVREN_UI_DEV_URL);
export const UI_FROM_DEV_SERVER = UI_ORIGIN !== APP_UI_ORIGIN;

export const IS_PREVIEW_BUILD = IS_PACKAGED && isPreviewSite(SITE_ORIGIN);
export const DEVTOOLS_ALLOWED = !IS_PACKAGED || process.env.TAVREN_DEVTOOLS === "1";
export const UPDATES_ENABLED =
  IS_PACKAGED && !IS_PREVIEW_BUILD && process.env.TAVREN_DISABLE_UPDATE !== "1";

export function workbenchHome(locale: Locale): string {
  return `/${locale}/studio`;
}

/** The address of the start page, in the language of the moment. */
export function startUrl(): string {
  return UI_ORIGIN + workbenchHome(appLanguage().get());
}

/** Whether a path of the UI origin is a page, which links from outside may open. */
export function isWorkbenchPage(path: string): boolean {
  return WORKBENCH_PAGE.test(path);
}

/** Whether the site itself answers at a path of the UI origin, also with pages: its sign-in is one. */
export function isSitePath(path: string): boolean {
  return SITE_PATH.test(path);
}

/** Whether a path of the UI origin may stay in an application window: a page or a site service. */
export function isWorkbenchPath(path: string): boolean {
  return isWorkbenchPage(path) || isSitePath(path);
}
