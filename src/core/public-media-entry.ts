/** A media file of this computer as pages and agents see it. */
export type PublicMediaEntry = {
  handle: string;
  /** Empty when the file has none. */
  contentSig: string;
  url: string;
  name: string;
  size: number;
  mtimeMs: number;
  mime: string;
  path: string;
};
