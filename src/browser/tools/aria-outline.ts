import type { Protocol } from "devtools-protocol";

type Node = Protocol.Accessibility.AXNode;

const INTERACTIVE_ROLES = new Set([
  "button",
  "link",
  "textbox",
  "searchbox",
  "combobox",
  "listbox",
  "option",
  "checkbox",
  "radio",
  "switch",
  "slider",
  "spinbutton",
  "menuitem",
  "menuitemcheckbox",
  "menuitemradio",
  "tab",
  "treeitem",
]);
const STRUCTURAL_ROLES = new Set([
  "banner",
  "navigation",
  "main",
  "complementary",
  "contentinfo",
  "region",
  "form",
  "dialog",
  "alertdialog",
  "heading",
  "list",
  "listitem",
  "table",
  "row",
  "cell",
  "columnheader",
  "rowheader",
  "img",
  "article",
  "section",
  "status",
  "alert",
  "toolbar",
  "tablist",
  "tabpanel",
  "menu",
  "menubar",
]);
const TEXT_ROLES = new Set(["StaticText", "text"]);
/** Their value is what stands in them. */
const VALUED_ROLES = new Set(["textbox", "searchbox", "combobox", "slider", "spinbutton"]);

const MAX_ROLE = 60;
const MAX_NAME = 180;
const MAX_VALUE = 120;

export type OutlineElement = { key: string; role: string; name: string; backendDOMNodeId: number };
export type OutlineOptions = {
  interactiveOnly: boolean;
  maxDepth: number;
  maxNodes: number;
  /** Only what lies in this element. */
  root?: number | undefined;
};

export type OutlineLine = {
  text: string;
  /** Further lines tell what is inside. */
  isOpen?: boolean;
};
/** Hears of each element that can be acted on, and says how it is called. */
export type NameElement = (element: OutlineElement, line: OutlineLine) => string;

/** The lines that tell what a page shows, and the elements in them that can be acted on. */
export class Outline {
  #lines: OutlineLine[] = [];
  isTruncated = false;
  #options: OutlineOptions;
  /** The heads of frames don't count. */
  #count = 0;

  constructor(options: OutlineOptions) {
    this.#options = options;
  }

  toString(): string {
    return this.#lines.map(({ text, isOpen }) => (isOpen ? `${text}:` : text)).join("\n");
  }

  addFrame(nodes: Node[], frame: { index: number; url: string }, name: NameElement) {
    if (nodes.length === 0) return;
    const { index, url } = frame;
    const byId = new Map(nodes.map((node) => [node.nodeId, node]));
    if (index > 0) {
      this.#lines.push({ text: `- iframe ${quoted(url || `frame-${index}`)}`, isOpen: true });
    }
    const visit = this.#visitor(byId, index, name);
    for (const root of this.#rootsOf(nodes)) {
      if (this.isTruncated) break;
      visit(root, 0);
    }
  }

  #rootsOf(nodes: Node[]): Node[] {
    const { root } = this.#options;
    if (root !== undefined) {
      return nodes.filter((node) => node.backendDOMNodeId === root).slice(0, 1);
    }
    const inner = new Set(nodes.flatMap(({ childIds = [] }) => childIds));
    const roots = nodes.filter(({ nodeId }) => !inner.has(nodeId));
    return roots.length > 0 ? roots : nodes.slice(0, 1);
  }

  #visitor(byId: Map<string, Node>, index: number, name: NameElement) {
    const { interactiveOnly, maxDepth } = this.#options;
    const prefix = index > 0 ? `f${index}_` : "";
    let elements = 0;

    const visit = (node: Node, depth: number) => {
      if (this.#isFull()) return;
      if (depth > maxDepth) return;
      const role = axString(node.role, MAX_ROLE);
      const label = axString(node.name, MAX_NAME);
      const children = (node.childIds ?? []).flatMap((id) => byId.get(id) ?? []);
      const isText = TEXT_ROLES.has(role);
      const isActive = INTERACTIVE_ROLES.has(role);
      const tells =
        (STRUCTURAL_ROLES.has(role) && (label !== "" || children.length > 0)) ||
        (isText && label !== "");
      if (node.ignored || !(isActive || (tells && !interactiveOnly))) {
        for (const child of children) visit(child, depth);
        return;
      }
      this.#count++;
      const indent = "  ".repeat(index > 0 ? depth + 1 : depth);
      if (isText) {
        this.#lines.push({ text: `${indent}- text: ${quoted(label)}` });
        return;
      }
      const line: OutlineLine = { text: "" };
      this.#lines.push(line);
      const { backendDOMNodeId } = node;
      const key = `${prefix}e${elements + 1}`;
      const isNamed = isActive && typeof backendDOMNodeId === "number";
      if (isNamed) elements++;
      const ref = isNamed ? ` [${name({ key, role, name: label, backendDOMNodeId }, line)}]` : "";
      const said = label && ` ${quoted(label)}`;
      line.text = `${indent}- ${role}${said}${formatLineAttributes(node, role)}${ref}`;
      const inside = children.filter((child) => !repeats(child, label));
      if (inside.length === 0 || depth >= maxDepth) return;
      line.isOpen = true;
      for (const child of inside) {
        if (this.#isFull()) return;
        visit(child, depth + 1);
      }
    };
    return visit;
  }

  #isFull(): boolean {
    this.isTruncated ||= this.#count >= this.#options.maxNodes;
    return this.isTruncated;
  }
}

/** Whether a node only says again how its parent is called. */
const repeats = (child: Node, label: string) =>
  TEXT_ROLES.has(axString(child.role, MAX_ROLE)) && axString(child.name, MAX_NAME) === label;

const quoted = (text: string) => JSON.stringify(text);

function axString(given: Protocol.Accessibility.AXValue | undefined, length: number): string {
  const { value } = given ?? {};
  if (value === undefined || value === null) return "";
  return String(value).replace(/\s+/g, " ").trim().slice(0, length);
}

function formatLineAttributes(node: Node, role: string): string {
  const properties = new Map(node.properties?.map(({ name, value }) => [`${name}`, value?.value]));
  const is = (name: string) => [true, "true"].includes(properties.get(name));
  const level = properties.get("level");
  const checked = properties.get("checked");
  const expanded = properties.get("expanded");
  const value = VALUED_ROLES.has(role) ? axString(node.value, MAX_VALUE) : "";
  const items = [
    role === "heading" && ["number", "string"].includes(typeof level) && `level=${level}`,
    is("checked") && "checked",
    checked === "mixed" && "checked=mixed",
    is("selected") && "selected",
    expanded === true && "expanded",
    expanded === false && "collapsed",
    is("disabled") && "disabled",
    is("multiline") && "multiline",
    value && `value=${quoted(value)}`,
  ].filter(Boolean);
  return items.length > 0 ? ` [${items.join(", ")}]` : "";
}
