import { DeclarativePlatformAdapterSchema, type PlatformAdapter } from "./adapter-document.ts";
import { BILIBILI } from "./bilibili.ts";
import { DOUYIN } from "./douyin.ts";
import { XIAOHONGSHU } from "./xiaohongshu.ts";

/** The documents that this build has, by their platforms. */
export function loadBundledPublishAdapters(): Map<string, PlatformAdapter> {
  const documents = [DOUYIN, XIAOHONGSHU, BILIBILI].map((document) =>
    DeclarativePlatformAdapterSchema.parse(document),
  );
  return new Map(documents.map((document) => [document.platform, document]));
}
