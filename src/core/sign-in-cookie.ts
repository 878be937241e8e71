/** Whether a cookie says who is signed in at the site. */
export function isSignInCookie(
  siteOrigin: string,
  { name, domain }: { name: string; domain: string },
): boolean {
  const { hostname } = new URL(siteOrigin);
  const site = domain.replace(/^\./, "");
  const isOfSite = hostname === site || hostname.endsWith(`.${site}`);
  return isOfSite && name.includes("session_token");
}
