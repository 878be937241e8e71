import { textMarkup } from "../display-text/display-text.ts";
import { languageMark, textStyle } from "./reading-order.ts";
import { FILLING, LINES, scopedStyle } from "./scoped-style.ts";
import type { RenderedGraphic, Slots } from "./template-registry.ts";
import { n, str, strArr } from "./text-conversions.ts";
import { from } from "./timeline.ts";

/** The height of a title and of each item, and how much they may take of the canvas, of the lowest one too. */
const TITLE_PX = 105;
const ITEM_PX = 114;
const HIGHEST_PCT = 90;
const LOWEST_PX = 1080;

export function renderList(slots: Slots, id: string): RenderedGraphic {
  const title = str(slots.title);
  const items = strArr(slots.items);
  const heading = title && `<div class="list-title" data-edit="title">${textMarkup(title)}</div>`;
  const points = items.map(
    (item, i) =>
      `<li id="${id}-li${i}"><span class="mk"></span><span data-edit="items.${i}">${textMarkup(item)}</span></li>`,
  );
  const highPx = TITLE_PX + ITEM_PX * items.length;
  const fits = highPx <= (HIGHEST_PCT / 100) * LOWEST_PX;
  const sized = (px: number) =>
    fits ? `${px}px` : `min(${px}px,${n((HIGHEST_PCT * px) / highPx)}cqh)`;
  const whole = [title, ...items].join("");
  const style = scopedStyle(id, [
    [
      ".list-root",
      FILLING,
      "display:flex;flex-direction:column;justify-content:center;padding:0 9%",
      textStyle(whole),
      LINES,
      "container-type:size",
    ],
    [
      ".list-title",
      `font-family:var(--font-head);font-size:${sized(64)};font-weight:800;color:var(--fg)`,
      `margin-bottom:${sized(48)}`,
    ],
    [
      "ul",
      `list-style:none;margin:0;padding:0;display:flex;flex-direction:column;gap:${sized(36)}`,
    ],
    [
      "li",
      `display:flex;align-items:center;gap:${sized(28)};font-family:var(--font-body);font-size:${sized(54)}`,
      "font-weight:600;color:var(--fg)",
    ],
    [
      ".mk",
      `flex:none;width:${sized(26)};height:${sized(26)};background:var(--accent);box-shadow:var(--glow)`,
      "border-radius:6px",
    ],
  ]);
  const timeline = [
    from(`#${id} .list-title`, { autoAlpha: 0, y: 20, duration: 0.3 }, 0),
    ...items.map((_, i) =>
      from(
        `#${id}-li${i}`,
        { autoAlpha: 0, x: -40, duration: 0.3, ease: "power2.out" },
        0.15 + 0.12 * i,
      ),
    ),
  ];
  return {
    innerHtml: `<div class="list-root"${languageMark(whole)}>${heading}<ul>${points.join("")}</ul></div>\n${style}`,
    timelineBody: timeline.join("\n"),
  };
}
