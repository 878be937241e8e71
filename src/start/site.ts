/*
 * Builds what depends on the product's site and joins it in the app's own protocol, through which
 * the editor's files, model files and fonts are served. Two ways to fetch run through it: the app
 * rule's for telemetry and the model store's site requests, and the session's plain one for the
 * rest.
 */
import { IS_PACKAGED, SITE_ORIGIN } from "../core/origins.ts";
import { APP_UI_ORIGIN } from "../core/schemes.ts";
import { createModelStore } from "../models/store/create-model-store.ts";
import { defaultSession } from "../platform/browser/session.ts";
import { appFilesHandler } from "../shell/app-files.ts";
import { installAppProtocol } from "../shell/app-scheme.ts";
import { startUiPacks } from "../shell/packs/start-ui-packs.ts";
import { startTelemetry } from "../shell/telemetry/start-telemetry.ts";
import { currentUiDir } from "../shell/ui-files.ts";
import { createAppRule } from "../shell/update-rule.ts";
import { fontCache } from "../shell/web-fonts.ts";
import { mimeFor } from "../storage/media/media-kinds.ts";

export type Site = ReturnType<typeof startSite>;

/** What the studio has from the product's site: its rule, models, and the editor that pages show. */
export function startSite() {
  // Taken off the session and called on its own, so it must work without `this`.
  const { fetch } = defaultSession;
  const appRule = createAppRule(fetch);
  const telemetry = startTelemetry(appRule.fetch);
  // The flag comes after `init`, so a caller's options can't switch it off.
  const fonts = fontCache((url, init) => fetch(url, { ...init, pastOwnSchemes: true }));
  const modelStore = createModelStore({ siteFetch: appRule.fetch, fetch });
  const uiPacks = startUiPacks(fetch);
  installAppProtocol({
    uiOrigin: APP_UI_ORIGIN,
    siteOrigin: SITE_ORIGIN,
    uiDir: currentUiDir,
    files: appFilesHandler({ store: modelStore, fonts }),
    rule: appRule,
    fetch,
    mimeFor,
    fromSources: !IS_PACKAGED,
  });
  return { appRule, telemetry, modelStore, uiPacks };
}
