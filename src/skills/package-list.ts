import { asList, asRecord, asText } from "../agents/runtimes/loosely.ts";

const MAX_NAME_LENGTH = 64;
const NAME = /^[a-z0-9]+(?:-[a-z0-9]+)*$/;
const VERSION = /^[A-Za-z0-9.-]{1,40}$/;
const DIGEST = /^[0-9a-f]{64}$/;

/** A package as the site offers it. */
export type ListedPackage = {
  name: string;
  version: string;
  /** Of the archive before it was compressed. */
  sha256: string;
  /** The tools that its instructions use. */
  needs: string[];
};

/** Reads the site's list of packages. One that is not as it should be spoils them all. */
export function parseManifest(value: unknown): ListedPackage[] {
  const { packages } = asRecord(value);
  if (!Array.isArray(packages)) throw new Error("the manifest has no packages");
  return packages.map((one) => {
    const { name, version, sha256, needs } = asRecord(one);
    if (asText(name).length > MAX_NAME_LENGTH || !NAME.test(asText(name))) {
      throw new Error(`a package has a name it should not: ${name}`);
    }
    if (!VERSION.test(asText(version))) throw new Error(`${name}: no usable version`);
    if (!DIGEST.test(asText(sha256))) throw new Error(`${name}: no usable checksum`);
    return {
      name: asText(name),
      version: asText(version),
      sha256: asText(sha256),
      needs: asList(needs).filter((tool) => typeof tool === "string"),
    };
  });
}
