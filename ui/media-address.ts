import type { PublicMediaEntry } from "../src/core/answers/media.ts";

const { localFile, stillOf } = window.tavrenDesktop;

/** What a page shows of a medium: browsers can't read the photos of some phones. */
export async function seenOf(medium: PublicMediaEntry): Promise<PublicMediaEntry> {
  if (!/^image\/hei[cf]$/.test(medium.mime)) return medium;
  const photo = await localFile(medium.contentSig);
  return (photo && (await stillOf(photo.file))) ?? medium;
}

/**
 * Where a medium is played from. It names the content: from an address that a page has played from
 * before it may play the old film again, whatever lies there now.
 */
export const mediaAddress = ({ url, contentSig }: PublicMediaEntry) => `${url}?${contentSig}`;
