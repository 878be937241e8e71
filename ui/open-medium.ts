import { ALL_FORMATS, Input, UrlSource } from "mediabunny";

/** A medium is read from one end to the other: not much of it is worth keeping in memory. */
const KEPT_BYTES = 8 * 2 ** 20;

export const openMedium = (address: string) =>
  new Input({
    source: new UrlSource(address, { maxCacheSize: KEPT_BYTES }),
    formats: ALL_FORMATS,
  });
