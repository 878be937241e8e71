/*
 * Takes a picture from an address, or a logo from SVG markup, and hands it to keepPicture with its
 * name, size and source. Both ways first yield the same Fetched record. From there a JPEG or PNG
 * is read directly, and whatever readPicture turns down is drawn by a browser page and kept as
 * PNG. Addresses pass checkPublicUrl before they are fetched or noted as the source.
 */
import { asRecord } from "../../agents/runtimes/loosely.ts";
import { receiptContent } from "../../agents/tool-server/receipts.ts";
import type { LocalTool } from "../../agents/tool-server/tool-contract.ts";
import { webFetch } from "../../browser/browsing-session.ts";
import { isRefused } from "../../browser/refused-request.ts";
import { sliceUtf16Safe } from "../../platform/files/file-names.ts";
import { checkPublicUrl } from "../../platform/public-address.ts";
import { readBounded } from "../../platform/read-bounded.ts";
import { saying } from "./arguments.ts";
import { mediaTypeOf } from "./download-stream.ts";
import { hostOf, pageFileName } from "./file-names.ts";
import { keepPicture, type WebKitNeeds } from "./keep-material.ts";
import { asPng, readPicture } from "./pictures.ts";
import { rasterizeImage } from "./rasterize-image.ts";
import { SAVE_IMAGE } from "./web-tool-schemas.ts";

const MAX_IMAGE_BYTES = 30 * 1024 * 1024;
const IMAGE_TIMEOUT_MS = 60_000;
const LABEL_LENGTH = 80;
const TOO_LARGE = "the picture is larger than 30 MB";
const PRIVATE =
  "the address leads to this computer or its local network; only public pictures can be kept";

/** So many a storage calls all its files. Pages show them, and what they are is seen by their bytes. */
const NAMELESS = /^((application|binary)\/octet-stream)?$/;
const notPicture = (type: string) =>
  new Error(
    `that address is not a picture (${type || "unknown type"}); open the page with open_page and pick from its pictures`,
  );

type Fetched = { url: URL; type: string; bytes: Buffer };

/** Keeps a picture from the web as material. */
export function saveImageTool(needs: WebKitNeeds): LocalTool {
  return {
    name: "save_image",
    ...SAVE_IMAGE,
    available: () => true,
    async call(args, ctx, signal) {
      const { url: address, svg, page, name } = asRecord(args);
      const referrer = saying(page) ? await checkPublicUrl(page) : undefined;
      const markup = saying(svg);
      // Markup wins over an address: with `svg` given, `url` is neither checked nor fetched.
      const fetched = markup
        ? drawnLogo(markup, referrer)
        : await fetchPicture(await checkPublicUrl(address), referrer, signal);
      const { url, type, bytes } = fetched;
      // A download is already held to this limit while it is read; here it also covers markup.
      if (bytes.length > MAX_IMAGE_BYTES) throw new Error(TOO_LARGE);
      const isNameless = NAMELESS.test(type);
      // A nameless type is passed off as JPEG only to get past the type test in readPicture, which
      // then goes by the bytes, so a PNG is still kept as PNG. If drawing fails as well, a
      // nameless file is reported as no picture, while a named type keeps its own error.
      const picture =
        (await readPicture(bytes, isNameless ? "image/jpeg" : type)) ??
        (await drawn(fetched).catch((error) => {
          throw isNameless ? notPicture(type) : error;
        }));
      const receipt = await keepPicture(needs, ctx, {
        name: `${pageFileName(name, url, "image")}.${picture.type === "jpeg" ? "jpg" : "png"}`,
        bytes: picture.bytes,
        label: sliceUtf16Safe(saying(name)?.trim() ?? `${hostOf(url)} picture`, LABEL_LENGTH),
        width: picture.width,
        height: picture.height,
        source: (referrer ?? url).href,
      });
      return receiptContent(receipt);
    },
  };
}

function drawnLogo(svg: string, page: URL | undefined): Fetched {
  if (!page) throw new Error("`page` is required with `svg`: the page the logo is on");
  // Whitespace may come before the tag, but its name must end there: "<svg>" and "<svg width"
  // pass, "<svgs>" does not.
  if (!/^\s*<svg[\s>]/i.test(svg)) {
    throw new Error("`svg` must be the markup of one <svg> element, as open_page gave it");
  }
  return { url: page, type: "image/svg+xml", bytes: Buffer.from(svg.trim()) };
}

async function drawn({ type, bytes }: Fetched) {
  return asPng(await rasterizeImage(`data:${type};base64,${bytes.toString("base64")}`));
}

async function fetchPicture(
  url: URL,
  referrer: URL | undefined,
  signal: AbortSignal,
): Promise<Fetched> {
  // The minute covers the body as well as the headers, as both are awaited inside the `try`.
  const limit = AbortSignal.timeout(IMAGE_TIMEOUT_MS);
  try {
    const answer = await webFetch(url.href, {
      headers: referrer ? { referer: referrer.href } : {},
      signal: AbortSignal.any([signal, limit]),
    });
    const type = mediaTypeOf(answer);
    const problem = !answer.ok
      ? new Error(`the picture did not load: HTTP ${answer.status}`)
      : !type.startsWith("image/") && !NAMELESS.test(type) && notPicture(type);
    if (problem) {
      // The body won't be read, so it is cancelled to let go of the connection; a failure in that
      // must not hide the real problem.
      await answer.body?.cancel().catch(() => {});
      throw problem;
    }
    return { url, type, bytes: await readBounded(answer, MAX_IMAGE_BYTES, TOO_LARGE) };
  } catch (error) {
    // Asked first, because running out of time shows up as an ordinary abort error from the fetch
    // or the read. A stop by the caller leaves `limit` alone and passes through unchanged.
    if (limit.aborted) throw new Error("the picture did not load in time");
    throw isRefused(error) ? new Error(PRIVATE) : error;
  }
}
