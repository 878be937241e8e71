/*
 * Renders a heading with bullet points that slide in one after another. The graphic's id ties the
 * parts together: it scopes the style, prefixes the ids of the points and leads the timeline's
 * selectors, so markup and timeline have to change together.
 */
import { FILLING, scopedStyle } from "./scoped-style.ts";
import type { RenderedGraphic, Slots } from "./template-registry.ts";
import { escapeHtml, str, strArr } from "./text-conversions.ts";
import { from } from "./timeline.ts";

export function renderList(slots: Slots, id: string): RenderedGraphic {
  const title = str(slots.title);
  const items = strArr(slots.items);
  // An empty title stays an empty string here, so no heading element is made.
  const heading = title && `<div class="list-title" data-edit="title">${escapeHtml(title)}</div>`;
  // The index in data-edit is the item's place in the slot's array.
  const points = items.map(
    (item, i) =>
      `<li id="${id}-li${i}"><span class="mk"></span><span data-edit="items.${i}">${escapeHtml(item)}</span></li>`,
  );
  const style = scopedStyle(id, [
    [
      ".list-root",
      FILLING,
      "display:flex;flex-direction:column;justify-content:center;padding:0 9%",
    ],
    [
      ".list-title",
      "font-family:var(--font-head);font-size:64px;font-weight:800;color:var(--fg)",
      "margin-bottom:48px",
    ],
    ["ul", "list-style:none;margin:0;padding:0;display:flex;flex-direction:column;gap:36px"],
    [
      "li",
      "display:flex;align-items:center;gap:28px;font-family:var(--font-body);font-size:54px",
      "font-weight:600;color:var(--fg)",
    ],
    [
      ".mk",
      "flex:none;width:26px;height:26px;background:var(--accent);box-shadow:var(--glow)",
      "border-radius:6px",
    ],
  ]);
  // The points overlap: each takes 0.3 seconds but starts 0.12 after the one before. The third,
  // with i = 2, starts at 0.39 and ends at 0.69.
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
    innerHtml: `<div class="list-root">${heading}<ul>${points.join("")}</ul></div>\n${style}`,
    timelineBody: timeline.join("\n"),
  };
}
