import type { DesktopInfo } from "../core/desktop-info.ts";
import { IPC } from "../core/ipc-table.ts";
import { askNow, expose } from "../platform/page-side/bridge-world.ts";
import { cache } from "./cache.ts";
import { documents } from "./documents.ts";
import { keptMedia } from "./kept-media.ts";
import { media } from "./media.ts";
import { projects } from "./projects.ts";
import { system } from "./system.ts";
import { voice } from "./voice.ts";

const info = askNow(IPC.getInfo) as DesktopInfo;
const { uiOrigin, appVersion, siteOrigin, platform, arch } = info;

/** All that an editor page can reach of the application. */
const bridge = {
  appVersion,
  siteOrigin,
  platform,
  arch,
  ...media,
  ...system,
  projects,
  documents,
  keptMedia,
  cache,
  voice,
};
export type Bridge = typeof bridge;

if (location.origin === uiOrigin) expose("tavrenDesktop", bridge);
