import { GuestView } from "./guest-view.ts";

/**
 * Runs in a document that shows pages of outside sites, in this layer's own world. Each has a view: in an
 * element `<web-view src partition>` of the document, or below a bar that the document is.
 */
(() => {
  if ("guestViews" in globalThis) return;
  const views = new Map<number, GuestView>();
  const ofElement = new WeakMap<Element, GuestView>();
  let last = 0;

  function add(element: HTMLElement): GuestView {
    const view = new GuestView(element, ++last);
    views.set(view.number, view);
    return view;
  }

  function found(element: HTMLElement) {
    if (ofElement.has(element) || !element.isConnected) return;
    const view = add(element);
    ofElement.set(element, view);
    view.tell({
      does: "open",
      src: element.getAttribute("src") ?? "",
      partition: element.getAttribute("partition") ?? "",
      size: view.size,
    });
    for (const where of ["back", "forward", "reload"] as const) {
      element.addEventListener(`go-${where}`, () => view.tell({ does: "go", where }));
    }
  }

  function lost(element: Element) {
    const view = ofElement.get(element);
    if (!view || element.isConnected) return; // it has only moved
    view.end();
    views.delete(view.number);
    ofElement.delete(element);
  }

  const inTree = (node: Node) =>
    node instanceof HTMLElement
      ? [...(node.localName === "web-view" ? [node] : []), ...node.querySelectorAll("web-view")]
      : [];
  new MutationObserver((changes) => {
    for (const { type, target, addedNodes, removedNodes } of changes) {
      if (type === "attributes") {
        const src = (target as Element).getAttribute("src") ?? "";
        ofElement.get(target as Element)?.tell({ does: "load", src });
      }
      for (const node of removedNodes) inTree(node).forEach(lost);
      for (const node of addedNodes) for (const one of inTree(node)) found(one as HTMLElement);
    }
  }).observe(document, { subtree: true, childList: true, attributeFilter: ["src"] });

  const guestViews = {
    /** Watches for elements that want to show a page. */
    begin() {
      for (const one of inTree(document.documentElement)) found(one as HTMLElement);
    },
    /** Fills the document below its bar, and gives the view's number. */
    below(barPx: number): number {
      const element = document.createElement("div");
      element.style.cssText = `position: fixed; inset: ${barPx}px 0 0; z-index: 1`;
      document.documentElement.append(element);
      const view = add(element);
      view.focus();
      return view.number;
    },
    /** Gives no promise: the debugger would keep one for each picture. */
    draw(number: number, picture: string) {
      views.get(number)?.draw(picture);
    },
    point: (number: number, cursor: string, tip: string) => views.get(number)?.point(cursor, tip),
    write: (number: number, composes: boolean) => views.get(number)?.write(composes),
    place: (number: number, x: number, y: number) => views.get(number)?.place(x, y),
    menu: (number: number) => views.get(number)?.openMenu(),
    /** Whether the keyboard is in a view, whose page then does it. */
    edit(command: string): boolean {
      const view = [...views.values()].find(({ element }) => element.matches(":focus-within"));
      view?.tell({ does: "edit", command });
      return view !== undefined;
    },
    dropped: (number: number, file: number) => views.get(number)?.dropped[file],
    /** What the page can read of its guest, at the element itself. */
    label(number: number, facts: Record<string, string>) {
      const element = views.get(number)?.element;
      for (const [name, value] of Object.entries(facts)) element?.setAttribute(name, value);
    },
  };
  Object.assign(globalThis, { guestViews });
})();
