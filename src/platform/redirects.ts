/** An address, and what it answered if it was asked. */
export type Reached = { url: URL; answer?: Response };

/**
 * Asks an address, then the one that its answer leads to, and so on, each only after it was checked.
 * When it ends at a redirect all the same, that one leads nowhere or was one too many.
 */
export async function followRedirects(
  address: string,
  how: {
    check(address: string): Promise<URL>;
    /** Must not follow redirects itself. */
    ask(url: URL): Promise<Response>;
    maxRequests: number;
    /** Whether an address is good enough as it is. */
    isEnough?(url: URL): boolean;
  },
): Promise<Reached> {
  let url = await how.check(address);
  for (let requests = 1; !how.isEnough?.(url); requests++) {
    const answer = await how.ask(url);
    const { status, headers } = answer;
    if (status < 300 || status > 399) return { url, answer };
    await answer.body?.cancel().catch(() => {});
    const location = headers.get("location");
    if (!location) return { url, answer };
    // Servers also name files in letters of their own, and a header is read byte by byte.
    const written = location.replace(
      /[\x80-\xff]/g,
      (byte) => `%${byte.charCodeAt(0).toString(16)}`,
    );
    url = await how.check(new URL(written, url).href);
    if (requests === how.maxRequests) return { url, answer };
  }
  return { url };
}
