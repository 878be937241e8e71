/*
 * Gives an agent a public page as text and pictures. The address is checked before the page is
 * opened, the facts come first, and then a run of screens is scrolled to and captured one after
 * the other. A phrase to find decides where the run starts. The page is closed however the call
 * ends.
 */
import { asRecord } from "../../agents/runtimes/loosely.ts";
import type { LocalTool, ToolContent } from "../../agents/tool-server/tool-contract.ts";
import { checkPublicUrl } from "../../platform/public-address.ts";
import { clampInt, deviceOf, saying } from "./arguments.ts";
import { preview } from "./pictures.ts";
import { notFound, openWebPage } from "./web-page.ts";
import { MAX_SCREENS, OPEN_PAGE } from "./web-tool-schemas.ts";

const SCREENS = 3;

const text = (said: string): ToolContent => ({ type: "text", text: said });

/** Shows agents a public page. */
export function openPageTool(): LocalTool {
  return {
    name: "open_page",
    ...OPEN_PAGE,
    available: () => true,
    async call(args) {
      const { url, device, from, count, find, text: wantsFacts } = asRecord(args);
      const address = await checkPublicUrl(url);
      const page = await openWebPage(address.href, deviceOf(device));
      try {
        const facts = await page.facts();
        const { screens } = facts;
        const brief = { url: facts.url, title: facts.title, screens };
        const parts = [text(JSON.stringify(wantsFacts === false ? brief : facts))];
        let first = clampInt(from, 0, screens - 1, 0);
        const phrase = saying(find);
        if (phrase) {
          const { top, isFound } = await page.scrollTo({ find: phrase });
          // With screens 810 high, a phrase at 1700 lies on screen 2, counted from 0.
          first = Math.floor(top / page.css.height);
          parts.push(text(isFound ? `"${phrase}" is on screen ${first}` : notFound(phrase)));
        }
        // On a page of 5 screens, 3 from screen 4 on end at 5, which gives one picture.
        const end = Math.min(screens, first + clampInt(count, 1, MAX_SCREENS, SCREENS));
        for (let screen = first; screen < end; screen++) {
          const isPlaced = phrase !== undefined && screen === first;
          // The phrase's screen is captured where the search left the page; scrolling to the
          // screen's edge could cut the phrase off.
          if (!isPlaced) await page.scrollTo({ screen });
          parts.push(text(`screen ${screen} of ${screens}`), await preview(await page.capture()));
        }
        return parts;
      } finally {
        await page.close();
      }
    },
  };
}
