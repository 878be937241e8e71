import type { PublicMediaEntry } from "../src/core/answers/media.ts";

/**
 * Where a medium is played from. It names the content: from an address that a page has played from
 * before it may play the old film again, whatever lies there now.
 */
export const mediaAddress = ({ url, contentSig }: PublicMediaEntry) => `${url}?${contentSig}`;
