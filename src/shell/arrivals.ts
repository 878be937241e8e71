import { faultMessage, plainAddress, scoped } from "../core/log.ts";
import {
  browserUrl,
  isAllowedNavigation,
  isDeepLinkTarget,
  isUiOrigin,
} from "../core/navigation.ts";
import { IS_PACKAGED, startUrl, UI_ORIGIN } from "../core/origins.ts";
import { openInBrowser } from "../core/system-browser.ts";
import { app } from "../platform/app.ts";
import { registerLinks } from "../platform/link-handler.ts";
import { DEEP_LINK_SCHEME, findDeepLinkArg, resolveDeepLink } from "./deep-links.ts";
import { OpenFileQueue } from "./open-file-queue.ts";
import { findOpenFileArgs } from "./open-paths.ts";

const log = scoped("lifecycle");

type LinkHandler = (link: string) => void;
let deliver: LinkHandler | undefined;
let pending: string | undefined;

/** Files that the creator opened with the application, kept from the very start. */
export const openFiles = new OpenFileQueue();

/** Takes what this copy was started with, and from now on what is opened with the application. */
export function installArrivals() {
  takeArguments(process.argv, process.cwd());
  app.takeArrivals(({ argv, cwd }) => {
    if (!takeArguments(argv, cwd)) deliver?.("");
  });
  if (!IS_PACKAGED) return;
  registerLinks(DEEP_LINK_SCHEME).catch((error) =>
    log.warn(`links to the app won't open it: ${faultMessage(error)}`),
  );
}

/** Takes the link or the files that a copy of the application was started with. */
function takeArguments(argv: string[], workingDirectory: string): boolean {
  const link = findDeepLinkArg(argv);
  if (link) {
    receiveDeepLink(link);
    return true;
  }
  const paths = findOpenFileArgs(argv, { isDefaultApp: true, workingDirectory });
  openFiles.enqueue(paths);
  return paths.length > 0;
}

function receiveDeepLink(link: string) {
  const address = resolveDeepLink(link, UI_ORIGIN);
  if (!address) {
    log.warn(`ignored deep link ${plainAddress(link)}`);
    return;
  }
  log.info(`deep link → ${new URL(address).pathname}`);
  if (deliver) deliver(address);
  else pending = address;
}

/** Takes the links that arrive from outside. An empty one only brings the application forward. */
export function onDeepLink(handler: LinkHandler) {
  deliver = handler;
  const waiting = consumePendingDeepLink();
  if (waiting) handler(waiting);
}

export function consumePendingDeepLink(): string | undefined {
  const link = pending;
  pending = undefined;
  return link;
}

/** The page that a link opens here. Any other page of the site opens in the system's browser. */
export function pageOf(link: string): string | undefined {
  if (isDeepLinkTarget(link)) return link;
  if (isAllowedNavigation(link)) {
    log.warn(`ignored a link to ${new URL(link).pathname}: not a page`);
    return;
  }
  const address = browserUrl(link);
  if (address) {
    openInBrowser(address).catch((error) =>
      log.warn(`the browser did not open: ${faultMessage(error)}`),
    );
  }
  return;
}

/** The page that the first window shows for what has arrived already. */
export function firstPage(): string | undefined {
  const link = consumePendingDeepLink();
  const page = link && pageOf(link);
  return page || (openFiles.hasPending() ? startUrl() : undefined);
}

const LANGUAGE = "(/[a-z]{2}(-[A-Za-z]+)?)?";
const HOME = new RegExp(`^${LANGUAGE}/studio/?$`);
const SIGN_IN_OR_WELCOME = new RegExp(`^${LANGUAGE}/(login|desktop/signed-in|studio/welcome)(/|$)`);

/** What opened files mean to the page at an address. */
export function classifyPageForOpenFiles(
  url: string,
  isOurs = isUiOrigin,
): "foreign" | "home" | "auth-or-welcome" | "other" {
  if (!isOurs(url)) return "foreign";
  const { pathname } = new URL(url);
  if (HOME.test(pathname)) return "home";
  return SIGN_IN_OR_WELCOME.test(pathname) ? "auth-or-welcome" : "other";
}
