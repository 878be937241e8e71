/**
 * The application's own addresses, scheme://host/path. Inside the browser they are
 * http://host.scheme.localhost/path, which gives every host a secure and lasting origin.
 */

/** `codeCache` asks to keep compiled scripts, which the browser does for all of these hosts. */
export type OwnScheme = { scheme: string; codeCache?: boolean };

/** On a host whose pages have a bridge, the application itself answers the paths that begin so. */
export const BRIDGE_PATHS = "/.application/";
/** With a token behind it, where a page reaches a worker. */
export const PORT_PATH = `${BRIDGE_PATHS}port`;

const HOST = "[a-z0-9-]{1,63}";
// An address whose host goes on here, or has a port or a user name, is a different place.
const HOST_ENDS = String.raw`(?![\w%-]|[.:][\w-]|[^\s/?#\\"<>]*@)`;
const NOTHING = /(?!)/g;

let beginnings: string[] = [];
let ownOrigin = NOTHING;
let browserOrigin = NOTHING;

/** Names the application's schemes, before the browser starts. */
export function registerSchemes(list: OwnScheme[]) {
  const names = list.map(({ scheme }) => scheme);
  for (const name of names) {
    if (!/^[a-z][a-z0-9-]*$/.test(name)) throw new Error(`"${name}" can't be a scheme's name`);
  }
  const anyName = names.join("|") || "(?!)";
  beginnings = names.map((name) => `${name}://`);
  ownOrigin = new RegExp(`(${anyName})://(${HOST})${HOST_ENDS}`, "g");
  browserOrigin = new RegExp(`http://(${HOST})\\.(${anyName})\\.localhost${HOST_ENDS}`, "g");
}

/** Turns every own address in a text into what the browser knows it by. */
export function toBrowserText(text: string): string {
  if (!beginnings.some((beginning) => text.includes(beginning))) return text;
  return text.replace(ownOrigin, "http://$2.$1.localhost");
}

/** Turns every own address in a text of the browser back. */
export function fromBrowserText(text: string): string {
  return text.includes(".localhost") ? text.replace(browserOrigin, "$2://$1") : text;
}

/** Whether the browser's host name, such as "host.scheme.localhost", is one of ours. */
export function isOwnHost(host: string): boolean {
  const origin = `http://${host}`;
  return origin.match(browserOrigin)?.[0] === origin;
}

// What the next piece may still turn into an own address, or into one whose host is too long.
const UNFINISHED = /[a-z0-9-]{0,63}(?::\/?|:\/\/[^\s/?#\\"<>]{0,130})?$/;
const LONGEST_UNFINISHED = 63 + "://".length + 130;

/** `toBrowserText` for a page or a style sheet on its way to the browser. */
export function rewriteBody(body: ReadableStream<Uint8Array>): ReadableStream<Uint8Array> {
  // One character per byte: addresses are ASCII, and all other bytes pass as they are.
  let rest = "";
  const rewriting = new TransformStream<Uint8Array, Uint8Array>({
    transform(piece, browser) {
      const text =
        rest + Buffer.from(piece.buffer, piece.byteOffset, piece.length).toString("latin1");
      const end = text.slice(-LONGEST_UNFINISHED);
      const finished = text.length - end.length + end.search(UNFINISHED);
      rest = text.slice(finished);
      if (finished) browser.enqueue(Buffer.from(toBrowserText(text.slice(0, finished)), "latin1"));
    },
    flush(browser) {
      if (rest) browser.enqueue(Buffer.from(toBrowserText(rest), "latin1"));
    },
  });
  return body.pipeThrough(rewriting);
}

/** How the browser's names of all own hosts end. */
export function ownHostEnds(): string[] {
  return beginnings.map((beginning) => `.${beginning.slice(0, -"://".length)}.localhost`);
}
