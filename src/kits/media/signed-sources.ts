import type { PublicMediaEntry } from "../../core/answers/media.ts";
import type { Source } from "./media-sources.ts";

/** What is found out about a source is kept by its content signature. */
export type Signed = Source & { sig: string };
export type SigningNeeds = { registerMedia(paths: string[]): Promise<PublicMediaEntry[]> };

/** The same sources with their signatures; null for what can't be read. */
export async function signedSources(
  { registerMedia }: SigningNeeds,
  sources: Source[],
): Promise<(Signed | null)[]> {
  const unsigned = sources.filter(({ sig }) => !sig).map(({ path }) => path);
  const found = unsigned.length > 0 ? await registerMedia(unsigned) : [];
  const sigs = new Map(found.map(({ path, contentSig }) => [path, contentSig]));
  return sources.map((source) => {
    const sig = source.sig || sigs.get(source.path);
    return sig ? { ...source, sig } : null;
  });
}
