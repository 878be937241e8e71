/*
 * Puts together what agents read about four web tools: for each, a description in prose and a
 * schema of its arguments. Everything is built once, as the module loads, from the small builder
 * functions and from DEVICES. Limits and film sizes are written into the texts from the same
 * values that the schemas or the device table use, so the two can't drift apart. Defaults are told
 * in words alone, so code that reads the arguments has to apply them itself.
 */
import {
  arr,
  bool,
  enumOf,
  int,
  num,
  obj,
  type Schema,
  say,
  str,
} from "../../studio/tool-schemas/builders.ts";
import { cancelSchema, waitSecSchema } from "../media/job-arguments.ts";
import { DEVICES } from "./devices.ts";

/**
 * Stands both in the prose of OPEN_PAGE and as the `maximum` of its `count`, so one change moves
 * both.
 */
export const MAX_SCREENS = 8;
/**
 * Goes to `int` as the lower bound of `maxHeight`. Like the upper one it is measured on the short
 * side: a portrait video of 1080x1920 counts as 1080, not 1920.
 */
export const MIN_VIDEO_HEIGHT = 240;
/**
 * Is spread over what `int` gives, as `maximum`: the builder is handed a description and a lower
 * bound here.
 */
export const MAX_VIDEO_HEIGHT = 4320;

/**
 * Takes a whole entry of DEVICES and reads its film size, which is not the window's size: a
 * desktop page is laid out 1440 wide, while its film comes out as "1920x1080".
 */
const sizeOf = ({ video }: { video: { width: number; height: number } }) =>
  `${video.width}x${video.height}`;
/**
 * Shared by the two tools whose work may outlast a call, CAPTURE_PAGE and DOWNLOAD_VIDEO. Both
 * spread it last, so an argument of their own called `waitSec` or `cancel` would be replaced by
 * these. Neither key is in a `required` list.
 */
const waits: Record<string, Schema> = { waitSec: waitSecSchema, cancel: cancelSchema };

/**
 * The accepted values follow the keys of DEVICES, but the sentence beside them is written by hand:
 * a new device, or another window width, needs its words changed here too.
 */
const deviceSchema = enumOf(
  Object.keys(DEVICES),
  "How the page is shown: `desktop` (a 1440 px wide window) or `phone` (a 390 px wide phone screen). Default desktop.",
);

/** What agents are told of the tools. */
export const OPEN_PAGE = {
  description: say(
    "Opens a public web page in the app's browser and shows it: pictures of the page one screen at a time, plus what the page says about itself (title, description, text, headings, navigation links, the pictures on it with their sizes, logo candidates, icons, main colors and fonts).",
    "Use it to look at a product's own site before a promo, or at the article or post a video is about.",
    "Find pages with your own web search first.",
    `It returns up to ${MAX_SCREENS} screens per call starting at \`from\`; \`screens\` in the answer says how many the page has.`,
    "`find` (a phrase on the page) starts the pictures at the first place it appears.",
    "The browser has no login of the creator's, so pages behind a sign-in show their public face.",
    "To download a video from a link (Douyin, Kuaishou, Xiaohongshu, Bilibili, Weibo, YouTube, TikTok, X, Instagram and the like) use `download_video` instead.",
  ),
  inputSchema: obj(
    {
      url: str("The page address (https://…)."),
      device: deviceSchema,
      from: int("First screen to picture (0 = the top). Default 0."),
      count: { ...int("Screens to picture. Default 3.", 1), maximum: MAX_SCREENS },
      find: str(
        "A phrase on the page: picture from where it first appears instead of from `from`.",
      ),
      text: bool(
        "Include the page facts (text, links, pictures, colors, fonts). Default true; false for pictures only when you already read them.",
      ),
    },
    ["url"],
  ),
};

/**
 * One flat schema serves both values of `what`. It doesn't tie an argument to its mode: `screen`
 * belongs to a picture, `from`, `to` and `seconds` to a recording, and `find` means something else
 * in each. That is why those descriptions begin with the mode they are for. The schema itself
 * demands just `url` and `what`, and a recording of at least 2 seconds.
 */
export const CAPTURE_PAGE = {
  description: say(
    "Keeps part of a public web page as material for the video.",
    "`screen` saves one screen as a sharp picture (twice the pixels of the window, a phone three times).",
    `\`scroll\` records the page scrolling smoothly from one screen to another as a silent video (${sizeOf(DEVICES.desktop)}, or ${sizeOf(DEVICES.phone)} for a phone), easing in and out with a short hold at both ends: the usual shot of a product's site in a promo.`,
    "Screens are numbered as `open_page` numbers them.",
    "The file is added to the project's media and its `assetId` is returned, ready for add_clips, with `inProject`, its path inside the project folder.",
    "`scroll` waits up to waitSec, then answers running with a jobId for wait_jobs while the recording goes on; cancel stops it.",
    "Cookie banners and pop-up dialogs are hidden before the page is pictured or recorded.",
    "Say on screen or in the description where material from the web came from when the video uses it.",
  ),
  inputSchema: obj(
    {
      url: str("The page address (https://…)."),
      what: enumOf(
        ["screen", "scroll"],
        "A picture of one screen, or a recording of the page scrolling.",
      ),
      device: deviceSchema,
      screen: int("`screen`: which screen (0 = the top). Default 0."),
      find: str(
        "`screen`: picture where this phrase first appears instead. `scroll`: start there.",
      ),
      from: int("`scroll`: screen to start at. Default 0."),
      to: int("`scroll`: screen to end at. Default the bottom of the page."),
      seconds: num("`scroll`: length of the recording. Default 10.", { min: 2 }),
      name: str("A short file name saying what it is (`acme-pricing`). Default from the site."),
      ...waits,
    },
    ["url", "what"],
  ),
};

/**
 * Has no list of required arguments, because either `url` or `svg` will do and `page` is needed
 * with `svg` alone. Such conditions are left to the tool, which answers an empty call with "`url`
 * is required".
 */
export const SAVE_IMAGE = {
  description: say(
    "Keeps a picture from the web as material: a product shot, a logo, an image an article shows.",
    "`url` is the picture's own address (from `open_page`'s pictures, logos and icons, or from your search).",
    "For a logo that `open_page` hands over as `svg` markup, pass that markup as `svg` instead.",
    "`page` is the page the picture is on, for sites that serve their pictures only to their own pages.",
    "The picture is added to the project's media (SVG and other formats are drawn into a PNG) and its `assetId` is returned with `inProject`, its path inside the project folder.",
    "Say where a picture came from when the video uses it.",
  ),
  inputSchema: obj({
    url: str("The picture's address."),
    svg: str("Instead of `url`: the markup of a logo `open_page` found drawn in the page."),
    page: str("The page the picture is on (required with `svg`)."),
    name: str("A short file name saying what it is (`acme-logo`). Default from the address."),
  }),
};

/**
 * `range` is held to exactly two numbers, but the schema can't say that the first must be the
 * smaller: [20, 5] passes it. `maxHeight` passes from 240 to 4320, both included.
 */
export const DOWNLOAD_VIDEO = {
  description: say(
    "Downloads a public video from a web link or pasted share text into this project's media: Douyin, Kuaishou, Xiaohongshu, Bilibili, Weibo, YouTube, TikTok, X, Instagram, Vimeo, direct video links, and other sites that Tavren's built-in yt-dlp downloader supports.",
    "Use it instead of `open_page` whenever the creator gives a video link: it handles short links and share copy directly, without triggering sign-in or reading the creator's browser cookies.",
    "The video is saved in the project's `library/` as an MP4 with its audio and registered at once; `assetId`, `inProject`, dimensions, `durationSec`, `hasAudio`, `title` and `source` are returned, ready for read_footage, inspect_media or add_clips.",
    "Pass `range: [fromSec, toSec]` when the cut only needs a stretch of a longer video; `maxHeight` (default 1080, for example 720 for faster reference downloads) caps the resolution.",
    "The call waits up to waitSec, then answers running with a jobId for wait_jobs while the download goes on; cancel stops it.",
    "If a video is private or requires sign-in or verification, stop and ask the creator for the local video file.",
  ),
  inputSchema: obj(
    {
      url: str(
        "The video link or pasted share text containing a public http(s) URL (for example a Douyin share message, YouTube, Bilibili, TikTok, or direct .mp4 link).",
      ),
      range: arr(num(), {
        minItems: 2,
        maxItems: 2,
        description: "Optional [fromSec, toSec] clip range to download instead of the whole video.",
      }),
      maxHeight: {
        ...int(
          "Maximum short-side video resolution in pixels (for example 720 or 1080). Default 1080.",
          MIN_VIDEO_HEIGHT,
        ),
        maximum: MAX_VIDEO_HEIGHT,
      },
      name: str(
        "Optional short file name for the saved video (`ref-ad`). Default from the video title or site.",
      ),
      ...waits,
    },
    ["url"],
  ),
};
