import { z } from "zod";
import { projectId, text, word } from "./fields.ts";

/** The most tabs that one report may carry. */
export const BROWSER_MAX_TABS = 50;

/** What editor pages, stored accounts and signed documents call a page of the application itself. */
export const IN_APP = "electron";

/** Names a publishing platform. */
export const PublishPlatformId = text(2, 32, /^[a-z][a-z0-9_]+$/);
const accountId = word(3, 80);
const tabId = text(1, 100);
/** The number of the page that shows the tab. */
const webContentsId = z.int().positive();

export const ConnectorsList = z.strictObject({ platform: PublishPlatformId.optional() }).nullish();

export const ConnectorsConnect = z.strictObject({
  platform: PublishPlatformId,
  transport: z.enum([IN_APP, "chrome-cdp"]).optional(),
  unattachedAuth: z.boolean().optional(),
});
export type ConnectorsConnect = z.infer<typeof ConnectorsConnect>;

export const ConnectorAccountRef = z.strictObject({ accountId });
export const ConnectorsOpenWorkbench = z
  .strictObject({ accountId: accountId.optional() })
  .nullish();

export const WorkbenchHandoffAction = z.strictObject({
  action: z.enum(["confirm", "cancel"]),
  targetId: text(1, 120).optional(),
});

export const BrowserNavigated = z.strictObject({
  requestId: text(1, 100),
  result: z.discriminatedUnion("error", [
    z.strictObject({ tabId, webContentsId, error: z.undefined().optional() }),
    z.strictObject({ error: z.enum(["no_browser", "failed"]) }),
  ]),
});
export type BrowserNavigated = z.infer<typeof BrowserNavigated>;

export const BrowserTabs = z.strictObject({
  projectId,
  tabs: z
    .array(
      z.strictObject({
        tabId,
        webContentsId: webContentsId.nullable(),
        url: text(0, 4000),
        title: text(0, 500),
        active: z.boolean(),
      }),
    )
    .max(BROWSER_MAX_TABS),
  shown: z.boolean(),
});
export type BrowserTabs = z.infer<typeof BrowserTabs>;
