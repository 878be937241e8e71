import { urlOrigin } from "../core/navigation.ts";

/** Links that the system hands to this application. */
export const DEEP_LINK_SCHEME = "tavren";

export function findDeepLinkArg(argv: string[], scheme = DEEP_LINK_SCHEME): string | undefined {
  return argv.find((argument) => argument.startsWith(`${scheme}://`));
}

/** The address of the editor that a link names: what follows its scheme is a path there. */
export function resolveDeepLink(
  link: string,
  uiOrigin: string,
  scheme = DEEP_LINK_SCHEME,
): string | null {
  const url = URL.parse(link);
  if (url?.protocol !== `${scheme}:`) return null;
  const { host, pathname, search, hash } = url;
  const path = (host + pathname + search + hash).replace(/^\/+/, "");
  const target = URL.parse(path, `${uiOrigin}/`);
  return target && urlOrigin(target) === uiOrigin ? target.href : null;
}
