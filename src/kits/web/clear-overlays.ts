/**
 * Hides what lies over a page, such as questions about cookies, and lets it scroll again. Gives how many
 * elements that were.
 */
export const CLEAR_OVERLAYS = `(() => {
  const LABELS =
    /cookie|consent|gdpr|onetrust|didomi|usercentrics|cmp-|privacy-banner|newsletter|subscribe|paywall|popup|pop-up|interstitial/i;
  const WORDS = /cookie|consent|privacy preferences|subscribe to|sign up for|newsletter/i;
  let hidden = 0;
  const hide = (element) => {
    element.style.setProperty("display", "none", "important");
    hidden++;
  };
  const isShown = (element) => getComputedStyle(element).display !== "none";
  /** With those of the page's components, as which many a question about cookies comes. */
  const elementsOf = (root) =>
    [...root.querySelectorAll("*")].flatMap((one) =>
      one.shadowRoot ? [one, ...elementsOf(one.shadowRoot)] : [one],
    );
  const elements = document.body ? elementsOf(document.body) : [];
  /** Also what components in it say: a whole site may be one. */
  const textOf = (element) => {
    const inner = [element, ...elementsOf(element)]
      .flatMap(({ shadowRoot }) => [...(shadowRoot?.children ?? [])])
      .filter(isShown);
    return [element, ...inner].map((one) => one.innerText ?? "").join(" ").trim();
  };
  /** What frames in it say can't be read, but they are named for it. */
  const framesOf = (element) =>
    [element, ...elementsOf(element)]
      .filter((one) => one.localName === "iframe" && one.offsetHeight > 1)
      .map(({ title, src }) => title + " " + src.split(/[?#]/)[0].replace("nocookie", ""))
      .join(" ");
  /** What lies at three heights where the element does too, from the front to the back. */
  const pilesAt = (element) =>
    [0.1, 0.5, 0.9]
      .map((down) => element.getRootNode().elementsFromPoint(innerWidth / 2, innerHeight * down))
      .filter((pile) => pile.includes(element));
  const liesOver = (element) => {
    const root = element.getRootNode();
    const isPart = (one) => one.getRootNode() === root && !one.contains(element);
    const covers = pilesAt(element).some((pile) => pile.slice(pile.indexOf(element)).some(isPart));
    return covers || (root.host ? liesOver(root.host) : false);
  };
  /** Whether it stays as the page scrolls past it: parts of that lie over it, and none beneath. */
  const staysBehind = (element) =>
    pilesAt(element).some(([front]) => !element.contains(front)) && !liesOver(element);
  const DIALOGS = 'dialog[open], [role="dialog"], [role="alertdialog"], [aria-modal="true"]';
  for (const one of elements) if (one.matches(DIALOGS) && isShown(one)) hide(one);

  for (const element of elements) {
    const { position, display } = getComputedStyle(element);
    if (!["fixed", "sticky"].includes(position) || display === "none") continue;
    const { width, height } = element.getBoundingClientRect();
    if (width < 1 || height < 1) continue;
    const { id, className } = element;
    const label = [
      id,
      typeof className === "string" ? className : "",
      element.getAttribute("aria-label") ?? "",
    ].join(" ");
    const text = textOf(element);
    const covered = (width * height) / (innerWidth * innerHeight);
    const isFixed = position === "fixed";
    const isBanner =
      isFixed &&
      width > innerWidth / 2 &&
      covered < 0.6 &&
      WORDS.test(text.slice(0, 600) + " " + framesOf(element));
    const isBackdrop =
      isFixed &&
      covered > 0.9 &&
      text.length < 40 &&
      !element.querySelector("main, article, h1") &&
      !staysBehind(element);
    if (LABELS.test(label) || isBanner || isBackdrop) hide(element);
  }

  for (const root of [document.documentElement, document.body]) {
    if (!root) continue;
    const { overflow, overflowY } = getComputedStyle(root);
    if (overflow === "hidden" || overflowY === "hidden") {
      root.style.setProperty("overflow", "auto", "important");
    }
    // Pinned, a long page would end with the window.
    if (getComputedStyle(root).position === "fixed" && root.offsetHeight > innerHeight) {
      root.style.setProperty("position", "static", "important");
    }
  }
  return hidden;
})()`;
