import { glob } from "node:fs/promises";
import { join, sep } from "node:path";
import { removeProfile } from "../../platform/browser/browser-profile.ts";
import { keptPartitions, partition } from "../../platform/guests/partition.ts";
import { partitionForProfile, profilesRoot } from "../profiles/profile-names.ts";
import { accountsFile, ConnectorAccountStore } from "./account-store.ts";

const partitionOf = ({ platform = "", accountId = "" }) =>
  partitionForProfile({ tier: "connector", platform, accountId });

/**
 * Removes the cookies of accounts that nobody lists: a studio that is killed during a sign-in leaves them.
 * No account may be signing in meanwhile.
 */
export async function removeUnlistedAccounts(userDataDir: string) {
  const listed = await new ConnectorAccountStore(accountsFile(userDataDir)).listIfWhole();
  if (!listed) return;
  const known = new Set(listed.map(partitionOf));
  for (const name of await keptPartitions()) {
    if (name.startsWith("persist:connector:") && !known.has(name)) await partition(name).clear();
  }
  const root = profilesRoot(userDataDir);
  for await (const place of glob(join("connector", "*", "*"), { cwd: root })) {
    const [, platform, accountId] = place.split(sep);
    if (!known.has(partitionOf({ platform, accountId }))) await removeProfile(join(root, place));
  }
}
