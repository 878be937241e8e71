import { type Page, pages } from "./browser/pages.ts";
import { logger } from "./log.ts";
import { doRole, type MenuRole, ROLE_KEYS } from "./menu-roles.ts";
import type { MenuEntry } from "./page-side/words.ts";

const log = logger("menu");

export type MenuItem = {
  type?: "separator" | "checkbox";
  label?: string;
  /** What the system does by itself. */
  role?: MenuRole;
  /** Such as "CmdOrCtrl+Shift+R". */
  accelerator?: string;
  enabled?: boolean;
  checked?: boolean;
  submenu?: MenuItem[];
  click?(): void;
};

let menu: MenuItem[] = [];

/** Gives all windows this menu, in place of an earlier one. */
export function setMenu(template: MenuItem[]) {
  menu = template;
  for (const page of pages.all()) show(page);
}

pages.on("created", (page) => {
  if (page.isHidden) return;
  page.on("word", (word, frame) => {
    if (!frame.isMain) return;
    if ("wants" in word) show(page);
    if ("chosen" in word) choose(page, word.chosen);
  });
});

function show(page: Page) {
  if (page.isHidden || !page.getURL()) return; // its document asks when it is there
  page.runBeside(`takeMenu(${JSON.stringify(entriesOf(menu))})`).catch(() => {}); // it has gone
}

function entriesOf(items: MenuItem[], above = ""): MenuEntry[] {
  return items.map((item, number) => {
    const { type, label = "", role, enabled = true, checked, submenu } = item;
    // By itself a Mac's browser would first ask the pages that nobody sees, and stay.
    const quits = role === "quit" && process.platform === "darwin";
    const accelerator = quits ? "CmdOrCtrl+Q" : item.accelerator;
    const path = `${above}${number}`;
    if (type === "separator") return { path };
    const named = accelerator?.replace("CmdOrCtrl", "Ctrl") ?? (role && ROLE_KEYS[role]);
    const keys = process.platform === "darwin" ? named?.replace("Ctrl", "Cmd") : named;
    return {
      path,
      label,
      ...(keys && { keys, hasOwnKeys: accelerator !== undefined }),
      ...(!enabled && { isDisabled: true }),
      ...(checked && { isChecked: true }),
      ...(submenu && { entries: entriesOf(submenu, `${path}.`) }),
    };
  });
}

async function choose(page: Page, path: string) {
  let items = menu;
  let item: MenuItem | undefined;
  for (const number of path.split(".")) {
    item = items[Number(number)];
    items = item?.submenu ?? [];
  }
  if (!item || item.enabled === false) return; // the menu has changed meanwhile
  try {
    if (item.role) await doRole(page, item.role);
    else item.click?.();
  } catch (error) {
    log.warn(`"${item.label}" failed: ${(error as Error).message}`);
  }
}
