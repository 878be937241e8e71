import { scoped } from "../../core/log.ts";
import { APP_WORK_OWNER, workEnded, workStarted } from "../../core/running-work.ts";
import { publicPlaces } from "../../platform/browser/guarded-session.ts";
import { type Partition, partition } from "../../platform/guests/partition.ts";
import { systemResolve } from "../../platform/public-address.ts";
import { matchesDomainAllowlist } from "../cdp/allowed-domains.ts";
import {
  BROWSER_PERMISSIONS,
  guestMayNavigate,
  isAllowedAuthenticatedSessionUrl,
} from "../guest-policy.ts";
import type { BrowserProfile } from "./browser-profile.ts";

const log = scoped("browser");

/** The pages of a profile have a partition, and one judge of the addresses that they go to. */
export type GuardedPages = { partition: Partition; mayNavigate(address: string): boolean };

type GuardedSessionOptions = {
  partition: string;
  tier: BrowserProfile["tier"];
  allowedDomains?: string[] | undefined;
  allowDownloads?: boolean;
};

const configuredPartitions = new Map<string, GuardedPages>();

/** Sets a partition's bounds, which hold until it is forgotten, whatever is asked for later. */
export function prepareGuardedPageSession(options: GuardedSessionOptions): GuardedPages {
  const { partition: name, tier, allowedDomains = [], allowDownloads = false } = options;
  const known = configuredPartitions.get(name);
  if (known) return known;
  const isEphemeral = tier === "ephemeral-public";
  const own = partition(name);
  own.rules = {
    // Accounts may live at addresses that only the creator's network knows by name.
    addressesOf: isEphemeral
      ? (to) => publicPlaces(to)
      : async ({ host }) => {
          const address = `http://${host.includes(":") ? `[${host}]` : host}/`;
          return isAllowedAuthenticatedSessionUrl(address) ? systemResolve(host) : [];
        },
    savesFiles: allowDownloads,
    noteFile(file, isComing) {
      if (isComing) workStarted(APP_WORK_OWNER, file, "media");
      else workEnded(APP_WORK_OWNER, file);
    },
    mayUse: (permission) => !isEphemeral && BROWSER_PERMISSIONS.includes(permission),
  };
  const prepared: GuardedPages = {
    partition: own,
    mayNavigate(address) {
      if (!guestMayNavigate(address)) return false;
      if (!/^https?:/i.test(address)) return true;
      const { protocol, host, hostname } = new URL(address);
      if (allowedDomains.length && !matchesDomainAllowlist(hostname, allowedDomains)) {
        const blocked = "blocked main-frame navigation outside allowed domains";
        log.warn(`${blocked} (${hostname}) in ${name}`);
        return false;
      }
      // The creator may open a preview with the name and password that it asks for.
      const isCreators = tier === "workspace-browser";
      return isAllowedAuthenticatedSessionUrl(isCreators ? `${protocol}//${host}/` : address);
    },
  };
  configuredPartitions.set(name, prepared);
  return prepared;
}

/** The partition gets its bounds anew with its next use. */
export function forgetPreparedSession(name: string) {
  configuredPartitions.delete(name);
}
