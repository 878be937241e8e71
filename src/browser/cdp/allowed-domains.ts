const plain = (host: string) => host.trim().toLowerCase().replace(/\.+$/, "");

/** Whether a host is one of a list: by its name, by "*." and what it ends with, or by "*" alone. */
export function matchesDomainAllowlist(hostname: string, patterns: string[]): boolean {
  const host = plain(hostname);
  return (
    host !== "" &&
    patterns.map(plain).some((pattern) => {
      if (pattern === "*" || pattern === host) return true;
      if (!pattern.startsWith("*.")) return false;
      const suffix = pattern.slice(2);
      return host === suffix || host.endsWith(`.${suffix}`);
    })
  );
}

/** Refuses an address outside the hosts of a list. Without any, all are in it. */
export function assertUrlAllowedByDomains(url: URL, allowedDomains: string[] = []) {
  if (!allowedDomains.length || matchesDomainAllowlist(url.hostname, allowedDomains)) return;
  const allowed = allowedDomains.join(", ");
  const refused = `${url.hostname} is outside this profile's allowed domains (${allowed})`;
  throw new Error(`disallowed_domain: ${refused}`);
}
