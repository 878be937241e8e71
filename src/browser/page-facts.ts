export type PageHeading = { level: 1 | 2 | 3; text: string };
export type PageImage = {
  url: string;
  alt?: string;
  width: number;
  height: number;
  /** How many windows down the page its top lies. */
  screen: number;
};
export type PageLogo =
  | { url: string; alt?: string; width?: number; height?: number }
  /** Drawn in the page itself. */
  | { svg: string; width: number; height: number };

/** What a page says of itself and looks like. What wasn't found is left out. */
export type PageFacts = {
  url: string;
  title: string;
  description?: string;
  siteName?: string;
  themeColor?: string;
  ogImage?: string;
  text: string;
  textTruncated: boolean;
  headings: PageHeading[];
  links: { text: string; url: string }[];
  images: PageImage[];
  logos: PageLogo[];
  icons: string[];
  colors: { color: string; share: number }[];
  fonts: { role: "headings" | "text" | "buttons"; family: string }[];
  /** How many window heights tall it is. */
  screens: number;
};

/** A document and the components in it: whole sites lie in those, and a document's own lists leave them out. */
export const ROOTS_OF = `function rootsOf(root) {
  const inner = [...root.querySelectorAll("*")].flatMap(({ shadowRoot }) => shadowRoot ?? []);
  return [root, ...inner.flatMap(rootsOf)];
}`;

/** Gives the `PageFacts` of the page that it is evaluated in, and leaves the page as it was. */
export const FACTS_SCRIPT = String.raw`(() => {
  const [page, ...components] = (${ROOTS_OF})(document);
  const all = (selector) =>
    [page, ...components].flatMap((root) => [...root.querySelectorAll(selector)]);
  const collapsed = (text, most) =>
    String(text ?? "").replace(/\s+/g, " ").trim().slice(0, most);
  /** Longer ones are whole pictures that lie in the page itself, and would drown all else. */
  const isAddress = (text) => !!text && text.length <= 2000;
  const absolute = (address) => {
    if (!isAddress(address)) return undefined;
    try {
      return new URL(address, location.href).href;
    } catch {
      return undefined;
    }
  };
  const meta = (selector) =>
    document.querySelector("meta" + selector)?.getAttribute("content")?.trim() || undefined;
  const topOf = (element) => element.getBoundingClientRect().top + scrollY;
  const known = () => {
    const seen = new Set();
    return (value) => !seen.has(value) && !!seen.add(value);
  };
  /** A record without what wasn't found. */
  const found = (record) =>
    Object.fromEntries(Object.entries(record).filter(([, value]) => value !== undefined));

  // Where a page puts off drawing what is far from its window, the browser gives no text of that.
  const atOnce = new CSSStyleSheet();
  atOnce.replaceSync(":not([hidden]) { content-visibility: visible !important }");
  for (const root of [page, ...components]) root.adoptedStyleSheets.push(atOnce);

  /** Of what isn't shown, the browser gives all text: that of its style sheets too. */
  const isShown = (one) => {
    const range = new Range();
    range.selectNode(one);
    return range.getClientRects().length > 0;
  };
  const shown = components.flatMap((root) => [...root.children]).filter(isShown);
  const rendered = [document.body, ...shown]
    .map((one) => one?.innerText ?? "")
    .filter(Boolean)
    .join("\n")
    .replace(/[ \t]+/g, " ")
    .replace(/\n\s*\n\s*\n/g, "\n\n")
    .trim();

  const headings = all("h1, h2, h3")
    .map((one) => ({ level: Number(one.tagName[1]), text: collapsed(one.innerText, 160) }))
    .filter(({ text }) => text)
    .slice(0, 40);

  const isNewLink = known();
  const links = all(":is(header, nav, footer) a[href]")
    .map((one) => ({
      text: collapsed(one.innerText, 80) || collapsed(one.getAttribute("aria-label"), 80),
      url: absolute(one.getAttribute("href")),
    }))
    .filter(({ text, url }) => text && /^https?:/.test(url ?? "") && isNewLink(url))
    .slice(0, 40);

  for (const root of [page, ...components]) root.adoptedStyleSheets.pop();

  /** Where a page offers files of several sizes, the browser tells how large it shows one, not how large that is. */
  const sizeOf = (one) => {
    const { currentSrc, naturalWidth: width, naturalHeight: height } = one;
    const sources = one.closest("picture")?.querySelectorAll("source") ?? [];
    const offered = [one, ...sources].flatMap(({ srcset }) => {
      const words = srcset.trim().split(/\s+/); // "a.jpg 400w,b.jpg 800w" has three
      return words.map((word, at) => {
        const [, size, unit] = /^([\d.]+)([wx])(?:,|$)/.exec(word) ?? [];
        return { size, unit, url: size && words[at - 1]?.replace(/^(?:[\d.]+[wx])?,/, "") };
      });
    });
    const { size, unit } = offered.find(({ url }) => absolute(url) === currentSrc) ?? {};
    const scale = width && size ? Number(size) / (unit === "w" ? width : 1) : 1;
    return { width: Math.round(width * scale), height: Math.round(height * scale) };
  };

  const pictures = all("img").filter(({ currentSrc }) => isAddress(currentSrc));
  const isNewImage = known();
  const images = pictures
    .map((one) => ({ one, ...sizeOf(one) }))
    .filter(({ width, height }) => width >= 160 && height >= 100)
    .filter(({ one }) => isNewImage(one.currentSrc))
    .slice(0, 40)
    .map(({ one, width, height }) =>
      found({
        url: one.currentSrc,
        alt: collapsed(one.alt, 120) || undefined,
        width,
        height,
        screen: Math.max(0, Math.floor(topOf(one) / innerHeight)),
      }),
    );

  const seemsLogo = (element) => {
    for (let at = element, level = 0; at && level < 3; at = at.parentElement, level++) {
      const told = ["id", "class", "alt", "aria-label", "src"].map((name) => at.getAttribute(name));
      if (/logo|brand/i.test(told.join(" "))) return true;
    }
    return false;
  };
  const isNewLogo = known();
  const logos = pictures
    .filter((one) => seemsLogo(one) && isNewLogo(one.currentSrc))
    .map((one) => {
      const { width, height } = sizeOf(one);
      return found({
        url: one.currentSrc,
        alt: collapsed(one.alt, 80) || undefined,
        width: width || undefined,
        height: height || undefined,
      });
    });
  for (const one of all("svg image, svg use")) {
    const address = one.getAttribute("href") ?? one.getAttribute("xlink:href");
    const url = absolute(address);
    if (url && !url.includes("#") && seemsLogo(one) && isNewLogo(url)) logos.push({ url });
  }

  const PAINTS = ["fill", "stroke", "stroke-width", "opacity", "fill-opacity", "stroke-opacity"];
  const drawn = (svg) => {
    const box = svg.getBoundingClientRect();
    const [width, height] = [Math.round(box.width), Math.round(box.height)];
    const copy = svg.cloneNode(true);
    const copies = [copy, ...copy.querySelectorAll("*")];
    [svg, ...svg.querySelectorAll("*")].forEach((element, at) => {
      const style = getComputedStyle(element);
      for (const name of PAINTS) {
        const value = style.getPropertyValue(name);
        if (value) copies[at].setAttribute(name, value);
      }
    });
    copy.setAttribute("xmlns", "http://www.w3.org/2000/svg");
    if (!copy.hasAttribute("viewBox")) copy.setAttribute("viewBox", "0 0 " + width + " " + height);
    copy.setAttribute("width", width);
    copy.setAttribute("height", height);
    copy.removeAttribute("class");
    const markup = copy.outerHTML.replaceAll("currentColor", getComputedStyle(svg).color);
    return { svg: markup, width, height };
  };
  const isHomeLink = (one) =>
    ["/", "./", location.origin + "/"].includes(one.closest("a")?.getAttribute("href"));
  const DRAWINGS =
    'header svg, nav svg, a[href="/"] svg, svg[class*="logo" i], [class*="logo" i] svg, [aria-label*="logo" i] svg';
  let drawings = 0;
  for (const svg of all(DRAWINGS)) {
    if (drawings === 3 || logos.length >= 8) break;
    const { width, height } = svg.getBoundingClientRect();
    if (svg.parentElement?.closest("svg") || width < 16 || height < 12) continue;
    if (topOf(svg) > innerHeight || !(isHomeLink(svg) || seemsLogo(svg))) continue;
    const logo = drawn(svg);
    if (logo.svg.length > 20000 || !isNewLogo(logo.svg)) continue;
    logos.push(logo);
    drawings++;
  }

  const icons = all('link[rel~="icon" i], link[rel="apple-touch-icon" i], link[rel="mask-icon" i]')
    .map((one) => absolute(one.getAttribute("href")))
    .filter(Boolean)
    .slice(0, 6);

  const hexOf = (value) => {
    const [, r, g, b, alpha] =
      /^rgba?\((\d+), *(\d+), *(\d+)(?:, *([\d.]+))?\)$/.exec(value) ?? [];
    if (r === undefined || (alpha !== undefined && Number(alpha) < 0.5)) return undefined;
    return "#" + [r, g, b].map((one) => Number(one).toString(16).padStart(2, "0")).join("");
  };
  const weights = new Map();
  const weigh = (value, weight) => {
    const color = hexOf(value);
    if (color && weight) weights.set(color, (weights.get(color) ?? 0) + weight);
  };
  const windowArea = innerWidth * innerHeight;
  const COLOURED =
    "body, header, nav, main, section, footer, div, a, button, h1, h2, h3, p, span, li";
  for (const element of all(COLOURED)) {
    const box = element.getBoundingClientRect();
    const area = box.width * box.height;
    if (!area || box.top + scrollY > 6 * innerHeight) continue;
    const style = getComputedStyle(element);
    if (style.visibility === "hidden" || style.display === "none") continue;
    weigh(style.backgroundColor, Math.min(area, windowArea));
    if (!element.childElementCount && element.textContent.trim()) weigh(style.color, area / 2);
  }
  const total = [...weights.values()].reduce((sum, weight) => sum + weight, 0) || 1;
  const colors = [...weights]
    .sort(([, a], [, b]) => b - a)
    .slice(0, 8)
    .map(([color, weight]) => ({ color, share: Math.round((weight / total) * 100) / 100 }));

  const fonts = Object.entries({
    headings: "h1, h2",
    text: "p, body",
    buttons: 'button, a[class*="btn"], a[class*="button"]',
  }).flatMap(([role, selector]) => {
    const element = document.querySelector(selector);
    const [first = ""] = element ? getComputedStyle(element).fontFamily.split(",") : [];
    const family = first.replace(/["']/g, "").trim();
    return family ? [{ role, family }] : [];
  });

  const { scrollHeight } = document.documentElement;
  return found({
    url: location.href,
    title: collapsed(document.title, 200),
    description: meta('[name="description"]') ?? meta('[property="og:description"]'),
    siteName: meta('[property="og:site_name"]'),
    themeColor: meta('[name="theme-color"]'),
    ogImage: absolute(meta('[property="og:image"]') ?? meta('[name="twitter:image"]')),
    text: rendered.slice(0, 12000),
    textTruncated: rendered.length > 12000,
    headings,
    links,
    images,
    logos: logos.slice(0, 8),
    icons,
    colors,
    fonts,
    screens: Math.max(1, Math.ceil(scrollHeight / innerHeight)),
  });
})()`;
